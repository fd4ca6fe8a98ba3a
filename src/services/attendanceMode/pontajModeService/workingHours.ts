/*
 * Decides whether a moment falls within working hours, widened by 30 minutes before the start and
 * 60 after the end. The moment is first turned into Romanian wall time and counted in minutes
 * since midnight. Fixed hours repeat by weekday, while a dated plan is looked up for today and
 * yesterday, since a night shift runs on into the next day. Both rules answer true where the
 * schedule gives them nothing to judge by.
 */
import { toRomaniaWallTime } from '@/utils/romaniaDay';
import type { OfficeMoment } from '@/utils/time';
import {
  addScheduleDays,
  type DatedSchedulePlan,
  getDatedScheduleDay,
  type ScheduleShift,
} from '@/utils/workerSchedule';

const OPENS_BEFORE_MINUTES = 30;
const CLOSES_AFTER_MINUTES = 60;
const LAST_MINUTE = 1439;

export interface FixedWorkingHours {
  /** "HH:MM" */
  start: string;
  end: string;
  /** 0 for Sunday to 6 for Saturday. */
  days: readonly unknown[];
}

/** Minutes since midnight; NaN for a text that is no time. */
function minutesOf(time: string): number {
  const [hours, minutes] = time.split(':');
  return Number(hours) * 60 + Number(minutes);
}

/**
 * A start of 00:10 would open at -20 and is held at 0. Math.max passes NaN on, which the check in
 * isWithinFixedHours relies on.
 */
const openingOf = (startTime: string) => Math.max(0, minutesOf(startTime) - OPENS_BEFORE_MINUTES);
const closingOf = (endTime: string) => minutesOf(endTime) + CLOSES_AFTER_MINUTES;
/**
 * Comparing as text works as long as both times have two-digit hours; equal times do not count as
 * a night.
 */
const runsPastMidnight = ({ startTime, endTime }: ScheduleShift) => endTime < startTime;

/** A day of which the plan knows nothing keeps nobody from working. */
export function isWithinDatedPlan(datedPlan: DatedSchedulePlan | null, now: OfficeMoment, projectId?: string): boolean {
  const { dateKey, hours, minutes } = toRomaniaWallTime(now);
  const minute = hours * 60 + minutes;
  const today = getDatedScheduleDay({ datedPlan }, dateKey, now);
  const yesterday = getDatedScheduleDay({ datedPlan }, addScheduleDays(dateKey, -1), now);
  if (today.status === 'unavailable' || yesterday.status === 'unavailable') return true;

  const counts = (shift: ScheduleShift) => !projectId || shift.projectId === projectId;
  // A night shift has no closing time on its first day: 21:00 to 04:00 is open from 20:30 until
  // midnight, and isStillOpen takes over from there.
  const isOpenToday = (shift: ScheduleShift) =>
    minute >= openingOf(shift.startTime) && (runsPastMidnight(shift) || minute <= closingOf(shift.endTime));
  const isStillOpen = (shift: ScheduleShift) => runsPastMidnight(shift) && minute <= closingOf(shift.endTime);
  return (
    today.shifts.some((shift) => counts(shift) && isOpenToday(shift)) ||
    yesterday.shifts.some((shift) => counts(shift) && isStillOpen(shift))
  );
}

export function isWithinFixedHours({ start, end, days }: FixedWorkingHours, now: OfficeMoment): boolean {
  const opening = openingOf(start);
  // An end of 23:30 would close at minute 1470, so it is held at 1439, the last minute of the day.
  const closing = Math.min(closingOf(end), LAST_MINUTE);
  if (Number.isNaN(opening) || Number.isNaN(closing)) return true;

  const { weekday, hours, minutes } = toRomaniaWallTime(now);
  const minute = hours * 60 + minutes;
  const worksToday = days.includes(weekday);
  if (minutesOf(end) >= minutesOf(start)) return worksToday && minute >= opening && minute <= closing;
  // Adding 6 modulo 7 steps back one day without going negative: Sunday 0 gives Saturday 6.
  const workedYesterday = days.includes((weekday + 6) % 7);
  return (worksToday && minute >= opening) || (workedYesterday && minute <= closing);
}
