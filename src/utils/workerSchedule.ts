import { isRecord, type PlainRecord, recordsOf } from './plainData';
import { addDaysToKey, toRomaniaDateKey, weekdayOfKey } from './romaniaDay';
import { type OfficeMoment, officeTime } from './time';

export interface ScheduleShift {
  projectId: string;
  assignmentId: string;
  projectName: string;
  /** "HH:MM"; an end before the start lies on the following day. */
  startTime: string;
  endTime: string;
}

export interface DatedSchedulePlan {
  version: number;
  coverage: string;
  /** The plan is trusted only before this instant. */
  refreshAfter?: number;
  fromDayKey: string;
  throughDayKey: string;
  days: { dayKey: string; status: string; shifts: ScheduleShift[] }[];
}

/** A worker's schedule as the server sends it: the weekly form, the dated plan, or both at once. */
export interface WorkerSchedule {
  projectId?: string | null;
  projectName?: string | null;
  weeklySchedule?: unknown;
  fixedDays?: readonly (number | string)[] | null;
  fixedStartTime?: string | null;
  fixedEndTime?: string | null;
  allSchedules?: readonly WorkerSchedule[] | null;
  /** Absent: the weekly form applies. Null: there is a plan, but none that can be used. */
  datedPlan?: DatedSchedulePlan | null;
  scheduleType?: string | null;
  timeZone?: string | null;
  startToleranceMinutes?: number | null;
  endToleranceMinutes?: number | null;
  homeSiteIds?: readonly string[] | null;
}

/**
 * "legacy": no dated plan, the weekly form applies.
 * "unavailable": there is a plan that gives no trustworthy answer for this day; nobody may act on it.
 */
export interface DatedScheduleDay {
  status: 'legacy' | 'unavailable' | 'off' | 'scheduled';
  shifts: ScheduleShift[];
}

export interface ResolvedScheduleDay {
  projectId?: string;
  siteName: string | null;
  startTime: string | null;
  endTime: string | null;
}

type MaybeSchedule = WorkerSchedule | null | undefined;

const DAY_KEY = /^\d{4}-\d{2}-\d{2}$/;
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;
const BEGINS_WITH_TIME = /^\d{1,2}:\d{2}/;

const DAY_NAMES: readonly (readonly string[])[] = [
  ['sunday', 'duminica'],
  ['monday', 'luni'],
  ['tuesday', 'marti'],
  ['wednesday', 'miercuri'],
  ['thursday', 'joi'],
  ['friday', 'vineri'],
  ['saturday', 'sambata'],
];

const filledText = (value: unknown): string | null => (typeof value === 'string' && value ? value : null);

/** Calendar arithmetic on a Romania day key. */
export const addScheduleDays = addDaysToKey;

function isShift(value: unknown): value is ScheduleShift {
  if (!isRecord(value)) return false;
  const { projectId, assignmentId, projectName, startTime, endTime } = value;
  const isTime = (time: unknown) => typeof time === 'string' && TIME.test(time);
  return (
    filledText(projectId) !== null &&
    filledText(assignmentId) !== null &&
    typeof projectName === 'string' &&
    isTime(startTime) &&
    isTime(endTime) &&
    startTime !== endTime
  );
}

function covers(plan: PlainRecord, dayKey: string, now: OfficeMoment): boolean {
  const { version, coverage, refreshAfter, fromDayKey, throughDayKey } = plan;
  const isFresh = refreshAfter === undefined || (Number.isFinite(refreshAfter) && now < Number(refreshAfter));
  const isDayKey = (key: unknown): key is string => typeof key === 'string' && DAY_KEY.test(key);
  return (
    version === 1 &&
    coverage === 'complete' &&
    isFresh &&
    isDayKey(fromDayKey) &&
    isDayKey(throughDayKey) &&
    fromDayKey <= dayKey &&
    dayKey <= throughDayKey
  );
}

/** Only the last shift of a day may run past midnight, and none may begin before the one before it has ended. */
function followOneAnother(sorted: ScheduleShift[]): boolean {
  return sorted.every((shift, index) => {
    const next = sorted[index + 1];
    return !next || (shift.startTime < shift.endTime && shift.endTime <= next.startTime);
  });
}

