/** What tells how far the office has come with a visit: its own entry, a row of the phone's ledger, or one of both. */
export interface ReviewedVisit {
  payrollStatus?: unknown;
  approvalStatus?: unknown;
  needsReview?: unknown;
  syncState?: unknown;
  _isLocal?: unknown;
  /** What the phone has recorded, where the version shown is the one that a person at the office has settled. */
  _phoneObservation?: { needsReview?: unknown; _isLocal?: unknown };
}

/** The office has decided about this visit of the phone's ledger: nothing of it will ever be sent again. */
export function isSettledByOffice({ syncState, needsReview }: ReviewedVisit): boolean {
  return syncState === 'resolved_by_review' && !needsReview;
}

/** A person at the office has yet to decide, if only on what it has not taken over: it may have decided on the rest. */
export function isInReview({ needsReview, payrollStatus, _phoneObservation: seen }: ReviewedVisit): boolean {
  const isPartInReview = seen?.needsReview === true && seen._isLocal === true;
  return needsReview === true || payrollStatus === 'blocked_review' || isPartInReview;
}

export type Decision = 'approved' | 'paid' | 'rejected' | 'in_review';

const BY_PAYROLL = new Map<unknown, Decision>([
  ['approved', 'approved'],
  ['locked_paid', 'paid'],
  ['rejected', 'rejected'],
  ['blocked_review', 'in_review'],
]);
const BY_APPROVAL = new Map<unknown, Decision>([
  ['confirmed', 'approved'],
  ['rejected', 'rejected'],
]);

/** Payroll has the last word. */
export function decisionOn({ payrollStatus, approvalStatus }: ReviewedVisit): Decision | null {
  return BY_PAYROLL.get(payrollStatus) ?? BY_APPROVAL.get(approvalStatus) ?? null;
}

/** They count in no total. Lists show how long the visit was, and that it was refused. */
export const areHoursRefused = (visit: ReviewedVisit): boolean => decisionOn(visit) === 'rejected';

/** The office does not have it yet, or has not decided about it. */
export function isAwaitingOffice(visit: ReviewedVisit): boolean {
  return isInReview(visit) || (visit._isLocal === true && !isSettledByOffice(visit));
}
