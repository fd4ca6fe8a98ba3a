/*
 * Describes the draft of a declaration of used material to the shared draft service. Unlike a
 * request it needs a catalogue material, and it belongs to a day.
 */
import { dropUndefined } from '@/utils/plainData';
import { parseQuantityMilli } from '@/utils/quantity';
import { createDraftService, type MaterialDraft, materialFields, placeFields } from './draftService';

/** All but the site. Only a material of the catalogue can leave the stock. */
export const saysWhatWasUsed = ({ materialId, materialName, quantity }: MaterialDraft) =>
  !!materialId?.trim() && materialName.trim() !== '' && parseQuantityMilli(quantity) !== null;

export const materialUseDraftService = createDraftService<MaterialDraft>({
  code: 'material_use_draft',
  storageKey: '@material_use_draft_v1',
  receiptMismatch: 'material_use_receipt_mismatch',
  actionType: 'material_consumption',
  fields: { ...materialFields, ...placeFields },
  isOfDay: true,
  isComplete: saysWhatWasUsed,
  // Quantities go out in thousandths, "2,5" as 2500. The day is read from the submission, not from
  // the clock, so a declaration sent after midnight keeps the day on which it was frozen.
  payloadOf: ({ materialId, materialName, quantity, unit, taskId, submission }) =>
    dropUndefined({
      materialId,
      materialName,
      quantityMilli: parseQuantityMilli(quantity),
      unit,
      occurredOnDayKey: submission?.occurredOnDayKey,
      taskId: taskId || undefined,
    }),
});

export const {
  keyOf: materialUseDraftKey,
  empty: emptyMaterialUseDraft,
  inputOf: materialUseDraftInput,
} = materialUseDraftService;
