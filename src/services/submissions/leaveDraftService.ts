/*
 * Defines what a leave draft is and how it is kept on the phone, one for each worker. The draft
 * store gets its key, its empty form and its check from here; the editor uses the same period rule
 * before it submits, so a frozen draft that was stored can also be read back.
 */
import { crypto } from '#platform/crypto';
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import type { Meant, Opening } from '@/services/foundation/drafts/meant';
import type { SessionOwner } from '@/store/authStore';
import { parseLeaveDate } from '@/utils/leaveDisplay';
import { isRecord } from '@/utils/plainData';
import { isLeaveNotes, isLeaveRequestId, isLeaveType } from './leaveIdentity';
import type { LeaveType } from './types';

export interface LeaveDraft {
  version: 1;
  /** Names exactly one content of the form. */
  operationId: string;
  type: LeaveType;
  /** Day keys, empty while none is chosen. */
  startDate: string;
  endDate: string;
  notes: string;
  showNotes: boolean;
  /** A submitting draft may already be queued or sent: it can only be sent again as it is. */
  phase: 'editing' | 'submitting';
  meant?: Meant;
  opening?: Opening;
}

export function leaveDraftStorageKey({ companyId, workerId }: SessionOwner): string {
  if (!companyId || !workerId) throw new Error('leave_draft_owner_required');
  // Encoding keeps the colon a separator: company 'a:b' with worker 'c' gives 'a%3Ab:c', while
  // company 'a' with worker 'b:c' gives 'a:b%3Ac'.
  return `@leave_draft_v1:${encodeURIComponent(companyId)}:${encodeURIComponent(workerId)}`;
}

export const newLeaveDraftOperationId = () => `leave_request:${crypto.randomUuid()}`;

export function emptyLeaveDraft(): LeaveDraft {
  const form = { type: 'CO', startDate: '', endDate: '', notes: '', showNotes: false } as const;
  return { version: 1, operationId: newLeaveDraftOperationId(), ...form, phase: 'editing' };
}

/** Null unless both days are chosen, and in order. */
export function periodOf(draft: Pick<LeaveDraft, 'startDate' | 'endDate'>) {
  const [startDate, endDate] = [parseLeaveDate(draft.startDate), parseLeaveDate(draft.endDate)];
  // Equal days are a period of one day. An empty or impossible day parses to null and gives no
  // period.
  return startDate !== null && endDate !== null && startDate <= endDate ? { startDate, endDate } : null;
}

const isDayOrNone = (value: unknown): value is string =>
  typeof value === 'string' && (value === '' || parseLeaveDate(value) !== null);

function isLeaveDraft(value: unknown): value is LeaveDraft {
  if (!isRecord(value)) return false;
  const { version, operationId, type, startDate, endDate, notes, showNotes, phase } = value;
  // While editing, the days may be missing or in the wrong order, as the worker is still choosing.
  // A submitting draft must have a full period, because it can no longer be corrected.
  return (
    version === 1 &&
    isLeaveRequestId(operationId) &&
    isLeaveType(type) &&
    isLeaveNotes(notes) &&
    typeof showNotes === 'boolean' &&
    isDayOrNone(startDate) &&
    isDayOrNone(endDate) &&
    (phase === 'editing' || (phase === 'submitting' && periodOf({ startDate, endDate }) !== null))
  );
}

function validated(value: unknown): LeaveDraft {
  // Throws instead of falling back to an empty form, so that the stored text is not overwritten
  // before the worker discards it.
  if (!isLeaveDraft(value)) throw new Error('leave_draft_unreadable');
  return value;
}

/** One leave form for each worker. */
export const leaveDraftService = createDraftStore<SessionOwner, LeaveDraft>({
  code: 'leave_draft',
  keyOf: leaveDraftStorageKey,
  empty: emptyLeaveDraft,
  checked: validated,
  idOf: ({ operationId }) => operationId,
  // The leave type and an unfolded notes field alone do not count as content. A submitting draft
  // does in any case, since its request may be on its way.
  hasContent: ({ phase, startDate, endDate, notes }) =>
    phase === 'submitting' || [startDate, endDate, notes].some((text) => text !== ''),
});
