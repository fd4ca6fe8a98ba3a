import { clock } from '#platform/clock';

export const ROMANIA_TIME_ZONE = 'Europe/Bucharest';

/** A date, epoch milliseconds, or a date text; a bare day key stands for its own day. */
export type Time = Date | number | string | null | undefined;

export interface WallTime {
  /** "YYYY-MM-DD" */
  dateKey: string;
  /** 0 for Sunday to 6 for Saturday. */
  weekday: number;
  hours: number;
  minutes: number;
  seconds: number;
}

const DAY_MS = 86_400_000;
const QUARTER_MS = 900_000;
const DAY_KEY = /^(\d{4})-(\d{2})-(\d{2})$/;

type OffsetFinder = (instant: number) => number;

const offsetFinders = new Map<string, OffsetFinder>();

/**
 * How far a zone's clocks are ahead of UTC. Formatters are costly to build and slow to ask, and day keys are wanted
 * in loops on every render: so one formatter is kept, and asked once for each quarter of an hour, since clocks
 * change only between two of them.
 */
function createOffsetFinder(timeZone: string): OffsetFinder {
  const formatter = new Intl.DateTimeFormat('en-CA', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  });
  const offsets = new Map<number, number>();

  return (instant) => {
    const quarter = Math.floor(instant / QUARTER_MS) * QUARTER_MS;
    let offset = offsets.get(quarter);
    if (offset === undefined) {
      const fields: Partial<Record<Intl.DateTimeFormatPartTypes, number>> = {};
      for (const part of formatter.formatToParts(quarter)) fields[part.type] = Number(part.value);
      const { year, month, day, hour, minute, second } = fields;
      // Some engines write midnight as 24.
      offset = Date.UTC(year!, month! - 1, day!, hour! % 24, minute!, second!) - quarter;
      offsets.set(quarter, offset);
    }
    return offset;
  };
}

/** 0 on a phone that does not know the zone, so that its days are those of UTC. */
function offsetAt(instant: number, timeZone: string): number {
  try {
    let find = offsetFinders.get(timeZone);
    if (!find) {
      find = createOffsetFinder(timeZone);
      offsetFinders.set(timeZone, find);
    }
    return find(instant) || 0;
  } catch {
    return 0;
  }
}

/** What a clock on the wall shows, written as if it were UTC. */
export function wallClockAsUtc(instant: number, timeZone: string): number {
  return instant + offsetAt(instant, timeZone);
}

function toInstant(time: Time): number {
  if (time === null || time === undefined) return Number.NaN;
  return new Date(time).getTime();
}

function keyOfUtcDate(instant: number): string {
  const date = new Date(instant);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString().slice(0, 10);
}

function utcMidnightOfKey(dayKey: string): number {
  const parts = DAY_KEY.exec(dayKey);
  return parts ? Date.UTC(Number(parts[1]), Number(parts[2]) - 1, Number(parts[3])) : Number.NaN;
}

/** The calendar day in Romania, "YYYY-MM-DD"; the empty text for a time that is none. */
export function toRomaniaDateKey(time: Time): string {
  const instant = toInstant(time);
  return Number.isNaN(instant) ? '' : keyOfUtcDate(wallClockAsUtc(instant, ROMANIA_TIME_ZONE));
}

export function getRomaniaDateString(time: Date | number): string {
  return toRomaniaDateKey(time);
}

/** Calendar arithmetic on the date alone, so that no clock change can move it; the empty text for a malformed key. */
export function addDaysToKey(dayKey: string, days: number): string {
  return keyOfUtcDate(utcMidnightOfKey(dayKey) + days * DAY_MS);
}

/** 0 for Sunday to 6 for Saturday; NaN for a malformed key. */
export function weekdayOfKey(dayKey: string): number {
  return new Date(utcMidnightOfKey(dayKey)).getUTCDay();
}

/** What a clock in Romania shows at an instant. */
export function toRomaniaWallTime(instant: number): WallTime {
  const shown = new Date(wallClockAsUtc(instant, ROMANIA_TIME_ZONE));
  return {
    dateKey: keyOfUtcDate(shown.getTime()),
    weekday: shown.getUTCDay(),
    hours: shown.getUTCHours(),
    minutes: shown.getUTCMinutes(),
    seconds: shown.getUTCSeconds(),
  };
}

export function instantOfWallClock(wanted: number, timeZone: string): number {
  const byEarlierOffset = wanted - offsetAt(wanted - DAY_MS, timeZone);
  const byLaterOffset = wanted - offsetAt(wanted + DAY_MS, timeZone);
  const showsWanted = (instant: number) => wallClockAsUtc(instant, timeZone) === wanted;
  return !showsWanted(byEarlierOffset) && showsWanted(byLaterOffset) ? byLaterOffset : byEarlierOffset;
}

/**
 * The instant at which a clock in Romania shows the given day and time; NaN for a malformed key.
 * An hour that comes twice in autumn means its first time; one that is skipped in spring means as long after midnight.
 */
export function romaniaWallTimeToInstant(dayKey: string, hours = 0, minutes = 0): number {
  const wanted = utcMidnightOfKey(dayKey) + (hours * 60 + minutes) * 60_000;
  return Number.isNaN(wanted) ? wanted : instantOfWallClock(wanted, ROMANIA_TIME_ZONE);
}

/** The instant at which a day begins in Romania. */
export function getRomaniaDayStart(dayKey: string): number {
  return romaniaWallTimeToInstant(dayKey);
}

/** The instant at which the day of a time began; NaN for a time that is none. */
export function romaniaMidnightOf(time: Time): number {
  return getRomaniaDayStart(toRomaniaDateKey(time));
}

/** The instant at which the current day began. */
export function getRomaniaTodayStart(timeZone: string = ROMANIA_TIME_ZONE): number {
  const shownNow = wallClockAsUtc(clock.now(), timeZone);
  return instantOfWallClock(Math.floor(shownNow / DAY_MS) * DAY_MS, timeZone);
}

export function isToday(time: number): boolean {
  return toRomaniaDateKey(time) === toRomaniaDateKey(clock.now());
}

/** Monday to Sunday of the week in which a time lies; an empty list for a time that is none. */
export function getRomaniaWeekDayKeys(time: Time = clock.now()): string[] {
  const key = toRomaniaDateKey(time);
  if (!key) return [];
  const daysSinceMonday = (weekdayOfKey(key) + 6) % 7;
  return [0, 1, 2, 3, 4, 5, 6].map((day) => addDaysToKey(key, day - daysSinceMonday));
}
