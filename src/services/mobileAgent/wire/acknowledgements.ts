/*
 * Turns the server's answers into accepted ids, rejections and receipts, and throws when an answer
 * does not add up or has the wrong form. Batches of events and command receipts are settled by
 * counts plus named rejections, while field actions get receipts of their own. The wording of a
 * rejection code decides whether the item may be tried again.
 */
import { type FieldActionReceipt, isOneOf } from '@/database/mobileAgentV1';
import { isRecord } from '@/utils/plainData';
import type { MobileAgentRejection } from '../runtime/transport';
import { isInstant, optionalText, recordOrEmpty, requiredText } from './wire';

const FIELD_RECEIPT_STATUSES = ['accepted', 'duplicate', 'review_required', 'rejected'] as const;

/**
 * Matches anywhere in the code and in any case: "task_not_found" is permanent, "server_busy" is
 * not. A code with none of these words is retried, so the choice of words in a new code matters.
 */
export const isPermanentRejection = (code: string) =>
  /invalid|mismatch|collision|not_found|unsupported|too_old|required|scope|task_state_conflict/i.test(code);

export function rejection<Id extends string>(idName: Id, id: string, code: string) {
  return { [idName]: id, code, message: code, retryable: !isPermanentRejection(code) } as MobileAgentRejection<Id>;
}

/**
 * The answer names only what it rejects, so the rest counts as accepted only when the sum is right and every rejection
 * names another item of the batch.
 */
export function validateWireAccounting<Id extends string>(
  answer: unknown,
  sentIds: string[],
  { idName, label, defaultCode }: { idName: Id; label: string; defaultCode: string },
): { accepted: string[]; rejected: MobileAgentRejection<Id>[] } {
  const { accepted: taken, deduplicated, rejected: entries } = recordOrEmpty(answer);
  const rejected = (Array.isArray(entries) ? entries : [])
    .map(recordOrEmpty)
    .map((entry) => rejection(idName, String(entry[idName] ?? ''), String(entry.reason ?? defaultCode)));
  // Sent a, b and c, with b rejected, one accepted and one deduplicated: a and c remain, the count
  // is 2, and 2 + 1 makes the 3 sent.
  const accepted = sentIds.filter((id) => !rejected.some((one) => one[idName] === id));
  const counted = Number(taken ?? 0) + Number(deduplicated ?? 0);
  // The second sum catches a rejection that names a foreign or repeated id. Sent a and b, with x
  // rejected and two accepted: the first test passes at 2, but 2 + 1 is not 2. An empty batch with
  // no answer passes with zeros.
  if (counted !== accepted.length || counted + rejected.length !== sentIds.length) {
    throw new Error(`mobile_agent_${label}_ack_mismatch`);
  }
  return { accepted, rejected };
}

function readFieldReceipt(raw: unknown): FieldActionReceipt {
  if (!isRecord(raw)) throw new Error('field_action_receipt_invalid');
  const status = requiredText(raw.status, 'field_receipt_status');
  if (!isOneOf(FIELD_RECEIPT_STATUSES, status)) throw new Error('field_action_receipt_status_invalid');
  if (!isInstant(raw.acceptedAt)) throw new Error('field_action_receipt_timestamp_invalid');
  return {
    receiptId: requiredText(raw.receiptId, 'field_receipt_id'),
    operationId: requiredText(raw.operationId, 'field_receipt_operation_id'),
    idempotencyKey: requiredText(raw.idempotencyKey, 'field_receipt_idempotency_key'),
    payloadHash: requiredText(raw.payloadHash, 'field_receipt_payload_hash'),
    canonicalEntityId: optionalText(raw.canonicalEntityId, 'field_receipt_canonical_entity_id'),
    reasonCode: optionalText(raw.reasonCode, 'field_receipt_reason_code'),
    status,
    acceptedAt: raw.acceptedAt,
  };
}

export function readFieldReceipts(answer: unknown): FieldActionReceipt[] {
  const { receipts } = recordOrEmpty(answer);
  if (!Array.isArray(receipts)) throw new Error('field_action_receipt_response_invalid');
  // One malformed receipt makes the whole answer throw, so none of its neighbours is used.
  return receipts.map(readFieldReceipt);
}
