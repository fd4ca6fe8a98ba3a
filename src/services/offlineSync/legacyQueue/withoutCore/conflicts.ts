/*
 * Turns a failed check-in or check-out into a state, an action and a reason code for the records.
 * The failure is reduced to its message, a lower-case copy and a structured code, and an ordered
 * table of rules is searched for the first match. What no rule knows is marked for retry, whereas
 * a rule that names no action keeps the row for review.
 */
import { isSessionError } from '@/services/foundation/callFailure';
import { extractStructuredSyncErrorCode, isRateLimitError } from '../../errors';
import { CUTOVER_CODES } from '../../serverAnswers';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from '../../syncErrors';

export type AttendanceOperation = 'checkin' | 'checkout';

/** How the company's records name a refusal. What becomes of the row is for `serverAnswers` to say. */
export interface SyncConflictResolution {
  operation: AttendanceOperation;
  state: string;
  action: 'session_error' | 'retry' | 'retain_for_review';
  reasonCode: string;
}

interface Refusal {
  message: string;
  /** The message in lower case. */
  text: string;
  code: string | null;
}

/**
 * The action may be left out, which means retain_for_review; the rules for ended sessions and rate
 * limits name their own.
 */
type Rule = [
  operation: AttendanceOperation | 'both',
  fits: (refusal: Refusal) => boolean,
  state: string,
  reasonCode: string,
  action?: SyncConflictResolution['action'],
];

/**
 * Matches anywhere in the lower-case text, so the phrases given here must be lower case themselves
 * or they would not be found.
 */
const says =
  (...known: string[]) =>
  ({ text }: Refusal) =>
    known.some((phrase) => text.includes(phrase));

/**
 * The code may come as structured data or merely inside the message, so both are searched.
 */
const isCutover = (refusal: Refusal) => CUTOVER_CODES.includes(refusal.code ?? '') || says(...CUTOVER_CODES)(refusal);

/**
 * The bare word "invalid" fits many messages, so this has to stand below the narrower rules. For a
 * check-out, "Invalid entry" is caught one rule earlier as checkout_entry_not_found, while "value
 * is invalid" gets as far as this one.
 */
const isInvalidPayload = says('argumentvalidationerror', 'value does not match validator', 'invalid');

/**
 * Gets the message in its original case and leaves it to the shared parser to tell which project
 * the open entry belongs to.
 */
const hasActiveEntry =
  (kind: 'same_project' | 'other_project') =>
  ({ message }: Refusal) =>
    extractCheckInConflictInfo(message)?.kind === kind;

/** The first that fits decides: a session that ended is told by texts that would also fit rules further down. */
const RULES: readonly Rule[] = [
  ['both', ({ message }) => isSessionError(message), 'session_expired', 'session_expired', 'session_error'],
  ['checkin', ({ message }) => isRateLimitError(message), 'rate_limited', 'checkin_rate_limited', 'retry'],
  ['checkout', ({ message }) => isRateLimitError(message), 'rate_limited', 'checkout_rate_limited', 'retry'],
  ['checkin', isCutover, 'cutover_blocked', 'checkin_legacy_write_blocked_by_unified_cutover'],
  ['checkin', hasActiveEntry('same_project'), 'unproven_conflict', 'checkin_duplicate_server_same_project'],
  ['checkin', hasActiveEntry('other_project'), 'unproven_conflict', 'checkin_duplicate_server_foreign_open_entry'],
  ['checkin', says('already checked'), 'unproven_conflict', 'checkin_duplicate_server'],
  ['checkin', says('ora de check-in este prea veche', 'check-in too old'), 'stale_window', 'checkin_stale_window'],
  [
    'checkin',
    says('check-in blocat', 'incalcare art.', 'repaus', 'compliance'),
    'policy_blocked',
    'checkin_policy_blocked',
  ],
  ['checkin', isInvalidPayload, 'invalid_payload', 'checkin_invalid_payload'],
  [
    'checkout',
    says('check-out deja efectuat', 'already checked out'),
    'unproven_conflict',
    'checkout_duplicate_server',
  ],
  ['checkout', says('not found', 'invalid entry'), 'not_found', 'checkout_entry_not_found'],
  ['checkout', isInvalidPayload, 'invalid_payload', 'checkout_invalid_payload'],
];

export function resolveSyncConflict(operation: AttendanceOperation, failure: unknown): SyncConflictResolution {
  const message = extractSyncErrorMessage(failure);
  const refusal = { message, text: message.toLowerCase(), code: extractStructuredSyncErrorCode(failure) };
  const rule = RULES.find(([of, fits]) => (of === 'both' || of === operation) && fits(refusal));
  // An unfamiliar failure such as "network lost" on a check-in becomes checkin_retry, so work is
  // not set aside for a reason nobody has named.
  if (!rule) return { operation, state: 'unknown', action: 'retry', reasonCode: `${operation}_retry` };
  const [, , state, reasonCode, action = 'retain_for_review'] = rule;
  return { operation, state, action, reasonCode };
}

/** Whether the company's rules forbade the check-in, or something went wrong. */
export function resolveConflictEvidenceOutcome({ reasonCode }: SyncConflictResolution): 'ineligible' | 'failure' {
  // Depends on the exact reason code in the rules; renaming it there would turn policy blocks into
  // ordinary failures here.
  return reasonCode === 'checkin_policy_blocked' ? 'ineligible' : 'failure';
}
