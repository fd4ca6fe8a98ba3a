import { redactSecretsInString } from '@/config/redaction';
import type { OutboxRowV2 } from '@/database/offlineV2';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { extractStructuredSyncErrorCode } from '../errors';
import type { AttendanceReceiptOperation, AttendanceReceiptResult } from '../receiptWire';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from '../syncErrors';

const RETRY = 'SYNC_RECEIPT_RETRY:';
const PERMANENT = 'SYNC_RECEIPT_PERMANENT:';

export interface ParsedReceiptSyncError {
  status: string;
  errorCode: string;
  errorMessage: string;
  serverEntryId: string | null;
  payloadHash: string | null;
}

/** A receipt that ends no row well, as an error that carries it to where failures are settled. */
export function buildReceiptSyncError(
  kind: 'permanent' | 'retry',
  receipt: AttendanceReceiptResult,
  sentHash: string,
): Error {
  const { status, errorCode, errorMessage, receiptId, acceptedAt, payloadHash } = receipt;
  const carried = {
    status,
    errorCode: errorCode || status,
    // Made safe here, before the quotes are escaped by which secrets are told apart.
    errorMessage: redactSecretsInString(errorMessage || status),
    serverEntryId: getReceiptServerEntryId(receipt) ?? null,
    receiptId: receiptId ?? null,
    acceptedAt: acceptedAt ?? null,
    payloadHash: payloadHash || sentHash,
  };
  return new Error((kind === 'permanent' ? PERMANENT : RETRY) + JSON.stringify(carried));
}

export function buildReceiptIdentityMismatchRetry(
  receipt: AttendanceReceiptResult | null | undefined,
  { outboxId, operationId, idempotencyKey }: OutboxRowV2,
  sentHash: string,
): Error {
  const got = `${receipt?.operationId || 'missing'}/${receipt?.idempotencyKey || 'missing'}`;
  const refusal = {
    status: 'retry_later',
    errorCode: 'receipt_identity_mismatch',
    errorMessage: `Receipt identity mismatch for ${outboxId}: expected ${operationId}/${idempotencyKey}, got ${got}.`,
  };
  return buildReceiptSyncError('retry', refusal, sentHash);
}

export function buildMissingServerEntryReceiptRetry(receipt: AttendanceReceiptResult, sentHash: string): Error {
  const refusal = {
    ...receipt,
    status: 'retry_later',
    errorCode: receipt.errorCode || 'missing_server_entry_id',
    errorMessage: receipt.errorMessage || 'Receipt success did not include a usable server entry id.',
  };
  return buildReceiptSyncError('retry', refusal, sentHash);
}

export function buildCheckoutAnchorRetry({ outboxId, operationId }: OutboxRowV2, code: string, message: string): Error {
  return new Error(`${RETRY}${code}:${outboxId}:${operationId}:${message}`);
}

export function buildMissingReceiptRetry(): Error {
  return new Error(`${RETRY}missing_receipt_result`);
}

/** Attendance that the native core decided waits until the backend takes receipts. */
export function buildNativeReceiptRequiredRetry({ eventType }: OutboxRowV2): Error {
  const transition = eventType === 'checkout_update' ? 'checkout' : 'checkin';
  return new Error(`${RETRY}native_${transition}_requires_attendance_mobile_ingest`);
}

export function buildInterruptionReceiptRequiredRetry(): Error {
  return new Error(`${RETRY}interruption_requires_attendance_mobile_ingest`);
}

export function parseReceiptSyncError(message: string): ParsedReceiptSyncError | null {
  const prefix = [RETRY, PERMANENT].find((known) => message.startsWith(known));
  if (!prefix) return null;
  const carried = attempt<unknown>(() => JSON.parse(message.slice(prefix.length))) ?? null;
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  const { status, errorCode, errorMessage, serverEntryId, payloadHash }: PlainRecord = isRecord(carried) ? carried : {};
  return {
    status: text(status) ?? 'unknown',
    errorCode: text(errorCode) ?? (carried === null ? 'receipt_error_parse_failed' : 'unknown'),
    errorMessage: text(errorMessage) ?? message,
    serverEntryId: trimmedOrNull(serverEntryId),
    payloadHash: text(payloadHash),
  };
}

