import {
  type AttendanceCaptureRequest,
  type AttendancePrivacyScope,
  getAttendanceCaptureEligibility,
  getAttendanceLocalCaptureEligibility,
  type OwnedPrivacyEligibility,
} from './eligibility';

export interface AttendanceCaptureRange extends AttendancePrivacyScope {
  from: number;
  to: number;
  /** The data ends just before `to`. */
  exclusiveEnd?: boolean;
}

const MAX_ADVANCES = 1024;

/** A range may run on from one interval into the next, as long as both belong to one duty at one project. */
function isCovered(
  { from, to, exclusiveEnd, ...scope }: AttendanceCaptureRange,
  first: OwnedPrivacyEligibility,
  eligibilityAt: (request: AttendanceCaptureRequest) => OwnedPrivacyEligibility,
): boolean {
  if (!Number.isFinite(from) || !Number.isFinite(to) || to < from || !first.allowed) return false;
  const last = exclusiveEnd && to > from ? to - 1 : to;
  let current = first;
  let at = from;
  for (let advances = 0; advances <= MAX_ADVANCES; advances += 1) {
    const { interval, cutoffAt } = current;
    if (!current.allowed || !interval || !first.interval) return false;
    const isSameWork =
      interval.projectId === first.interval.projectId &&
      (interval.id === first.interval.id ||
        (first.interval.dutyId !== undefined && interval.dutyId === first.interval.dutyId));
    if (!isSameWork) return false;
    const end = Math.min(interval.endTsUtc, cutoffAt ?? interval.endTsUtc);
    if (last < end) return true;
    if (end <= at) return false;
    at = end;
    current = eligibilityAt({ ...scope, at });
  }
  return false;
}

function rangeQuestion(eligibilityAt: (request: AttendanceCaptureRequest) => OwnedPrivacyEligibility) {
  return (range: AttendanceCaptureRange): OwnedPrivacyEligibility => {
    const first = eligibilityAt({ ...range, at: range.from });
    return isCovered(range, first, eligibilityAt)
      ? first
      : { ...first, allowed: false, reason: 'capture_history_unavailable' };
  };
}

/** May everything captured from `from` to `to` be kept and uploaded? */
export const getAttendanceCaptureRangeEligibility = rangeQuestion(getAttendanceCaptureEligibility);

/** May everything captured from `from` to `to` be kept on the phone? */
export const getAttendanceLocalCaptureRangeEligibility = rangeQuestion(getAttendanceLocalCaptureEligibility);
