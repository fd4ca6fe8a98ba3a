import { describeRecentEntry, type WordedEntry } from '@/services/hours/entryWording';
import { parseLeaveDate } from '@/utils/leaveDisplay';
import { dropUndefined, textOrNull } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDayStart, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { shiftsOf } from '@/utils/shifts';
import { workedHours } from '@/utils/workedHours';
import type { DisputeSubmission, DisputeType } from './types';
import { parseWorkerDuration } from './workerDuration';

export const MAX_DISPUTE_MESSAGE = 500;
const MIN_DISPUTE_MESSAGE = 10;
const HALF_SHIFT_MS = 4 * 3_600_000;

/** As typed. */
export interface HoursAndMinutes {
  hours: string;
  minutes: string;
}

export interface DisputeFields {
  type: DisputeType | null;
  /** Any instant of the chosen day in Romania. */
  day: number;
  typedDay: string;
  duration: HoursAndMinutes;
  claimedProjectId: string | null;
  arrival: HoursAndMinutes;
  departure: HoursAndMinutes;
  message: string;
}

export interface DisputedEntry extends WordedEntry {
  breakMinutes?: unknown;
  /** Counts only as a text, best the Romania day key. */
  date?: unknown;
  projectId?: unknown;
  projectName?: unknown;
}

/** What each type asks beside the description. What was typed for another type stays in the form, and is not sent. */
export const DISPUTE_QUESTIONS: Readonly<Record<DisputeType, { project?: true; duration?: true; times?: true }>> = {
  missing_hours: { duration: true },
  wrong_hours: { duration: true },
  missing_entry: { project: true, duration: true, times: true },
  wrong_project: { project: true },
  overtime_dispute: { times: true },
};

export const NO_TIME = { hours: '', minutes: '' };

export function emptyDisputeFields(day: number, message = ''): DisputeFields {
  const times = { duration: NO_TIME, arrival: NO_TIME, departure: NO_TIME };
  return { type: null, day, typedDay: '', claimedProjectId: null, message, ...times };
}

export const isSameDay = (one: number, other: number) => toRomaniaDateKey(one) === toRomaniaDateKey(other);

/** The last seven days in Romania, today first; then the day that the form was opened for, if it is none of them. */
export function dayChoices(today: string, openedFor: number): number[] {
  const week = Array.from({ length: 7 }, (_, daysAgo) => getRomaniaDayStart(addDaysToKey(today, -daysAgo)));
  return week.some((day) => isSameDay(day, openedFor)) ? week : [...week, openedFor];
}

/** As people write it, or with the year first. Null for a day that is incomplete or impossible. */
function writtenDay(text: string): number | null {
  const [, day, month, year] = /^(\d{1,2})[./-](\d{1,2})[./-](\d{4})$/.exec(text.trim()) ?? [];
  return parseLeaveDate(year ? [year, month!.padStart(2, '0'), day!.padStart(2, '0')].join('-') : text.trim());
}

/** Null also for a day that is still to come. */
export function readTypedDay(text: string, now: number): number | null {
  const day = writtenDay(text);
  return toRomaniaDateKey(day) <= toRomaniaDateKey(now) ? day : null;
}

function entriesOf(entries: readonly DisputedEntry[], day: number): DisputedEntry[] {
  const dayKey = toRomaniaDateKey(day);
  return entries.filter(({ date }) => typeof date === 'string' && toRomaniaDateKey(date) === dayKey);
}

/** Where the worker was that day; none where he was on several sites, or on none that is recorded. */
export function recordedSiteOf(entries: readonly DisputedEntry[], day: number) {
  const [first, ...others] = entriesOf(entries, day);
  const projectId = textOrNull(first?.projectId);
  if (!projectId || others.some((entry) => entry.projectId !== projectId)) return null;
  return { projectId, projectName: textOrNull(first?.projectName) };
}

/** None while one of the day's visits goes on, or nobody knows its end: the office would read too few. */
export function recordedHoursOf(entries: readonly DisputedEntry[], day: number): number | undefined {
  const hours = entriesOf(entries, day).map(workedHours);
  return hours.length === 0 || hours.includes(null) ? undefined : hours.reduce<number>((sum, each) => sum + each!, 0);
}

