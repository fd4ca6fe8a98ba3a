import { crypto } from '#platform/crypto';
import { redactSecretsInString } from '@/config/redaction';
import type { OutboxRowV2 } from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';
import {
  extractStructuredSyncErrorCode,
  inferSyncTelemetryErrorCode,
  isSessionError,
  MutationTimeoutError,
} from '../errors';
import { extractSyncErrorMessage } from '../syncErrors';
import {
  buildNativeReceiptRequiredRetry,
  isMaskedReceiptIngestFailure,
  isNativeReceiptIngestMissingRetry,
  isOfflineV2NonRecoverableError,
  isReceiptNeedsReview,
  type ParsedReceiptSyncError,
  parseReceiptSyncError,
} from './receiptErrors';

/** From this many retries on, a further failure is a matter for people. */
export const MAX_RETRIES = 10;
const RECEIPT_INGEST_MISSING = 'receipt_ingest_missing';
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
  | ({ move: 'dead_letter'; reasonCode: string; reasonMessage: string; needsNotice: boolean } & Partial<ReceiptFields>)
);

interface Failure {
  row: OutboxRowV2;
  error: unknown;
  /** As it came. The rules read it; whatever is kept or shown is made safe first. */
  message: string;
  code: string | null;
  receipt: ParsedReceiptSyncError | null;
  /** The worker whose rows these are is no longer signed in. */
  isOwnerAway: boolean;
}

const safe = (text: string) => redactSecretsInString(text);

interface Rule {
  applies(failure: Failure): boolean;
  route(failure: Failure): FailureRoute;
}

export function getOfflineV2RetryDelayMs(retryCount: number): number {
  const delay = RETRY_BASE_DELAY_MS * 2 ** Math.max(0, retryCount) + Math.floor(crypto.random() * RETRY_JITTER_MS);
  return Math.min(delay, RETRY_MAX_DELAY_MS);
}

/** The server did not take it, perhaps for something in this very row, which would spoil any batch. */
export function waitsForReceiptIngest({ lastErrorCode }: OutboxRowV2): boolean {
  return lastErrorCode === RECEIPT_INGEST_MISSING;
}

function receiptFields({ receipt }: Failure): ReceiptFields {
  return {
    serverReceiptStatus: receipt?.status ?? null,
    serverReceiptErrorCode: receipt?.errorCode ?? null,
    payloadHash: receipt?.payloadHash ?? null,
  };
}

function retryLater(failure: Failure, errorCode: string): FailureRoute {
  return {
    move: 'retry',
    errorCode,
    errorMessage: safe(failure.message),
    nextRetryAt: phoneTime.now() + getOfflineV2RetryDelayMs(failure.row.retryCount),
    isOrdinary: true,
    ...receiptFields(failure),
    report: `OfflineV2 retry ${failure.row.outboxId}: ${safe(failure.message)}`,
  };
}

function waitForOwner(failure: Failure): FailureRoute {
  return {
    move: 'retry',
    errorCode: 'owner_not_signed_in',
    errorMessage: safe(failure.message),
    nextRetryAt: phoneTime.now() + OWNER_AWAY_DELAY_MS,
    // Else the tries of others would use up the owner's, and the owner's first failure would give the row up.
    countsAnew: true,
    ...receiptFields(failure),
    report: `OfflineV2 retry ${failure.row.outboxId}: ${safe(failure.message)}`,
  };
}

/** The row claims an owner that it cannot belong to: nothing is sent in somebody else's name. */
function scopeRule(scope: string, reasonCode: string, name: string): Rule {
  return {
    applies: ({ message }) =>
      message.includes(`SYNC_SCOPE:${scope}_mismatch`) || message.includes(`SYNC_SCOPE:${scope}_missing`),
    route: ({ row, message }) => ({
      move: 'dead_letter',
      reasonCode,
      reasonMessage: safe(message),
      needsNotice: false,
      report: `OfflineV2 DLQ ${name} ${row.outboxId}: ${safe(message)}`,
    }),
  };
}

const NOTICE_CODES = ['checkin_other_project_active', 'checkin_too_old'];
const NOTICE_TEXTS = [...NOTICE_CODES, 'check-in too old', 'SYNC_CONFLICT:recovery_'];

/**
 * The first rule that applies decides. Whose row it is comes before everything; a session that has ended comes before
 * what the row itself may have done wrong, because the server says both in the same words; and people are asked before
 * anything is given up.
 */
