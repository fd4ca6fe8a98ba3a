import type {
  AttendanceContinuationRule,
  AttendancePrivacyInterval,
  AttendancePrivacyPolicy,
} from '#platform/attendanceCore';

interface PublishedDuty {
  /** Null between two shifts, and after the last. */
  interval: AttendancePrivacyInterval | null;
  /** The firm's permission to go on past these hours; each shift of a day has its own. */
  rule: AttendanceContinuationRule | null;
}

/** The published hours at a site that run, or ran last. Those of two shifts of a day may overlap. */
export function findPublishedDuty(
  { intervals, continuationRules = [] }: Pick<AttendancePrivacyPolicy, 'intervals' | 'continuationRules'>,
  projectId: string | null | undefined,
  now: number,
): PublishedDuty {
  const [last] = intervals
    .filter((one) => one.projectId === projectId && !one.continuationOperationId && one.startTsUtc <= now)
    .sort((one, other) => other.endTsUtc - one.endTsUtc);
  if (!last) return { interval: null, rule: null };
  const isOfLast = (rule: AttendanceContinuationRule) =>
    rule.projectId === projectId && rule.baseIntervalId === last.id && rule.dutyId === last.dutyId;
  return {
    interval: now < last.endTsUtc ? last : null,
    rule: continuationRules.find((rule) => isOfLast(rule) && now < rule.maxEndTsUtc) ?? null,
  };
}
