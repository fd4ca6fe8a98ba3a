import type { AttendancePrivacyInterval, AttendancePrivacyPolicy, NativeRuntimeConfig } from '#platform/attendanceCore';
import { officeTime } from '@/utils/time';

type Policy = AttendancePrivacyPolicy | null | undefined;

/** Mostly the same hours: those of two shifts a day overlap a little, as people come before and leave after each. */
const isShared = (one: AttendancePrivacyInterval, other: AttendancePrivacyInterval) => {
  const sharedMs = Math.min(one.endTsUtc, other.endTsUtc) - Math.max(one.startTsUtc, other.startTsUtc);
  const shorterMs = Math.min(one.endTsUtc - one.startTsUtc, other.endTsUtc - other.startTsUtc);
  return one.projectId === other.projectId && sharedMs >= shorterMs / 2;
};

/**
 * The office may plan anew, under another name, the hours that a worker has ended by hand: still on the site, he would be
 * checked in again. Hours that begin after his stop, or that stand for a later shift as well, are new ones.
 */
export function stopUnderNewPlan<Stop extends NativeRuntimeConfig['privacyDutyStop']>(
  stop: Stop,
  before: Policy,
  history: readonly AttendancePrivacyPolicy[],
  after: Policy,
): Stop {
  if (!stop || !('dutyId' in stop) || !stop.dutyId || !after) return stop;
  const isEnded = ({ dutyId }: AttendancePrivacyInterval) => dutyId === stop.dutyId;
  const isIn = (policy: Policy, { dutyId }: AttendancePrivacyInterval) =>
    policy?.intervals.some((one) => one.dutyId === dutyId) ?? false;
  const ended = [before, ...history].flatMap((policy) => policy?.intervals.filter(isEnded) ?? []);
  const doesReplace = (one: AttendancePrivacyInterval) =>
    !isIn(before, one) &&
    ended.some((old) => isShared(old, one)) &&
    !after.intervals.some((kept) => isEnded(kept) && isShared(kept, one)) &&
    !before?.intervals.some((old) => !isEnded(old) && !isIn(after, old) && isShared(old, one));
  const stoppedAt = officeTime.at(stop.stoppedAt);
  // The office grants them to whoever has come without a plan, and hears of it only then.
  const isOfHisVisit = (one: AttendancePrivacyInterval) =>
    one.source === 'authorized_extension' &&
    !one.continuationOperationId &&
    !isIn(before, one) &&
    stoppedAt < one.endTsUtc;
  // In several parts, the last that had begun is the one that he left.
  const [left] = after.intervals
    .filter(
      (one) => one.dutyId && one.startTsUtc <= stoppedAt && (isEnded(one) || doesReplace(one) || isOfHisVisit(one)),
    )
    .sort((one, other) => other.startTsUtc - one.startTsUtc);
  return left ? { ...stop, dutyId: left.dutyId } : stop;
}