export function getReceiptServerEntryId({ serverEntryId }: AttendanceReceiptResult): string | undefined {
  return typeof serverEntryId === 'string' && serverEntryId ? serverEntryId : undefined;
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

const REVIEW_CODES = [
  'open_entry_conflict',
  'checkin_too_old',
  'payload_hash_mismatch',
  'invalid_project',
  'unsupported_receipt_event_type',
  'dual_device',
  'checkin_other_project_active',
  'in_future',
  'checkout_before_checkin',
];

const NON_RECOVERABLE_CODES = [
  'open_entry_conflict',
  'payload_hash_mismatch',
  'invalid_project',
  'unsupported_receipt_event_type',
];
const NON_RECOVERABLE_TEXTS = ['ArgumentValidationError', 'Validation failed', 'Invalid entry', 'Entry not found'];
/** In lower case. */
const NON_RECOVERABLE_WORDS = [
  ...NON_RECOVERABLE_CODES,
  'unified_cutover_active',
  'upgrade_required',
  'tenant_scope_mismatch',
  'manual_assignment_scope_violation',
  'checkout_without_checkin',
  'missing_server_entry_id_for_checkout',
  'checkin_other_project_active',
  'duplicate_checkin_without_resolvable_server_entry',
  'sync_receipt_permanent',
  'capture_identity_review',
];

const INGEST_MISSING_CODES = [
  'attendance_mobile_ingest_missing',
  'attendanceMobileIngest_missing',
  'function_not_found',
];
const INGEST_SESSION_CODES = ['invalid_worker_session', 'worker_session_invalid', 'attendance_mobile_ingest_retry'];

function includesAny(text: string, words: readonly string[]): boolean {
  return words.some((word) => text.includes(word));
}

/** The backend client names the function that failed. */
function isIngestFailure(lowerCaseMessage: string): boolean {
  return lowerCaseMessage.includes('attendancemobileingest');
}

function hasCode(error: unknown, codes: readonly string[]): boolean {
  const code = extractStructuredSyncErrorCode(error);
  return code !== null && codes.includes(code);
}

export function isReceiptNeedsReview(
  receipt: Pick<ParsedReceiptSyncError, 'status' | 'errorCode'> | null | undefined,
): boolean {
  if (!receipt) return false;
  const code = receipt.errorCode.toLowerCase();
  return receipt.status.toLowerCase() === 'needs_review' || code === 'needs_review' || includesAny(code, REVIEW_CODES);
}

export function isOfflineV2DuplicateCheckInConflict(error: unknown): boolean {
  return extractCheckInConflictInfo(error) !== null;
}

/** Whether sending the same again can never help. */
export function isOfflineV2NonRecoverableError(error: unknown): boolean {
  const message = extractSyncErrorMessage(error);
  const lowerCase = message.toLowerCase();
  return (
    hasCode(error, NON_RECOVERABLE_CODES) ||
    includesAny(message, NON_RECOVERABLE_TEXTS) ||
    lowerCase.startsWith('sync_conflict:recovery_') ||
    includesAny(lowerCase, NON_RECOVERABLE_WORDS) ||
    isOfflineV2DuplicateCheckInConflict(error)
  );
}

export function isNativeReceiptIngestMissingRetry(message: string): boolean {
  const lowerCase = message.toLowerCase();
  return lowerCase.includes('sync_receipt_retry:') && lowerCase.includes('requires_attendance_mobile_ingest');
}

/** Whether the backend has no receipt ingest at all, so that a direct call may stand in for it. */
export function shouldFallbackFromReceiptIngest(error: unknown): boolean {
  const message = extractSyncErrorMessage(error).toLowerCase();
  return (
    hasCode(error, INGEST_MISSING_CODES) ||
    (isIngestFailure(message) && includesAny(message, ['not found', 'could not find', 'no function']))
  );
}

export function isReceiptIngestSessionRetryCandidate(error: unknown): boolean {
  const message = extractSyncErrorMessage(error).toLowerCase();
  return (
    hasCode(error, INGEST_SESSION_CODES) ||
    (isIngestFailure(message) &&
      includesAny(message, ['invalid_worker_session', 'worker session is invalid', 'server error']))
  );
}

const NATIVE_SOURCE_PREFIXES = ['attendance_core_', 'shadow_', 'native_'];

/** Attendance whose truth lies on the phone: only the receipt ingest may carry it. */
export function isOfflineV2LocalAuthorityAttendance(row: OutboxRowV2, payload: PlainRecord): boolean {
  if (row.eventType !== 'checkin_create' && row.eventType !== 'checkout_update') return false;
  const source = trimmedOrNull(payload.source)?.toLowerCase() ?? '';
  const isAdopted = row.operationId.startsWith('recover_local_') && trimmedOrNull(payload.recovery_origin) !== null;
  return isAdopted || NATIVE_SOURCE_PREFIXES.some((prefix) => source.startsWith(prefix));
}

/** The ingest failed for no stated reason: an outage reads the same as an operation that the server throws on. */
export function isMaskedReceiptIngestFailure(message: string): boolean {
  const lowerCase = message.toLowerCase();
  return isIngestFailure(lowerCase) && !includesAny(lowerCase, ['sync_receipt_permanent:', 'sync_receipt_retry:']);
}
