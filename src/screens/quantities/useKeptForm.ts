import { useEffect, useState } from 'react';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLatest } from '@/hooks/useLatest';
import {
  asLeft,
  emptyForm,
  isBegun,
  type QuantityForm,
  quantityDrafts,
  reopenQuantityForm,
} from '@/services/worksiteQuantities/quantityDraft';
import { currentQuantityScope } from '@/services/worksiteQuantities/quantityRuntime';
import { type QuantityScope, worksiteQuantitiesStore } from '@/services/worksiteQuantities/worksiteQuantitiesStore';

/** The chief's form and the site of his page outlive the application: Android may end it behind the camera. */
export function useKeptForm(chosenSiteId: string, onReopened: (form: QuantityForm) => void) {
  const [scope] = useState(() => currentQuantityScope());
  const [form, setForm] = useState(emptyForm);
  /** What cannot be read is not written over. */
  const [isKept, setKept] = useState(false);
  const latest = useLatest({ form, onReopened });
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    let isOver = false;
    async function reopen(owner: QuantityScope): Promise<void> {
      const reopened = await reopenQuantityForm(owner);
      const held = latest.current.form;
      // A double tap opens two screens with the same form, and the other one may have saved it.
      const isSaved = (await worksiteQuantitiesStore.read(owner, held.operationKey)) !== null;
      if (isOver) return;
      if (isSaved || (!isBegun(held) && isBegun(reopened))) {
        setForm(reopened);
        latest.current.onReopened(reopened);
      }
      setKept(true);
    }
    if (scope && isFocused) reopen(scope).catch(() => undefined);
    return () => {
      isOver = true;
    };
  }, [scope, isFocused, latest]);
  useEffect(() => {
    if (scope && isKept) quantityDrafts.save(scope, asLeft({ ...form, chosenSiteId })).catch(() => undefined);
  }, [scope, isKept, form, chosenSiteId]);
  return [form, setForm] as const;
}
