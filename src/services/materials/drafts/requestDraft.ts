/*
 * Describes the draft of a material request to the shared draft service: its fields with their
 * defaults and checks, when it is complete, and what is sent. The service built from this
 * description does the storing and reading, and some of its functions are exported again under
 * names of their own.
 */
import { dropUndefined } from '@/utils/plainData';
import { parsePositiveQuantity } from '@/utils/quantity';
import { createDraftService, field, type MaterialDraft, materialFields, placeFields } from './draftService';

export const URGENCIES = ['normal', 'urgent', 'critical'] as const;
export const LONGEST_NOTES = 2000;

export interface MaterialRequestDraft extends MaterialDraft {
  urgency: (typeof URGENCIES)[number];
  notes: string;
}

const isUrgency = (value: unknown): value is MaterialRequestDraft['urgency'] =>
  URGENCIES.some((urgency) => urgency === value);
/**
 * Counts the text as typed, before trimming: 2000 characters pass, 2001 make the stored form
 * unreadable.
 */
const isNotes = (value: unknown): value is string => typeof value === 'string' && value.length <= LONGEST_NOTES;

/** All but the site, which may be the one that is offered first. */
export const asksForSomething = ({ materialName, quantity }: MaterialRequestDraft) =>
  materialName.trim().length >= 2 && parsePositiveQuantity(quantity) !== null;

export const materialRequestDraftService = createDraftService<MaterialRequestDraft>({
  code: 'material_draft',
  storageKey: '@material_request_draft_v2',
  receiptMismatch: 'material_request_receipt_mismatch',
  actionType: 'material_request',
  fields: {
    ...materialFields,
    urgency: field('normal', isUrgency),
    notes: field('', isNotes),
    ...placeFields,
  },
  isOfDay: false,
  isComplete: asksForSomething,
  // The form holds text, the payload holds values: "2,5" becomes 2.5. Blank notes and an empty
  // task or material become undefined, so that dropUndefined removes their keys.
  payloadOf: ({ materialName, quantity, unit, urgency, notes, materialId, taskId }) =>
    dropUndefined({
      materialName: materialName.trim(),
      quantity: parsePositiveQuantity(quantity),
      unit,
      urgency,
      notes: notes.trim() || undefined,
      taskId: taskId || undefined,
      materialId: materialId || undefined,
    }),
});

/**
 * These functions are taken off the service object and called without it, so they must not rely on
 * "this".
 */
export const {
  keyOf: materialRequestDraftKey,
  empty: emptyMaterialRequestDraft,
  inputOf: materialRequestDraftInput,
} = materialRequestDraftService;
