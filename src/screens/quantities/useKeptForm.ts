import { useEffect, useState } from 'react';
import { useLatest } from '@/hooks/useLatest';
import {
  emptyForm,
  isUntouched,
  type QuantityForm,
  quantityDrafts,
  reopenQuantityForm,
} from '@/services/worksiteQuantities/quantityDraft';
import { currentQuantityScope } from '@/services/worksiteQuantities/quantityRuntime';

/** The chief's form, which outlives the application: Android may end it behind the camera. */
export function useKeptForm(onReopened: (form: QuantityForm) => void) {
  const [scope] = useState(() => currentQuantityScope());
  const [form, setForm] = useState(emptyForm);
  /** What cannot be read is not written over. */
  const [isKept, setKept] = useState(false);
  const latest = useLatest({ form, onReopened });
  useEffect(() => {
    let isOver = false;
    async function reopen(): Promise<void> {
      const reopened = scope && (await reopenQuantityForm(scope).catch(() => null));
      if (!reopened || isOver) return;
      if (isUntouched(latest.current.form) && !isUntouched(reopened)) {
        setForm(reopened);
        latest.current.onReopened(reopened);
      }
      setKept(true);
    }
    void reopen();
    return () => {
      isOver = true;
    };
  }, [scope, latest]);
  useEffect(() => {
    if (scope && isKept) quantityDrafts.save(scope, form).catch(() => undefined);
  }, [scope, isKept, form]);
  return [form, setForm] as const;
}
