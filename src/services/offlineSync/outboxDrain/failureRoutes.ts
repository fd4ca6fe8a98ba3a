import { crypto } from '#platform/crypto';
import { redactSecretsInString } from '@/config/redaction';
import type { OutboxRowV2 } from '@/database/offlineV2';
import { SessionLeft } from '@/services/foundation/callAs';
import { phoneTime } from '@/utils/time';
import { inferSyncTelemetryErrorCode, MutationTimeoutError, UnansweredError } from '../errors';
import { isVersionTooOld, type Meaning, meaningOf, SendFailure, VERSION_TOO_OLD } from '../serverAnswers';
import { extractSyncErrorMessage } from '../syncErrors';

/** From this many retries on, a further failure is a matter for people. */
export const MAX_RETRIES = 10;
const RECEIPT_INGEST_MISSING = 'receipt_ingest_missing';
const UNANSWERED = 'receipt_ingest_unanswered';
/** Noted when nobody answered, for the row alone and for its batch. */
const SILENCES = ['mutation_timeout', 'receipt_batch_no_results'];
const RETRY_BASE_DELAY_MS = 2000;
const RETRY_JITTER_MS = 1000;
const RETRY_MAX_DELAY_MS = 30 * 60_000;
const OWNER_AWAY_DELAY_MS = 5000;
/** What failures of the phone's own ledger say, and of nothing else. */
const LEDGER_FAILURES = [
  'Atomic transaction failed [',
  'database is locked',
  'disk is full',
  'offline_v2_store_unavailable',
];

/** What the receipt said, kept with the row. */
interface ReceiptFields {
  serverReceiptStatus: string | null;
  serverReceiptErrorCode: string | null;
  payloadHash: string | null;
}

const NO_RECEIPT: ReceiptFields = { serverReceiptStatus: null, serverReceiptErrorCode: null, payloadHash: null };

/** What becomes of a row that could not be sent. `report` is what the pass says of it. */
export type FailureRoute = { report: string } & (
  | { move: 'blocked_auth'; message: string }
  | ({
      move: 'retry';
      errorCode: string;
      errorMessage: string;
      nextRetryAt: number;
      isOrdinary?: true;
      isIngestRefusal?: true;
      countsAnew?: true;
    } & ReceiptFields)
  | ({ move: 'dead_letter'; reasonCode: string; reasonMessage: string; needsNotice: boolean } & ReceiptFields)
);

interface Failure {
  row: OutboxRowV2;
  error: unknown;
  /** As it came: whatever is kept or shown is made safe first. */
  message: string;
  /** Null when no receipt said so. */
  receipt: ReceiptFields | null;
  /** The worker whose rows these are is no longer signed in. */
  isOwnerAway: boolean;
}

const safe = (text: string) => redactSecretsInString(text);

export function getOfflineV2RetryDelayMs(retryCount: number): number {
  const delay = RETRY_BASE_DELAY_MS * 2 ** Math.max(0, retryCount) + Math.floor(crypto.random() * RETRY_JITTER_MS);
  return Math.min(delay, RETRY_MAX_DELAY_MS);
}

/** The server did not take it, perhaps for something in this very row, which would spoil any batch. */
export function waitsForReceiptIngest({ lastErrorCode }: OutboxRowV2): boolean {
  return [RECEIPT_INGEST_MISSING, VERSION_TOO_OLD, UNANSWERED].includes(lastErrorCode ?? '');
}

/** A row that had to wait before its first try has been put off before: that is not to count. */
export function firstTryOf({ retryCount }: OutboxRowV2): { countsAnew?: true } {
  return retryCount === 0 ? { countsAnew: true } : {};
}

function retryLater({ row, message, receipt }: Failure, errorCode: string) {
  return {
    move: 'retry',
    errorCode,
    errorMessage: safe(message),
    nextRetryAt: phoneTime.now() + getOfflineV2RetryDelayMs(row.retryCount),
    ...firstTryOf(row),
    ...(receipt ?? NO_RECEIPT),
    report: `OfflineV2 retry ${row.outboxId}: ${safe(message)}`,
  } as const;
}

function waitForOwner(failure: Failure): FailureRoute {
  return {
    ...retryLater(failure, 'owner_not_signed_in'),
    nextRetryAt: phoneTime.now() + OWNER_AWAY_DELAY_MS,
    // Else the tries of others would use up the owner's, and the owner's first failure would give the row up.
    countsAnew: true,
  };
}

function giveUp({ row, message, receipt }: Failure, name: string, reasonCode: string, needsNotice: boolean) {
  return {
    move: 'dead_letter',
    reasonCode,
    reasonMessage: safe(message),
    needsNotice,
    ...(receipt ?? NO_RECEIPT),
    report: `OfflineV2 ${name} ${row.outboxId}: ${safe(message)}`,
  } as const;
}

