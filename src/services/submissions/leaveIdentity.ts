/*
 * Decides under which id a leave request or a withdrawal enters the queue, or finds the waiting
 * item that already stands for it. Both paths check their input first and throw an error code when
 * it does not fit; they read the queue and leave it unchanged. A leave request brings its own id,
 * and its content is compared with what waits under that id, while a withdrawal gets an id built
 * from owner, absence and revision. Lookup and the later write must happen in one turn of the
 * caller, or two equal calls could both find nothing.
 */
import { type CompleteSessionOwner, isCompleteOwner, isSameOwner } from '@/store/authStore';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import {
  itemsOfType,
  LEAVE_TYPES,
  type LeaveRequestSubmission,
  type LeaveType,
  type PendingSubmission,
  type SubmissionType,
} from './types';

export const MAX_LEAVE_NOTES = 5000;
const MAX_ID = 180;

/** The id under which an item is added, or the item that already stands for it. */
export type Identity = { id: string } | { queued: PendingSubmission };

export const isLeaveType = (value: unknown): value is LeaveType => LEAVE_TYPES.some((type) => type === value);

export const isLeaveNotes = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_LEAVE_NOTES;

/**
 * At least one letter, digit, underscore or hyphen must follow the prefix: `leave_request:a-1`
 * passes, `leave_request:a b` does not.
 */
export const isLeaveRequestId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_ID && /^leave_request:[\w-]+$/.test(value);

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

function fingerprintOf(payload: unknown): string {
  const { type, startDate, endDate, notes } = isRecord(payload) ? payload : ({} as Record<string, unknown>);
  const isPeriod = isWhole(startDate) && isWhole(endDate) && startDate <= endDate;
  if (!isLeaveType(type) || !isPeriod || (notes !== undefined && !isLeaveNotes(notes))) {
    throw new Error('invalid_leave_request_payload');
  }
  // The compiler asks for every field: one that is missing here would let a changed request pass for the same.
  const told = { type, startDate, endDate, notes: trimmedOrNull(notes) } satisfies Record<
    keyof LeaveRequestSubmission,
    unknown
  >;
  // The keys are written in a fixed order, so two payloads can be compared as text whatever the
  // order of their own fields.
  return JSON.stringify(told);
}

/** One id names one request of one worker. */
export function identifyLeaveRequest(
  queue: readonly PendingSubmission[],
  { id, type, payload, owner }: { id: string; type: SubmissionType; payload: unknown; owner: CompleteSessionOwner },
): Identity {
  if (type !== 'leave_request' || !isCompleteOwner(owner) || !isLeaveRequestId(id)) {
    throw new Error('invalid_leave_request_identity');
  }
  const fingerprint = fingerprintOf(payload);
  // A second match means that the id stands in the queue twice, which counts as a conflict even if
  // the first one is equal.
  const [queued, another] = queue.filter((item) => item.id === id);
  if (!queued) return { id };
  const isSame =
    !another &&
    queued.type === type &&
    isSameOwner(queued.owner, owner) &&
    fingerprintOf(queued.payload) === fingerprint;
  if (!isSame) throw new Error('leave_request_identity_conflict');
  return { queued };
}

/** An absence is withdrawn once, whichever revision the worker saw last. */
export function identifyWithdrawal(
  queue: readonly PendingSubmission[],
  payload: unknown,
  owner: CompleteSessionOwner,
): Identity {
  const { absenceId, expectedRevision } = isRecord(payload) ? payload : ({} as Record<string, unknown>);
  const isRevision = isWhole(expectedRevision) && expectedRevision >= 0;
  if (!isCompleteOwner(owner) || typeof absenceId !== 'string' || !absenceId || !isRevision) {
    throw new Error('invalid_leave_withdrawal');
  }
  // The revision is left out of the comparison: with `a1` waiting at revision 0, a call with
  // revision 3 gets that item back, its id still ending in `:0`.
  const queued = itemsOfType(queue, 'leave_withdrawal').find(
    (item) => isSameOwner(item.owner, owner) && item.payload.absenceId === absenceId,
  );
  if (queued) return { queued };
  const id = ['leave_withdrawal', owner.companyId, owner.workerId, absenceId, expectedRevision].join(':');
  if (id.length > MAX_ID) throw new Error('invalid_leave_withdrawal_identity');
  return { id };
}
