import type { NativeOutboxAck } from '#platform/attendanceCore';
import { phoneTime } from '@/utils/time';

/** What the native core is to do with a row that could not be recorded. */
export interface NativeAckDisposition {
  status: Exclude<NativeOutboxAck['status'], 'done'>;
  materializationState: 'pending' | 'failed_terminal';
  nextRetryAt: number | null;
}

/**
 * What keeps the row from being recorded is the present state of the phone: who is signed in, a bridge that did not
 * answer. Nothing speaks against the row, so it is offered again however the message reads.
 */
export class RowMustWaitError extends Error {}

const RETRY_SOON_MS = 5000;
const RETRY_UNKNOWN_MS = 60_000;
const RETRY_LATER_MS = 3_600_000;

const RETRYABLE_REASONS = [
  'native_checkout_waiting_for_matching_session',
  'native_checkout_completion_in_progress',
  'native_interruption_linkage_missing',
  'offline_v2_close_missing',
  'native_checkin_waiting_for_previous_session_to_close',
  'sqlite_busy',
];

const RETRYABLE_TEXTS = [
  'offline_v2_interruption_stale_revision',
  // Somebody else closed or interrupted the visit while this check-out was on its way: the next attempt sees it.
  'offline_v2_checkout_already_closed',
  'offline_v2_checkout_interruption_revision_conflict',
  // A restore keeps the ledger shut, and the engine names that a broken constraint.
  'attendance_restore_held',
  'sqlite_busy',
  'sqlite_locked',
  'database is busy',
  'database is locked',
  'table is locked',
  'cannot start a transaction within a transaction',
];

/** A storage that is full or out of order says nothing about the attendance that waits for it. */
const STORAGE_TEXTS = [
  'sqlite_full',
  'database or disk is full',
  'sqlitefullexception',
  'enospc',
  'no space left on device',
  'not_saved_storage_full',
  'durable storage remained full',
  'sqlite_ioerr',
  'disk i/o error',
  'sqlite_cantopen',
  'unable to open database file',
  'sqlite_readonly',
  'readonly database',
  'sqlite_corrupt',
  'disk image is malformed',
  'sqlite_notadb',
  'not a database',
  // Also what an encrypted connection answers to every statement once it has met a damaged page, in whatever table.
  'sqlite_nomem',
  'out of memory',
];

/** What our own code and the ledger's constraints say of a row that can never be recorded. */
const VERDICTS = [
  'unsupported_native_outbox_payload',
  'native_outbox_',
  'native_checkin_',
  'native_checkout_',
  'native_interruption_',
  'offline_v2_commit_identity_invalid',
  'offline_v2_checkout_',
  'offline_v2_interruption_',
  'gps_archive_checkout_timestamp_invalid',
  'materialize_failed',
  'company_id_required',
];
const CONSTRAINT_TEXTS = ['constraint failed', 'sqlite_constraint'];
const TRANSACTION_LABEL = /^atomic transaction failed \[[^\]]*\]: /;

const SCHEMA_DEFECT = 'near "notnull": syntax error';
const SCHEMA_DEFECT_SOURCES = ['sqlite_schema_execution_defect', 'nativedatabase.execasync'];

/** A row that is judged terminal is never offered again: a failure in words that nobody foresaw waits. */
export function classifyNativeMaterializationAckDisposition(
  code?: string | null,
  message?: string | null,
): NativeAckDisposition {
  const everything = `${code ?? ''} ${message ?? ''}`.toLowerCase();
  const mentions = (text: string) => everything.includes(text);
  if (mentions(SCHEMA_DEFECT) && SCHEMA_DEFECT_SOURCES.some(mentions)) {
    return retryAfterReason('sqlite_schema_execution_defect');
  }
  if (STORAGE_TEXTS.some(mentions)) return retryAfterReason('storage_pressure');
  const reason = code || message || '';
  if (isRetryableNativeAttendanceMaterializationReason(reason)) return retryAfterReason(reason);
  return isVerdict(reason) || CONSTRAINT_TEXTS.some(mentions)
    ? { status: 'failed', materializationState: 'failed_terminal', nextRetryAt: null }
    : retryIn(RETRY_UNKNOWN_MS);
}

function isVerdict(reason: string): boolean {
  const text = reason.trim().toLowerCase().replace(TRANSACTION_LABEL, '');
  return VERDICTS.some((verdict) => text.startsWith(verdict));
}

export function isRetryableNativeAttendanceMaterializationReason(reason: unknown): boolean {
  if (typeof reason !== 'string') return false;
  const text = reason.trim().toLowerCase();
  return RETRYABLE_REASONS.includes(text) || RETRYABLE_TEXTS.some((part) => text.includes(part));
}

export function getNativeAttendanceMaterializationRetryDelayMs(reason: unknown): number {
  return isRetryableNativeAttendanceMaterializationReason(reason) ? RETRY_SOON_MS : RETRY_LATER_MS;
}

export function retrySoon(): NativeAckDisposition {
  return retryIn(RETRY_SOON_MS);
}

function retryAfterReason(reason: string): NativeAckDisposition {
  return retryIn(getNativeAttendanceMaterializationRetryDelayMs(reason));
}

function retryIn(delayMs: number): NativeAckDisposition {
  return { status: 'retrying', materializationState: 'pending', nextRetryAt: phoneTime.now() + delayMs };
}
