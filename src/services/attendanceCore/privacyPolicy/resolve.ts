import type { AttendancePrivacyInterval } from '#platform/attendanceCore';
import { retainedPolicies } from './history';
import { isInstant, normalizeAttendancePrivacyDutyStop, normalizeAttendancePrivacyPolicy } from './normalize';

export type AttendancePrivacyReason =
  | 'eligible'
  | 'policy_unavailable'
  | 'owner_mismatch'
  | 'policy_expired'
  | 'outside_authorized_window'
  | 'duty_stopped'
  | 'native_continuation_required'
  | 'owner_unavailable'
  | 'consent_unavailable'
  | 'capture_history_unavailable';

export interface AttendancePrivacyEligibility {
  allowed: boolean;
  interval: AttendancePrivacyInterval | null;
  /** The instant at which this permission ends. */
  cutoffAt: number | null;
  reason: AttendancePrivacyReason;
}

export interface AttendancePrivacyRequest {
  companyId: string;
  workerId: string;
  /** Without one, the windows of every project count. */
  projectId?: string | null;
  at: number;
  /** Only sensing asks for it. */
  dutyStop?: unknown;
}

export function deny(reason: AttendancePrivacyReason): AttendancePrivacyEligibility {
  return { allowed: false, interval: null, cutoffAt: null, reason };
}

function resolve(
  value: unknown,
  request: AttendancePrivacyRequest,
  acceptsLocalOnly: boolean,
): AttendancePrivacyEligibility {
  const { companyId, workerId, projectId, at } = request;
  const policy = normalizeAttendancePrivacyPolicy(value);
  if (!policy || (policy.localOnly && !acceptsLocalOnly) || !isInstant(at)) return deny('policy_unavailable');
  if (policy.companyId !== companyId || policy.workerId !== workerId) return deny('owner_mismatch');
  if (at >= policy.validUntil) return deny('policy_expired');
  const interval = policy.intervals.find(
    (candidate) =>
      candidate.startTsUtc <= at && at < candidate.endTsUtc && (!projectId || candidate.projectId === projectId),
  );
  if (!interval) return deny('outside_authorized_window');
  return { allowed: true, interval, cutoffAt: Math.min(interval.endTsUtc, policy.validUntil), reason: 'eligible' };
}

/** May data of that instant be kept and uploaded, under this one policy? */
export function resolveAttendancePrivacyCaptureEligibility(
  policy: unknown,
  request: AttendancePrivacyRequest,
): AttendancePrivacyEligibility {
  return resolve(policy, request, false);
}

/**
 * Has the worker ended this duty by hand? A stop that can't be read stops everything, one that names no duty stops
 * every duty, and none ends by itself.
 */
export function isStoppedDuty(
  dutyStop: unknown,
  { companyId, workerId }: Pick<AttendancePrivacyRequest, 'companyId' | 'workerId'>,
  dutyId: string | null | undefined,
): boolean {
  if (dutyStop === null || dutyStop === undefined) return false;
  const stop = normalizeAttendancePrivacyDutyStop(dutyStop);
  if (!stop) return true;
  if (stop.companyId !== companyId || stop.workerId !== workerId) return false;
  return !(stop.dutyId && dutyId && stop.dutyId !== dutyId);
}

/** May the phone sense the worker at that instant? */
export function resolveAttendancePrivacyEligibility(
  policy: unknown,
  request: AttendancePrivacyRequest,
): AttendancePrivacyEligibility {
  const answer = resolve(policy, request, false);
  if (!answer.interval) return answer;
  if (isStoppedDuty(request.dutyStop, request, answer.interval.dutyId)) return deny('duty_stopped');
  // Only the native core knows whether a continued duty still goes on.
  return answer.interval.continuationOperationId ? deny('native_continuation_required') : answer;
}

function resolveWithHistory(
  policy: unknown,
  history: unknown,
  request: AttendancePrivacyRequest,
  acceptsLocalOnly: boolean,
): AttendancePrivacyEligibility {
  const current = resolve(policy, request, false);
  if (current.allowed) return current;
  for (const earlier of retainedPolicies(history)) {
    const answer = resolve(earlier, request, acceptsLocalOnly);
    if (answer.allowed) return answer;
  }
  return current;
}

/** May data of that instant be kept and uploaded, under the present policy or an earlier one? */
export function resolveAttendancePrivacyHistoricalEligibility(
  policy: unknown,
  history: unknown,
  request: AttendancePrivacyRequest,
): AttendancePrivacyEligibility {
  return resolveWithHistory(policy, history, request, false);
}

/** May data of that instant be kept on the phone? What the phone granted itself counts here too. */
export function resolveAttendancePrivacyLocalCaptureEligibility(
  policy: unknown,
  history: unknown,
  request: AttendancePrivacyRequest,
): AttendancePrivacyEligibility {
  return resolveWithHistory(policy, history, request, true);
}
