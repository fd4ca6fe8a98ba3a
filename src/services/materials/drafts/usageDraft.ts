import { dropUndefined } from '@/utils/plainData';
import { parseQuantityMilli } from '@/utils/quantity';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { createDraftService, type DraftSubmission, idField, type MaterialDraft, materialFields } from './draftService';

export interface MaterialUseDraft extends MaterialDraft {
  submission: (DraftSubmission & { occurredOnDayKey: string }) | null;
}

/** All but the site. Only a material of the catalogue can leave the stock. */
export const saysWhatWasUsed = ({ materialId, materialName, quantity }: MaterialUseDraft) =>
  !!materialId?.trim() && materialName.trim() !== '' && parseQuantityMilli(quantity) !== null;

export const materialUseDraftService = createDraftService<MaterialUseDraft>({
  code: 'material_use_draft',
  storageKey: '@material_use_draft_v1',
  receiptMismatch: 'material_use_receipt_mismatch',
  actionType: 'material_consumption',
  fields: { ...materialFields, materialId: idField, projectId: idField, taskId: idField, correctsId: idField },
  isComplete: (draft) => !!draft.projectId?.trim() && saysWhatWasUsed(draft),
  detailsOf: (occurredAt) => ({ occurredOnDayKey: toRomaniaDateKey(occurredAt) }),
  payloadOf: ({ materialId, materialName, quantity, unit, submission, taskId }) =>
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
