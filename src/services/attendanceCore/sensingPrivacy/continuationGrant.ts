/*
 * Turns the native core's permission into an answer for a moment after the planned hours, or into
 * null. The checks run from cheap to specific: the policy must be the asker's own, the permission
 * complete and given under the same policy revision, the moment inside every bound, and a
 * continuation rule must fit. Nothing is stored, and the result follows from the three arguments
 * alone.
 */
import type { AttendancePrivacyInterval, PrivacySensingPermission } from '#platform/attendanceCore';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import {
  type AttendancePrivacyEligibility,
  type AttendancePrivacyRequest,
  isStoppedDuty,
  normalizeAttendancePrivacyPolicy,
} from '../privacyPolicy';
import { endOf } from './nativePermission';

/**
 * A worker who confirmed that the duty goes on is sensed past the scheduled end: the native core permits it, and a rule
 * of the company's policy bears it out. Null when either is missing.
 */
export function resolveContinuationGrant(
  policyValue: unknown,
  permission: PrivacySensingPermission,
  request: AttendancePrivacyRequest,
): AttendancePrivacyEligibility | null {
  const { companyId, workerId, projectId, at } = request;
  const policy = normalizeAttendancePrivacyPolicy(policyValue);
  if (!policy || policy.localOnly || policy.companyId !== companyId || policy.workerId !== workerId) return null;

  const { intervalId, continuationOperationId } = permission;
  const isGranted =
    permission.allowed === true &&
    permission.source === 'authorized_extension' &&
    permission.companyId === companyId &&
    permission.workerId === workerId &&
    permission.policyRevision === policy.revision &&
    (!projectId || permission.projectId === projectId) &&
    [permission.projectId, permission.generation].every((text) => trimmedOrNull(text) !== null);
  if (!isGranted || !trimmedOrNull(intervalId) || !trimmedOrNull(continuationOperationId)) return null;

  const [startsAt, endsAt, cutoffAt, evaluatedAt] = [
    permission.startTsUtc,
    permission.endTsUtc,
    permission.cutoffAt,
    permission.evaluatedAt,
  ].map(finiteOrNull);
  if (startsAt === null || endsAt === null || cutoffAt === null || evaluatedAt === null) return null;
  // Starts count as inside and ends as outside: with an end at 11:00 the last permitted instant is
  // one millisecond earlier. A NaN time fails these comparisons, so it yields null as well.
  const isNow = evaluatedAt <= at && startsAt <= at && at < endOf(permission) && at < policy.validUntil;
  if (!isNow || isStoppedDuty(request.dutyStop, request, permission.dutyId)) return null;

  // An interval with the same id that names no continuation is passed over. One that names another
  // operation contradicts the worker's confirmation and refuses the grant.
  const published = policy.intervals.find(
    (interval) => interval.id === intervalId && interval.continuationOperationId !== undefined,
  );
  if (published && published.continuationOperationId !== continuationOperationId) return null;

  const rule = policy.continuationRules?.find(
    (candidate) =>
      candidate.ruleReceiptId === permission.ruleReceiptId &&
      candidate.ruleRevision === permission.ruleRevision &&
      candidate.dutyId === permission.dutyId &&
      candidate.projectId === permission.projectId &&
      candidate.baseEndTsUtc <= at &&
      at < candidate.maxEndTsUtc,
  );
  if (!rule) return null;

  const covers =
    published?.projectId === rule.projectId &&
    published.dutyId === rule.dutyId &&
    published.startTsUtc <= at &&
    at < published.endTsUtc;
  // The earliest bound wins: a rule up to 11:00 and a permission up to 10:30 give 10:30. A
  // published interval is returned whole, so its own end may lie after this cutoff.
  const end = Math.min(
    policy.validUntil,
    endOf(permission),
    rule.maxEndTsUtc,
    covers ? published.endTsUtc : rule.maxEndTsUtc,
  );
  const interval: AttendancePrivacyInterval = covers
    ? published
    : {
        id: intervalId!,
        dutyId: rule.dutyId,
        projectId: rule.projectId,
        startTsUtc: Math.max(rule.baseEndTsUtc, startsAt),
        endTsUtc: end,
        source: 'authorized_extension',
        continuationOperationId: continuationOperationId!,
      };
  return { allowed: true, interval, cutoffAt: end, reason: 'eligible' };
}