/** What the dated plan says about one Romania day. */
export function getDatedScheduleDay(
  schedule: MaybeSchedule,
  dayKey: string,
  now: OfficeMoment = officeTime.now(),
): DatedScheduleDay {
  const unavailable: DatedScheduleDay = { status: 'unavailable', shifts: [] };
  const plan: unknown = isRecord(schedule) ? schedule.datedPlan : undefined;
  if (plan === undefined) return { status: 'legacy', shifts: [] };
  if (!isRecord(plan) || !covers(plan, dayKey, now)) return unavailable;

  const days = recordsOf(plan.days).filter((day) => day.dayKey === dayKey);
  const day = days[0];
  if (!day || days.length > 1 || !Array.isArray(day.shifts)) return unavailable;

  const shifts: unknown[] = day.shifts;
  if (day.status === 'off' && shifts.length === 0) return { status: 'off', shifts: [] };
  if (day.status !== 'scheduled' || shifts.length === 0 || !shifts.every(isShift)) return unavailable;

  const sorted = [...shifts].sort((a, b) => (a.startTime < b.startTime ? -1 : Number(a.startTime > b.startTime)));
  return followOneAnother(sorted) ? { status: 'scheduled', shifts: sorted } : unavailable;
}

function isNameOfDay(name: string, weekday: number): boolean {
  const plainName = name
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '');
  return DAY_NAMES[weekday]?.includes(plainName) ?? false;
}

/** Days are given as numbers or as names. */
export function isFixedDay(fixedDays: unknown, weekday: number): boolean {
  if (!Array.isArray(fixedDays)) return false;
  if (fixedDays.every((day) => typeof day === 'number')) {
    // Sunday is 0 in one numbering and 7 in the other; the other days have the same numbers in both.
    return fixedDays.includes(weekday) || (weekday === 0 && fixedDays.includes(7));
  }
  return fixedDays.every((day) => typeof day === 'string') && fixedDays.some((day) => isNameOfDay(day, weekday));
}

/** The times that a day's own entry names; null where the fixed times count. */
function timesOfEntry(entry: unknown): { start: string | null; end: string | null } {
  if (typeof entry === 'string' && BEGINS_WITH_TIME.test(entry)) return { start: entry, end: null };
  if (!isRecord(entry)) return { start: null, end: null };
  return { start: filledText(entry.start ?? entry.startTime), end: filledText(entry.end ?? entry.endTime) };
}

function resolveWeeklyDay(schedule: PlainRecord, weekday: number): ResolvedScheduleDay | null {
  const week = isRecord(schedule.weeklySchedule) ? schedule.weeklySchedule : {};
  const entry = Object.entries(week).find(([name]) => isNameOfDay(name, weekday))?.[1];
  const hasEntry = entry !== undefined && entry !== null && entry !== false;
  const fixedStart = filledText(schedule.fixedStartTime);
  if (!hasEntry && !(fixedStart && isFixedDay(schedule.fixedDays, weekday))) return null;

  const times = timesOfEntry(hasEntry ? entry : null);
  const projectId = filledText(schedule.projectId);
  return {
    ...(projectId && { projectId }),
    siteName: filledText(schedule.projectName),
    startTime: times.start ?? fixedStart,
    endTime: times.end ?? filledText(schedule.fixedEndTime),
  };
}

/** The weekly form's shift for a weekday, 0 for Sunday to 6 for Saturday. The dated plan is not asked. */
export function resolveScheduleForJsDay(schedule: MaybeSchedule, weekday: number): ResolvedScheduleDay | null {
  if (!isRecord(schedule)) return null;
  for (const record of [schedule, ...recordsOf(schedule.allSchedules)]) {
    const day = resolveWeeklyDay(record, weekday);
    if (day) return day;
  }
  return null;
}

/** Every shift of a Romania day, the earliest first; an empty list when none applies or the plan cannot be trusted. */
export function listShiftsOfDate(
  schedule: MaybeSchedule,
  dayKey: string,
  now: OfficeMoment = officeTime.now(),
): ResolvedScheduleDay[] {
  const day = getDatedScheduleDay(schedule, dayKey, now);
  if (day.status === 'legacy') return [resolveScheduleForJsDay(schedule, weekdayOfKey(dayKey))].filter((one) => !!one);
  return day.shifts.map(({ projectId, projectName: siteName, startTime, endTime }) => ({
    projectId,
    siteName,
    startTime,
    endTime,
  }));
}

/** The first shift of a Romania day; null when none applies or the plan cannot be trusted. */
export const resolveScheduleForDate = (schedule: MaybeSchedule, dayKey: string, now?: OfficeMoment) =>
  listShiftsOfDate(schedule, dayKey, now)[0] ?? null;

/** The shift of the Romania day after the one in which `now` lies. */
export function deriveTomorrowSchedule(
  schedule: MaybeSchedule,
  now: Date | OfficeMoment = officeTime.now(),
): ResolvedScheduleDay | null {
  const today = toRomaniaDateKey(now);
  return today ? resolveScheduleForDate(schedule, addScheduleDays(today, 1), new Date(now).getTime()) : null;
}
