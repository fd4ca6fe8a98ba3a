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

const DECIDED_OTHERWISE: unknown[] = ['approved', 'locked_paid', 'blocked_review'];

/** They count in no total. Lists show how long the visit was, and that it was refused. */
export function areHoursRefused({ payrollStatus, approvalStatus }: ReviewedVisit): boolean {
  return payrollStatus === 'rejected' || (approvalStatus === 'rejected' && !DECIDED_OTHERWISE.includes(payrollStatus));
}

/** The office does not have it yet, or has not decided about it. */
export function isAwaitingOffice(visit: ReviewedVisit): boolean {
  return isInReview(visit) || (visit._isLocal === true && !isSettledByOffice(visit));
}