const reasonCodeOf = ({ receipt }: Failure) => receipt?.serverReceiptErrorCode ?? 'non_recoverable_validation';

/** The row claims an owner that it cannot belong to: nothing is sent in somebody else's name. */
const SCOPE_PROBLEMS: readonly [scope: string, name: string, reasonCode: string][] = [
  ['worker', 'worker-scope', 'worker_scope_mismatch'],
  ['company', 'tenant-scope', 'tenant_scope_mismatch'],
  ['session_generation', 'session-generation', 'session_generation_mismatch'],
];

const ROUTES: Record<Meaning, (failure: Failure) => FailureRoute> = {
  session_ended: ({ row, message }) => ({
    move: 'blocked_auth',
    message: safe(message),
    report: `OfflineV2 blocked auth for ${row.outboxId}`,
  }),
  for_people: (failure) => giveUp(failure, failure.receipt ? 'needs_review' : 'DLQ', reasonCodeOf(failure), true),
  refused: (failure) => giveUp(failure, 'DLQ', reasonCodeOf(failure), false),
  not_this_way: (failure) => ({
    ...retryLater(failure, isVersionTooOld(failure.error) ? VERSION_TOO_OLD : RECEIPT_INGEST_MISSING),
    isIngestRefusal: true,
  }),
  later: (failure) => {
    const { row, error, message } = failure;
    const isTired = row.retryCount >= MAX_RETRIES;
    // Once may be chance. Twice, from a server that answers all else, is as good as a refusal.
    if (isTired && error instanceof UnansweredError) {
      const isRefusal = row.lastErrorCode === UNANSWERED && { isIngestRefusal: true as const };
      return { ...retryLater(failure, UNANSWERED), isOrdinary: true, ...isRefusal };
    }
    // Silence tells nothing of the row: a server that is away for half a day is no case for people.
    if (error instanceof MutationTimeoutError && (isTired || waitsForReceiptIngest(row))) {
      const reason = waitsForReceiptIngest(row) ? row.lastErrorCode! : RECEIPT_INGEST_MISSING;
      return { ...retryLater(failure, reason), isOrdinary: true };
    }
    const errorCode = inferSyncTelemetryErrorCode(error);
    // Tries that went by in silence do not count against the row once the server answers: "busy" is its first word.
    const wasSilent = waitsForReceiptIngest(row) || SILENCES.includes(row.lastErrorCode ?? '');
    if (isTired && wasSilent && !SILENCES.includes(errorCode)) {
      return { ...retryLater({ ...failure, row: { ...row, retryCount: 0 } }, errorCode), isOrdinary: true };
    }
    // When the phone itself could not write, tries do not count: that is no fault of the row either.
    const mayTryAgain = !isTired || LEDGER_FAILURES.some((known) => message.includes(known));
    return mayTryAgain
      ? { ...retryLater(failure, errorCode), isOrdinary: true }
      : giveUp(failure, 'DLQ max-retries', 'max_retries_exceeded', true);
  },
};

function failureOf(row: OutboxRowV2, error: unknown, isOwnerAway: boolean): Failure {
  const { code, receipt } = error instanceof SendFailure ? error : { code: null, receipt: null };
  return {
    row,
    error,
    message: extractSyncErrorMessage(error),
    receipt: receipt && {
      serverReceiptStatus: receipt.status,
      serverReceiptErrorCode: code,
      payloadHash: receipt.payloadHash,
    },
    isOwnerAway,
  };
}

/** Whose row it is comes before everything that the server may have said of it. */
function routeOf(failure: Failure): FailureRoute {
  const problem = SCOPE_PROBLEMS.find(([scope]) => failure.message.startsWith(`SYNC_SCOPE:${scope}_`));
  // The phone changed hands while the row was on its way. That is no fault of the row, which waits for its owner.
  if (problem ? failure.isOwnerAway : failure.error instanceof SessionLeft) return waitForOwner(failure);
  if (!problem) return ROUTES[meaningOf(failure.error)](failure);
  const [, name, reasonCode] = problem;
  return giveUp(failure, `DLQ ${name}`, reasonCode, false);
}

export function routeFailure(row: OutboxRowV2, error: unknown, isOwnerAway: boolean): FailureRoute {
  return routeOf(failureOf(row, error, isOwnerAway));
}

/**
 * Under the session of the kiosk's keeper a row is parked only when the backend holds it for a person. Any other refusal
 * may be one of the keeper, in words that nobody foresaw: the row waits for its own worker, or for the next try.
 */
export function routeKioskFailure(row: OutboxRowV2, error: unknown): FailureRoute {
  const failure = failureOf(row, error, true);
  const route = routeOf(failure);
  if (route.move !== 'dead_letter') return route;
  if (failure.receipt?.serverReceiptStatus === 'needs_review') return { ...route, needsNotice: false };
  // What was said to the keeper is no verdict on the row.
  return waitForOwner({ ...failure, receipt: null });
}