const RULES: readonly Rule[] = [
  {
    // The phone changed hands while the row was on its way. That is no fault of the row, which waits for its owner.
    applies: ({ message, isOwnerAway }) => isOwnerAway && message.includes('SYNC_SCOPE:'),
    route: waitForOwner,
  },
  scopeRule('worker', 'worker_scope_mismatch', 'worker-scope'),
  scopeRule('company', 'tenant_scope_mismatch', 'tenant-scope'),
  scopeRule('session_generation', 'session_generation_mismatch', 'session-generation'),
  {
    applies: ({ message, code }) =>
      isSessionError(message) || code === 'invalid_worker_session' || code === 'worker_session_invalid',
    route: ({ row, message }) => ({
      move: 'blocked_auth',
      message: safe(message),
      report: `OfflineV2 blocked auth for ${row.outboxId}`,
    }),
  },
  {
    applies: ({ receipt }) => isReceiptNeedsReview(receipt),
    route: (failure) => {
      const { row, receipt } = failure;
      const reasonMessage = safe(receipt!.errorMessage);
      return {
        move: 'dead_letter',
        reasonCode: receipt!.errorCode || receipt!.status || 'needs_review',
        reasonMessage,
        needsNotice: true,
        ...receiptFields(failure),
        report: `OfflineV2 needs_review ${row.outboxId}: ${reasonMessage}`,
      };
    },
  },
  {
    applies: ({ error }) => isOfflineV2NonRecoverableError(error),
    route: (failure) => {
      const { row, message, receipt } = failure;
      const reasonCode = receipt ? receipt.errorCode : 'non_recoverable_validation';
      const reasonMessage = receipt ? receipt.errorMessage : message;
      return {
        move: 'dead_letter',
        reasonCode,
        reasonMessage: safe(reasonMessage),
        needsNotice:
          NOTICE_CODES.some((known) => reasonCode.includes(known)) ||
          NOTICE_TEXTS.some((known) => reasonMessage.includes(known)),
        ...receiptFields(failure),
        report: `OfflineV2 DLQ ${row.outboxId}: ${safe(message)}`,
      };
    },
  },
  {
    // The backend does not take receipts yet, or not now. However long that lasts, the attendance is not given up.
    applies: ({ message }) => isNativeReceiptIngestMissingRetry(message) || isMaskedReceiptIngestFailure(message),
    route: (failure) => {
      const { row, message } = failure;
      const errorMessage = isNativeReceiptIngestMissingRetry(message)
        ? safe(message)
        : buildNativeReceiptRequiredRetry(row).message;
      return {
        move: 'retry',
        errorCode: RECEIPT_INGEST_MISSING,
        errorMessage,
        nextRetryAt: phoneTime.now() + getOfflineV2RetryDelayMs(row.retryCount),
        isIngestRefusal: true,
        ...receiptFields(failure),
        report: `OfflineV2 retry receipt-ingest-missing ${row.outboxId}: ${errorMessage}`,
      };
    },
  },
  {
    // Such a row is soon past the limit, where the first silence would give it up. Silence tells nothing new of it.
    applies: ({ row, error }) => waitsForReceiptIngest(row) && error instanceof MutationTimeoutError,
    route: (failure) => retryLater(failure, RECEIPT_INGEST_MISSING),
  },
  {
    // When the phone itself could not write, tries do not count: that is no fault of the row either.
    applies: ({ row, message }) =>
      row.retryCount < MAX_RETRIES || LEDGER_FAILURES.some((known) => message.includes(known)),
    route: (failure) => retryLater(failure, inferSyncTelemetryErrorCode(failure.error)),
  },
  {
    applies: () => true,
    route: (failure) => {
      const { row, message, receipt } = failure;
      return {
        move: 'dead_letter',
        reasonCode: 'max_retries_exceeded',
        reasonMessage: safe(receipt ? receipt.errorMessage : message),
        needsNotice: true,
        ...receiptFields(failure),
        report: `OfflineV2 DLQ max-retries ${row.outboxId}: ${safe(message)}`,
      };
    },
  },
];

function failureOf(row: OutboxRowV2, error: unknown, isOwnerAway: boolean): Failure {
  const message = extractSyncErrorMessage(error);
  const code = extractStructuredSyncErrorCode(error);
  return { row, error, message, code, receipt: parseReceiptSyncError(message), isOwnerAway };
}

function applyRules(failure: Failure): FailureRoute {
  return RULES.find((rule) => rule.applies(failure))!.route(failure);
}

export function routeFailure(row: OutboxRowV2, error: unknown, isOwnerAway: boolean): FailureRoute {
  return applyRules(failureOf(row, error, isOwnerAway));
}

/**
 * Under the session of the kiosk's keeper a row is parked only when the backend holds it for a person. Any other refusal
 * may be one of the keeper, in words that nobody foresaw: the row waits for its own worker, or for the next try.
 */
export function routeKioskFailure(row: OutboxRowV2, error: unknown): FailureRoute {
  const failure = failureOf(row, error, true);
  const route = applyRules(failure);
  if (route.move !== 'dead_letter') return route;
  if (failure.receipt?.status === 'needs_review') return { ...route, needsNotice: false };
  // What was said to the keeper is no verdict on the row.
  return waitForOwner({ ...failure, receipt: null });
}
