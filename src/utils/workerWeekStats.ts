import { clock } from '#platform/clock';
import { recordsOf } from './plainData';
import { getRomaniaWeekDayKeys, type Time, toRomaniaDateKey } from './romaniaDay';
import { raisedByOffice, type WorkedVisit, workedHours } from './workedHours';

export { getRomaniaWeekDayKeys, toRomaniaDateKey } from './romaniaDay';

export interface WeekEntry extends WorkedVisit {
  date?: Time;
  operationalState?: string | null;
  /** An ambiguous duplicate, whose hours must not be counted. */
  hoursExcludedFromTotals?: boolean | null;
}

export interface ServerDailyHours {
  date: Time;
  hours: number;
}

export type HoursCompleteness = 'complete' | 'partial';

export interface WeekOptions {
  now?: Date | number;
  serverDailyHours?: readonly ServerDailyHours[] | null;
  /**
   * While a visit runs, all hours of its day as the attendance display truth counts them: they raise the day to their
   * level and are not added to it.
   */
  activeSessionHours?: number | null;
  /** On which the visit began; today unless told. */
  activeSessionDay?: string;
  serverWeekHours?: number | null;
  serverHoursCompleteness?: string | null;
  localHoursCompleteness?: string | null;
}

export interface WeekDay {
  dateKey: string;
  dayName: string;
  hours: number;
  isToday: boolean;
  isWeekend: boolean;
}

export interface WeekStats {
  totalHours: number;
  workedDays: number;
  days: WeekDay[];
  /** False only when there is a total, but no hours a day. */
  hasDailyBreakdown: boolean;
  hoursCompleteness: HoursCompleteness;
  interruptedDateKeys: string[];
}

type Entries = readonly WeekEntry[] | null | undefined;

const DAY_NAMES = ['L', 'M', 'M', 'J', 'V', 'S', 'D'];
const LEAST_HOURS = 0.01;

function knownHours(value: unknown): number {
  const hours = Number(value);
  return Number.isFinite(hours) && hours > 0 ? hours : 0;
}

/** The day of an entry; an entry without a date has none. */
function dayOf(item: { date?: Time }): string {
  return toRomaniaDateKey(item.date);
}

const isInterrupted = (entry: WeekEntry) => entry.operationalState === 'interrupted';
const isDoubtful = (entry: WeekEntry) => isInterrupted(entry) || entry.hoursExcludedFromTotals === true;

/** The days of the week that hold such an entry, in order. */
function daysWith(test: (entry: WeekEntry) => boolean, entries: Entries, weekKeys: string[]): string[] {
  const days = new Set(recordsOf(entries).filter(test).map(dayOf));
  return weekKeys.filter((key) => days.has(key));
}

export function payrollDaysToServerDailyHours(
  days: readonly { dayKey?: string | null; workedMinutes?: number | null }[] | null | undefined,
): ServerDailyHours[] {
  return recordsOf(days).flatMap(({ dayKey, workedMinutes }) =>
    typeof dayKey === 'string' && dayKey ? [{ date: dayKey, hours: (Number(workedMinutes) || 0) / 60 }] : [],
  );
}

/** Hours by Romania day, for the days of one week that have any source. */
export function deriveWeekHoursByDate(entries: Entries, options: WeekOptions = {}): Map<string, number> {
  const now = options.now ?? clock.now();
  const weekKeys = getRomaniaWeekDayKeys(now);
  const hoursByDate = new Map<string, number>();

  for (const entry of recordsOf(entries)) {
    const day = dayOf(entry);
    if (!weekKeys.includes(day)) continue;
    const hours = isDoubtful(entry) ? 0 : knownHours(workedHours(entry));
    hoursByDate.set(day, (hoursByDate.get(day) ?? 0) + hours);
  }

  // Server totals cover the same work as the entries: they raise a day to their level and never add to it.
  const doubtfulDays = daysWith(isDoubtful, entries, weekKeys);
  for (const item of recordsOf(options.serverDailyHours)) {
    const day = dayOf(item);
    if (!weekKeys.includes(day) || doubtfulDays.includes(day)) continue;
    hoursByDate.set(day, raisedByOffice(hoursByDate.get(day) ?? 0, knownHours(item.hours)));
  }

  const activeHours = knownHours(options.activeSessionHours);
  const activeDay = options.activeSessionDay ?? toRomaniaDateKey(now);
  if (activeHours > 0 && weekKeys.includes(activeDay)) {
    hoursByDate.set(activeDay, Math.max(hoursByDate.get(activeDay) ?? 0, activeHours));
  }
  return hoursByDate;
}

export function deriveWeekStats(entries: Entries, options: WeekOptions = {}): WeekStats {
  const now = options.now ?? clock.now();
  const today = toRomaniaDateKey(now);
  const weekKeys = getRomaniaWeekDayKeys(now);
  const hoursByDate = deriveWeekHoursByDate(entries, { ...options, now });

  const days = weekKeys.map((dateKey, index) => ({
    dateKey,
    dayName: DAY_NAMES[index]!,
    hours: hoursByDate.get(dateKey) ?? 0,
    isToday: dateKey === today,
    isWeekend: index >= 5,
  }));
  const sum = days.reduce((total, day) => total + day.hours, 0);
  const isPartial =
    daysWith(isDoubtful, entries, weekKeys).length > 0 ||
    options.serverHoursCompleteness === 'partial' ||
    options.localHoursCompleteness === 'partial';
  const totalHours = isPartial ? sum : raisedByOffice(sum, knownHours(options.serverWeekHours));

  return {
    totalHours,
    workedDays: days.filter((day) => day.hours > LEAST_HOURS).length,
    days,
    hasDailyBreakdown: totalHours <= LEAST_HOURS || sum > LEAST_HOURS,
    hoursCompleteness: isPartial ? 'partial' : 'complete',
    interruptedDateKeys: daysWith(isInterrupted, entries, weekKeys),
  };
}
