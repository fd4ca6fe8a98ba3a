import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { extractSyncErrorMessage } from './syncErrors';

/** The check-out cannot go yet: the server does not know the check-in that it closes. */
export class CheckOutRetryError extends Error {
  constructor(detail: string) {
    super(`Check-out retry: ${detail}`);
    this.name = 'CheckOutRetryError';
  }
}

/** No answer in time, which says nothing about whether the server did the work. */
export class MutationTimeoutError extends Error {
  constructor() {
    super('Mutation timeout — server may have succeeded, will retry');
    this.name = 'MutationTimeoutError';
  }
}

/** The server is there and answers other questions, so the silence may be due to the operation. */
export class UnansweredError extends MutationTimeoutError {}

export class EvidencePassStopped extends Error {
  readonly reason: string;

  constructor(reason: string) {
    super(reason);
    this.reason = reason;
  }
}

const RATE_LIMIT_CODES: readonly (string | null)[] = ['checkin_rate_limited', 'checkout_rate_limited'];
const RATE_LIMIT_TEXTS = ['prea multe încercări', 'too many attempts', 'rate limit'];

export function extractStructuredSyncErrorCode(error: unknown): string | null {
  const data = (error as { data?: unknown } | null | undefined)?.data;
  return isRecord(data) ? trimmedOrNull(data.code) : null;
}

export function isRateLimitError(error: unknown): boolean {
  if (RATE_LIMIT_CODES.includes(extractStructuredSyncErrorCode(error))) return true;
  const text = extractSyncErrorMessage(error).toLowerCase();
  return RATE_LIMIT_TEXTS.some((known) => text.includes(known));
}

/** Which of the few codes of sync telemetry a failure falls under; the first that fits. */
const TELEMETRY_CODES: readonly [code: string, texts: readonly string[]][] = [
  ['sync_session_expired', ['invalid session', 'session expired', 'unauthorized']],
  ['network_offline', ['network', 'offline']],
  ['mutation_timeout', ['timeout']],
  ['rate_limited', RATE_LIMIT_TEXTS],
  ['validation_failed', ['validation', 'argumentvalidationerror']],
];

export function inferSyncTelemetryErrorCode(failure: unknown): string {
  if (RATE_LIMIT_CODES.includes(extractStructuredSyncErrorCode(failure))) return 'rate_limited';
  const text = extractSyncErrorMessage(failure).toLowerCase();
  return TELEMETRY_CODES.find(([, texts]) => texts.some((known) => text.includes(known)))?.[0] ?? 'sync_item_failed';
}
