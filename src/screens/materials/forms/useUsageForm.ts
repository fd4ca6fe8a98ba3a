/*
 * Joins the draft of used material to the shared form, which does the placing and sending. Here
 * are only the rule for being ready and two ways to write.
 */
import { useMaterialUseDraft } from '@/hooks/materials/useMaterialDraft';
import type { MaterialPick } from '@/services/materials/catalog';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { saysWhatWasUsed } from '@/services/materials/drafts/usageDraft';
import { type MaterialFormProps, useMaterialForm } from './useMaterialForm';

const isReady = (draft: MaterialDraft, siteId: string | null) =>
  !!draft.submission || (siteId !== null && saysWhatWasUsed(draft));

export type UsageForm = ReturnType<typeof useUsageForm>;

export function useUsageForm(props: MaterialFormProps) {
  const draft = useMaterialUseDraft();
  const form = useMaterialForm({ ...props, draft, isReady });
  return {
    ...form,
    draft,
    // A pick replaces the unit each time: 'sac' stays 'sac', and an empty one becomes 'buc'.
    pick: ({ name, materialId, unit }: MaterialPick) =>
      form.edit({ materialName: name, materialId, unit: unit || 'buc' }),
    typeQuantity: (quantity: string) => form.edit({ quantity }),
  };
}
