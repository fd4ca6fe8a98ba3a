/*
 * Holds the types, labels and small rules that the leave components share. The functions are pure:
 * they read a draft or a row and return an answer or a patch, and the caller applies it. Day keys
 * are compared as text, and an empty string means that no day is chosen.
 */
import type { LeavePeriod, LeaveType, PendingSubmission } from '@/services/submissions';
import type { LeaveDraftPatch, LeaveDraftState } from '@/services/submissions/leaveDraftEditor';
import type { LeaveDraft } from '@/services/submissions/leaveDraftService';

export type AnnualLeaveBalance =
  | { kind: 'available'; year: number; daysRemaining: number; daysUsed: number; daysEntitled: number }
  | { kind: 'unavailable'; reason: string };

export interface AbsenceRow extends LeavePeriod {
  _id: string;
  days: number;
  status: string;
  revision: number;
  rejectionReason?: string;
}

export type QueuedWithdrawal = PendingSubmission<'leave_withdrawal'>;
export type PeriodEnd = 'startDate' | 'endDate';

export const LEAVE_LABELS: Readonly<Record<LeaveType, string>> = {
  CO: 'Concediu de odihnă',
  CM: 'Concediu medical',
  CFP: 'Concediu fără plată',
  CIC: 'Îngrijire copil',
};

export const PERIOD_END_LABELS = { startDate: 'workerScreens.firstDay', endDate: 'workerScreens.lastDay' } as const;

/** A last day that the new first day has passed is no longer one. */
export function withDay(draft: LeaveDraft, end: PeriodEnd, day: string): LeaveDraftPatch {
  // The same day is still valid, so a one-day leave survives: with a last day of 2025-03-10, a
  // first day of 03-10 keeps it and 03-11 clears it.
  const isPassed = end === 'startDate' && draft.endDate !== '' && draft.endDate < day;
  // Spreading false adds nothing, so the patch leaves the last day alone unless it was passed.
  return { [end]: day, ...(isPassed && { endDate: '' }) };
}

export function hasEntries(draft: LeaveDraft | null): boolean {
  return draft?.phase === 'editing' && Boolean(draft.startDate || draft.endDate || draft.notes);
}

export function offersDiscard({ value, error }: LeaveDraftState): boolean {
  // A draft that cannot be read must be removable even though there is nothing to show. A
  // submitting draft is not offered for discarding unless reading failed.
  return error === 'read' || hasEntries(value) || (value?.phase === 'editing' && value.type !== 'CO');
}

/** The office has decided or changed the request since the worker withdrew it. */
export function isInConflict({ status, revision }: AbsenceRow, withdrawal: QueuedWithdrawal | undefined): boolean {
  // A request that is already withdrawn is what the worker wanted, so it is no conflict.
  if (!withdrawal || status === 'withdrawn') return false;
  // A pending request can conflict too: withdrawn at revision 3, it does so once the row is at 4.
  return status !== 'pending' || revision !== withdrawal.payload.expectedRevision;
}
