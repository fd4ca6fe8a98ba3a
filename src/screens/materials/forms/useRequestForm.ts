/*
 * Adds to the shared material form what only a request has: details that fold, a choice of unit,
 * and its own rule for being ready. Writings pass through `form.edit`, which also fixes the place,
 * and come back in `draft`.
 */
import { useMaterialRequestDraft } from '@/hooks/materials/useMaterialDraft';
import { useStateOf } from '@/hooks/useStateOf';
import type { MaterialPick } from '@/services/materials/catalog';
import { asksForSomething, type MaterialRequestDraft } from '@/services/materials/drafts/requestDraft';
import { type MaterialFormProps, useMaterialForm } from './useMaterialForm';

const isReady = (draft: MaterialRequestDraft, siteId: string | null) =>
  !!draft.submission || (siteId !== null && asksForSomething(draft));

export type RequestForm = ReturnType<typeof useRequestForm>;

export function useRequestForm(props: MaterialFormProps) {
  const draft = useMaterialRequestDraft();
  const form = useMaterialForm({ ...props, draft, isReady });
  const { value } = draft;
  // Null until the worker decides, and null again when `isOpen` changes. Until then urgency and
  // notes decide: 'normal' with '' stays closed.
  const [isToggled, setToggled] = useStateOf<boolean | null>(String(props.isOpen), null);
  const showsDetails = isToggled ?? (!!value && (value.urgency !== 'normal' || value.notes !== ''));
  return {
    ...form,
    draft,
    showsDetails,
    toggleDetails: () => setToggled(!showsDetails),
    edit(patch: Parameters<typeof form.edit>[0]): void {
      // He may take the last word out to write another.
      if (showsDetails) setToggled(true);
      form.edit(patch);
    },
    // Without an id or a unit in the pick, the unit already chosen stays.
    pick({ name, materialId, unit }: MaterialPick): void {
      form.edit({ materialName: name, materialId, ...(materialId && unit && { unit }) });
    },
    /** The catalogue knows its material by one unit: with another it is a name that the worker wrote. */
    chooseUnit(unit: string): void {
      if (unit !== value?.unit) form.edit({ unit, materialId: null });
    },
  };
}
