import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey, weekdayOfKey } from '@/utils/romaniaDay';
import type { OfficeMoment } from '@/utils/time';
import { getDatedScheduleDay, isFixedDay, type WorkerSchedule } from '@/utils/workerSchedule';

export interface WeeklyScheduleEntry {
  /** 0 for Sunday to 6 for Saturday. */
  dayOfWeek: number;
  startTime: string;
  endTime: string;
  isOff?: boolean;
}

/**
 * All times are "HH:MM" in Romania; an end before the start lies on the following day. The days are Monday to Friday where
 * none are named. A dated plan alone decides, also one that cannot be used.
 */
export interface AutomationSchedule extends WorkerSchedule {
  toleranceMinutes?: number;
  /** As he was told: the phone clocks him in. */
  startsAlone?: boolean;
}

export interface ShiftTimes {
  startTime: string;
  endTime: string;
  projectId?: string;
}

export interface ScheduledShift extends ShiftTimes {
  /** The Romania day on which it begins. */
  startDay: string;
  /** These two only in dated plans, where a day can have several shifts. */
  shiftKey?: string;
  assignmentId?: string;
}

export type ShiftIdentity = Pick<ScheduledShift, 'startDay' | 'shiftKey'>;

const TIME = /^([01]\d|2[0-3]):([0-5]\d)$/;
const WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];
const MONDAY_TO_FRIDAY = [1, 2, 3, 4, 5];

function parseScheduleTimeParts(time: string): { hours: number; minutes: number } {
  const parts = TIME.exec(time);
  if (!parts) throw new Error(`Invalid schedule time: ${time}`);
  return { hours: Number(parts[1]), minutes: Number(parts[2]) };
}

function parseTimeToMinutes(time: string): number {
  const { hours, minutes } = parseScheduleTimeParts(time);
  return hours * 60 + minutes;
}

function parseTimeToDate(dayKey: string, time: string): number {
  const { hours, minutes } = parseScheduleTimeParts(time);
  return romaniaWallTimeToInstant(dayKey, hours, minutes);
}

export function runsPastMidnight({ startTime, endTime }: ShiftTimes): boolean {
  return parseTimeToMinutes(endTime) < parseTimeToMinutes(startTime);
}

export function startOf({ startDay, startTime }: ScheduledShift): number {
  return parseTimeToDate(startDay, startTime);
}

export function endOf(shift: Pick<ScheduledShift, 'startDay' | 'startTime' | 'endTime'>): number {
  return parseTimeToDate(addDaysToKey(shift.startDay, runsPastMidnight(shift) ? 1 : 0), shift.endTime);
}

export function isSameShift(one: ShiftIdentity, other: ShiftIdentity): boolean {
  return one.startDay === other.startDay && one.shiftKey === other.shiftKey;
}

const keyOf = ({ startDay, assignmentId, startTime }: ScheduledShift, endTime: string) =>
  [startDay, assignmentId, startTime, endTime].join(':');

/** Whether the key is that of the same shift before its end was moved. */
export function isWithOtherEnd(shift: ScheduledShift, shiftKey: string | undefined): boolean {
  return shift.shiftKey !== undefined && shiftKey?.slice(0, -'HH:MM'.length) === keyOf(shift, '');
}

function weeklyEntries({ weeklySchedule }: AutomationSchedule): WeeklyScheduleEntry[] {
  return Array.isArray(weeklySchedule) ? weeklySchedule.filter((entry) => entry && !entry.isOff) : [];
}

export function getWorkDays(schedule: AutomationSchedule): number[] {
  if (schedule.scheduleType === 'weekly') return weeklyEntries(schedule).map(({ dayOfWeek }) => dayOfWeek);
  return WEEKDAYS.filter((day) => isFixedDay(schedule.fixedDays ?? MONDAY_TO_FRIDAY, day));
}

/** The shift that begins on a weekday of a fixed or weekly schedule. */
export function getScheduleForDay(schedule: AutomationSchedule, weekday: number): ShiftTimes | null {
  const { scheduleType, fixedStartTime, fixedEndTime, projectId } = schedule;
  const times: { startTime?: string | null; endTime?: string | null } | undefined =
    scheduleType === 'weekly'
      ? weeklyEntries(schedule).find(({ dayOfWeek }) => dayOfWeek === weekday)
      : { startTime: fixedStartTime, endTime: fixedEndTime };
  const { startTime, endTime } = times ?? {};
  const isKnown = scheduleType === 'weekly' || scheduleType === 'fixed';
  if (!isKnown || !startTime || !endTime || startTime === endTime) return null;
  return getWorkDays(schedule).includes(weekday) ? { startTime, endTime, projectId: projectId ?? undefined } : null;
}

/** Null when the plan gives no trustworthy answer for that day. */
export function shiftsOfDay(
  schedule: AutomationSchedule,
  startDay: string,
  now: OfficeMoment,
): ScheduledShift[] | null {
  if (schedule.datedPlan === undefined) {
    const shift = getScheduleForDay(schedule, weekdayOfKey(startDay));
    return shift ? [{ ...shift, startDay }] : [];
  }
  const { status, shifts } = getDatedScheduleDay(schedule, startDay, now);
  if (status === 'unavailable') return null;
  return shifts.map(({ startTime, endTime, projectId, assignmentId }) => {
    const shift = { startTime, endTime, projectId, startDay, assignmentId };
    return { ...shift, shiftKey: keyOf(shift, endTime) };
  });
}

/**
 * The shift that runs, else the next one of today, else the last one of today.
 * One that the worker has still to be checked out of stays the current one past its end.
 */
export function findCurrentShift(
  schedule: AutomationSchedule,
  now: OfficeMoment,
  isUnfinished: (shift: ScheduledShift) => boolean,
): ScheduledShift | null {
  const today = toRomaniaDateKey(now);
  const todays = shiftsOfDay(schedule, today, now);
  if (!todays) return null;
  const yesterdays = shiftsOfDay(schedule, addDaysToKey(today, -1), now) ?? [];
  const shifts = [...yesterdays, ...todays];
  return shifts.find(isUnfinished) ?? shifts.find((shift) => endOf(shift) > now) ?? todays.at(-1) ?? null;
}

/**
 * When the last shift of these hours ends, at that site if there is one; null where the schedule names none. Whoever may also
 * come to it in the hours of another site has left it by then.
 */
export function lastEndWithin(
  schedule: AutomationSchedule,
  { startTsUtc, endTsUtc }: { startTsUtc: number; endTsUtc: number },
  now: OfficeMoment,
  projectId?: string | null,
): number | null {
  const lastDay = toRomaniaDateKey(endTsUtc);
  const shifts = [addDaysToKey(lastDay, -1), lastDay]
    .flatMap((day) => shiftsOfDay(schedule, day, now) ?? [])
    .filter((shift) => endOf(shift) > startTsUtc && endOf(shift) <= endTsUtc);
  const ofSite = shifts.filter((shift) => shift.projectId === projectId);
  const ends = (ofSite.length > 0 ? ofSite : shifts).map(endOf);
  return ends.length > 0 ? Math.max(...ends) : null;
}