/** The instant at which a clock in Romania showed this time on the day; none for no time or an impossible one. */
export function timeToTimestamp(hoursText: string, minutesText: string, day: number): number | undefined {
  if (!hoursText && !minutesText) return undefined;
  const [hours, minutes] = [Number.parseInt(hoursText || '0', 10), Number.parseInt(minutesText || '0', 10)];
  const isTime = hours >= 0 && hours <= 23 && minutes >= 0 && minutes <= 59;
  return isTime ? romaniaWallTimeToInstant(toRomaniaDateKey(day), hours, minutes) : undefined;
}

/** On the day itself or on the morning after it, whichever is nearer to the middle of his work. */
function instantNear(middle: number, { hours, minutes }: HoursAndMinutes, day: number): number | undefined {
  const nextDay = getRomaniaDayStart(addDaysToKey(toRomaniaDateKey(day), 1));
  const [instant, later] = [day, nextDay].map((one) => timeToTimestamp(hours, minutes, one));
  return instant && later && later - middle < middle - instant ? later : instant;
}

function claimedHoursOf({ type, duration }: DisputeFields): number | null | undefined {
  return type && DISPUTE_QUESTIONS[type].duration ? parseWorkerDuration(duration.hours, duration.minutes) : undefined;
}

export const isDurationInvalid = (fields: DisputeFields) => claimedHoursOf(fields) === null;

/** Whether closing would lose something that the worker has to enter again. */
export function hasEnteredSomething({ message, duration, arrival, departure, claimedProjectId }: DisputeFields) {
  const times = [duration, arrival, departure].flatMap(({ hours, minutes }) => [hours, minutes]);
  return claimedProjectId !== null || [message, ...times].some((text) => text.trim() !== '');
}

export type DisputeProblem = 'type' | 'duration' | 'day' | 'project' | 'message';

/** What is to be sent, or the first thing that is missing. */
export function buildDispute(
  fields: DisputeFields,
  about: Pick<DisputeSubmission, 'projectId' | 'timeEntryId' | 'recordedHours'>,
  entries: readonly DisputedEntry[] = [],
): DisputeSubmission | DisputeProblem {
  const { type, day, typedDay, claimedProjectId } = fields;
  if (!type) return 'type';
  const asks = DISPUTE_QUESTIONS[type];
  const claimedHours = claimedHoursOf(fields);
  const message = fields.message.trim();
  if (claimedHours === null) return 'duration';
  if (typedDay && toRomaniaDateKey(writtenDay(typedDay)) !== toRomaniaDateKey(day)) return 'day';
  if (asks.project && !claimedProjectId) return 'project';
  if (message.length < MIN_DISPUTE_MESSAGE) return 'message';
  const dayKey = toRomaniaDateKey(day);
  const ofDay = type === 'overtime_dispute' ? shiftsOf(entries).filter((shift) => shift.dayKey === dayKey) : [];
  const middle = ofDay[0] ? (ofDay.at(-1)!.from + ofDay[0].until) / 2 : getRomaniaDayStart(dayKey);
  const arrivedAt = asks.times && instantNear(middle, fields.arrival, day);
  return dropUndefined({
    projectId: about.projectId,
    timeEntryId: about.timeEntryId,
    type,
    date: day,
    recordedHours: about.recordedHours,
    message,
    claimedHours,
    claimedProjectId: asks.project && (claimedProjectId ?? undefined),
    claimedCheckIn: arrivedAt,
    claimedCheckOut: asks.times && instantNear(arrivedAt ? arrivedAt + HALF_SHIFT_MS : middle, fields.departure, day),
  });
}

/** Whether only he knows how long he worked that day, and has not said it. The form of a wrong site has no place for it. */
export function areHoursLeftOut(dispute: DisputeSubmission, entries: readonly DisputedEntry[], today: string): boolean {
  const { type, date, claimedHours, claimedCheckIn, claimedCheckOut } = dispute;
  if (type === 'wrong_project' || claimedHours || (claimedCheckIn && claimedCheckOut)) return false;
  if (toRomaniaDateKey(date) >= today) return false;
  // So every page shows the visit of whoever forgot to leave.
  const shown = entriesOf(entries, date).map((entry) => describeRecentEntry(entry));
  return shown.some(({ isInterrupted, isStaleOpen }) => isInterrupted || isStaleOpen);
}
