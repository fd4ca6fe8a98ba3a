import { dropUndefined } from '@/utils/plainData';
import { parseQuantityMilli } from '@/utils/quantity';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { createDraftService, idField, type MaterialDraft, materialFields } from './draftService';

/** All but the site. Only a material of the catalogue can leave the stock. */
export const saysWhatWasUsed = ({ materialId, materialName, quantity }: MaterialDraft) =>
  !!materialId?.trim() && materialName.trim() !== '' && parseQuantityMilli(quantity) !== null;

export const materialUseDraftService = createDraftService<MaterialDraft>({
  code: 'material_use_draft',
  storageKey: '@material_use_draft_v1',
  receiptMismatch: 'material_use_receipt_mismatch',
  actionType: 'material_consumption',
  fields: { ...materialFields, materialId: idField },
  isComplete: saysWhatWasUsed,
  payloadOf: ({ materialId, materialName, quantity, unit }, { at, taskId }) =>
    dropUndefined({
      materialId,
      materialName,
      quantityMilli: parseQuantityMilli(quantity),
      unit,
      occurredOnDayKey: toRomaniaDateKey(at),
      taskId: taskId || undefined,
    }),
});

export const {
  keyOf: materialUseDraftKey,
  empty: emptyMaterialUseDraft,
  inputOf: materialUseDraftInput,
} = materialUseDraftService;
