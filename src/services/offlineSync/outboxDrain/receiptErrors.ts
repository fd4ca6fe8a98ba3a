import type { OutboxRowV2 } from '@/database/offlineV2';
import { mayBeSessionError } from '@/services/foundation/callFailure';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { extractStructuredSyncErrorCode } from '../errors';
import type { AttendanceReceiptOperation, AttendanceReceiptResult } from '../receiptWire';
import { SendFailure } from '../serverAnswers';
import { NATIVE_SOURCE } from '../serverTimeEntries';
import { extractSyncErrorMessage } from '../syncErrors';

const RETRY = 'SYNC_RECEIPT_RETRY:';

/** A receipt by which the server did not book the operation. */
export function buildReceiptSyncError(receipt: AttendanceReceiptResult, sentHash: string): SendFailure {
  const status = receipt.status || 'unknown';
  return new SendFailure(receipt.errorMessage || status, {
    code: receipt.errorCode || status,
    receipt: { status, payloadHash: receipt.payloadHash || sentHash },
  });
}

export function buildCheckoutAnchorRetry(
  { outboxId, operationId }: OutboxRowV2,
  code: string,
  message: string,
): SendFailure {
  return new SendFailure(`${RETRY}${code}:${outboxId}:${operationId}:${message}`, { code });
}

const requiresReceipts = (what: string) =>
  new SendFailure(`${RETRY}${what}_requires_attendance_mobile_ingest`, { code: 'receipts_required' });

/** Attendance that the native core decided waits until the backend takes receipts. */
export function buildNativeReceiptRequiredRetry({ eventType }: OutboxRowV2): SendFailure {
  return requiresReceipts(eventType === 'checkout_update' ? 'native_checkout' : 'native_checkin');
}

export function buildInterruptionReceiptRequiredRetry(): SendFailure {
  return requiresReceipts('interruption');
}

/** Throws when the server closed another visit than the one that the check-out named. */
export function assertCheckoutReceiptAnchorMatches({
  item,
  operation,
  receiptServerEntryId,
}: {
  item: OutboxRowV2;
  operation: AttendanceReceiptOperation;
  receiptServerEntryId: string;
}): void {
  const anchor = trimmedOrNull(operation.serverEntryId);
  if (item.eventType !== 'checkout_update' || anchor === null || anchor === receiptServerEntryId) return;
  const message = 'Checkout receipt returned a different server entry than the trusted local anchor.';
  throw buildCheckoutAnchorRetry(item, 'checkout_anchor_receipt_mismatch', message);
}

const INGEST_MISSING_CODES = [
  'attendance_mobile_ingest_missing',
  'attendanceMobileIngest_missing',
  'function_not_found',
];
const INGEST_MISSING_TEXTS = ['not found', 'could not find', 'no function'];

/**
 * Whether the backend has no receipt ingest at all, so that a direct call may stand in for it. By the code of the failed
 * call, or by its words: the backend client names the function that failed.
 */
export function shouldFallbackFromReceiptIngest(error: unknown): boolean {
  const message = extractSyncErrorMessage(error).toLowerCase();
  return (
    INGEST_MISSING_CODES.includes(extractStructuredSyncErrorCode(error) ?? '') ||
    (message.includes('attendancemobileingest') && INGEST_MISSING_TEXTS.some((text) => message.includes(text)))
  );
}

/** Whether hours that the receipt ingest did not take are worth another try with a renewed session. */
export const isReceiptIngestSessionRetryCandidate = (error: unknown) =>
  mayBeSessionError(error) || extractStructuredSyncErrorCode(error) === 'attendance_mobile_ingest_retry';

/** Attendance whose truth lies on the phone: only the receipt ingest may carry it. */
export function isOfflineV2LocalAuthorityAttendance(row: OutboxRowV2, payload: PlainRecord): boolean {
  if (row.eventType !== 'checkin_create' && row.eventType !== 'checkout_update') return false;
  const source = trimmedOrNull(payload.source)?.toLowerCase() ?? '';
  const isAdopted = row.operationId.startsWith('recover_local_') && trimmedOrNull(payload.recovery_origin) !== null;
  return isAdopted || NATIVE_SOURCE.test(source);
}
