import { ENDED_SESSION_CODES, isSessionError } from '@/services/foundation/callFailure';
import { trimmedOrNull } from '@/utils/plainData';
import { extractStructuredSyncErrorCode } from './errors';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from './syncErrors';

/** What it means for an operation that the server did not book it. */
export type Meaning =
  /** That is no fault of the operation: it waits for the next sign-in. */
  | 'session_ended'
  /** It contradicts what the office has. Only people can settle that, and the worker has to know. */
  | 'for_people'
  /** The server can never take it as it is. */
  | 'refused'
  /** The server wants it another way or from a newer version, or not now. However long that lasts, it is not given up. */
  | 'not_this_way'
  | 'later';

/** What the server's receipt said of an operation that it did not book. */
export interface RefusalReceipt {
  status: string;
  payloadHash: string;
}

interface Details {
  /** Why, in a word. Null when the server had nothing but a text. */
  code?: string | null;
  receipt?: RefusalReceipt;
}

/** An operation that did not get through, as far as this is known in more than words. */
export class SendFailure extends Error {
  readonly code: string | null;
  readonly receipt: RefusalReceipt | null;

  constructor(message: string, { code = null, receipt }: Details = {}) {
    super(message);
    this.name = 'SendFailure';
    this.code = code;
    this.receipt = receipt ?? null;
  }
}

/** Throws for a check-out that the server answers, but did not take. */
export function demandSuccess({ success, errorCode, errorMessage, message }: Record<string, unknown>): void {
  if (success !== false) return;
  const code = trimmedOrNull(errorCode);
  const name = code ?? 'checkout_failed';
  const text = trimmedOrNull(errorMessage) ?? trimmedOrNull(message) ?? name;
  throw new SendFailure(`SYNC_CONFLICT:${name}:${text}`, { code });
}

/** All that the rules below may ask. */
interface Answer {
  error: unknown;
  /** Of the receipt; null when the call itself failed. */
  status: string | null;
  code: string | null;
  /** In lower case. */
  text: string;
}

const PEOPLE_CODES = [
  'needs_review',
  'open_entry_conflict',
  'checkin_too_old',
  'payload_hash_mismatch',
  'invalid_project',
  'unsupported_receipt_event_type',
  'dual_device',
  'checkin_other_project_active',
  'in_future',
  'checkout_before_checkin',
  'already_checked_out',
];
const PEOPLE_TEXTS = [
  'check-in too old',
  'ora de check-in este prea veche',
  'check-in blocat',
  'already checked in',
  'already checked out',
];

/** The server takes nothing any more from a version such as this one. */
export const VERSION_TOO_OLD = 'upgrade_required';
/** The office has moved on to another way of recording. */
export const CUTOVER_CODES = ['unified_cutover_active', VERSION_TOO_OLD];
/** Said of all attendance alike, and not of the operation. */
const OTHER_WAY_CODES = ['receipts_required', ...CUTOVER_CODES];

const REFUSAL_CODES = [
  'tenant_scope_mismatch',
  'manual_assignment_scope_violation',
  'checkout_without_checkin',
  'missing_server_entry_id_for_checkout',
  'duplicate_checkin_without_resolvable_server_entry',
  'capture_identity_review',
  'entry_not_found',
  'legacy_queue_requires_native_receipt',
];
const REFUSAL_TEXTS = ['argumentvalidationerror', 'validation failed', 'invalid entry', 'entry not found'];

/** A phone whose date is wrong, or a network that looks into the traffic. It never reached the server. */
const CERTIFICATE_TEXTS = ['trust anchor', 'certification path', 'sslhandshake', 'ssl error'];

const includesAny = (text: string, words: readonly string[]) => words.some((word) => text.includes(word));

/** Words are looked for only where the answer has nothing else. */
function says({ code, text }: Answer, codes: readonly string[], texts: readonly string[]): boolean {
  return code === null ? includesAny(text, [...codes, ...texts]) : includesAny(code.toLowerCase(), codes);
}

/**
 * The first rule that applies decides. A session that has ended comes before what the operation itself may have done
 * wrong, because the server says both in the same words; and people are asked before anything is given up.
 */
const RULES: readonly [meaning: Meaning, applies: (answer: Answer) => boolean][] = [
  [
    'session_ended',
    ({ status, code, error }) => (status ? ENDED_SESSION_CODES.includes(code ?? '') : isSessionError(error)),
  ],
  ['for_people', ({ status }) => status === 'needs_review'],
  // The server has the same operation with another content. No later moment changes that.
  ['for_people', ({ status, code }) => status !== null && code === 'payload_hash_mismatch'],
  // Also for a word that is new to the phone: to try in vain costs less than to give up hours.
  ['later', ({ status }) => status !== null && status !== 'rejected_permanent'],
  ['later', ({ code, text }) => code === null && includesAny(text, CERTIFICATE_TEXTS)],
  // The phone's clock is ahead. Only a receipt says that the office has decided all the same.
  ['later', ({ status, code, text }) => status === null && (code ?? text).toLowerCase().includes('in_future')],
  ['not_this_way', (answer) => answer.status === null && says(answer, OTHER_WAY_CODES, [])],
  ['for_people', (answer) => says(answer, PEOPLE_CODES, PEOPLE_TEXTS)],
  ['refused', ({ status }) => status === 'rejected_permanent'],
  ['refused', (answer) => says(answer, REFUSAL_CODES, REFUSAL_TEXTS)],
  ['refused', ({ error }) => extractCheckInConflictInfo(error) !== null],
  // The client names the function that failed. An outage reads the same as an operation that the server throws on.
  ['not_this_way', ({ text }) => text.includes('attendancemobileingest')],
  ['later', () => true],
];

function answerOf(error: unknown): Answer {
  const failure = error instanceof SendFailure ? error : null;
  return {
    error,
    status: failure?.receipt?.status ?? null,
    code: failure ? failure.code : extractStructuredSyncErrorCode(error),
    text: extractSyncErrorMessage(error).toLowerCase(),
  };
}

export const isVersionTooOld = (error: unknown) => says(answerOf(error), [VERSION_TOO_OLD], []);

/** What the server's answer means, whichever way the operation went: in a batch, alone, by a direct call, or long ago. */
export function meaningOf(error: unknown): Meaning {
  const answer = answerOf(error);
  return RULES.find(([, applies]) => applies(answer))![0];
}
