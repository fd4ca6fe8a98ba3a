import { weekdayOfKey } from './romaniaDay';

// A month key is "YYYY-MM". All of this is arithmetic on the calendar alone: no clock and no time zone enters it.

const MONTH_KEY = /^\d{4}-(0[1-9]|1[0-2])$/;

export function isMonthKey(value: unknown): value is string {
  return typeof value === 'string' && MONTH_KEY.test(value);
}

export function monthOfDay(dayKey: string): string {
  return dayKey.slice(0, 7);
}

function utcDateIn(monthKey: string, monthsLater: number, day: number): Date {
  return new Date(Date.UTC(Number(monthKey.slice(0, 4)), Number(monthKey.slice(5, 7)) - 1 + monthsLater, day));
}

export function shiftMonth(monthKey: string, months: number): string {
  return monthOfDay(utcDateIn(monthKey, months, 1).toISOString());
}

/** The keys of all its days, from the first. */
export function dayKeysOfMonth(monthKey: string): string[] {
  const length = utcDateIn(monthKey, 1, 0).getUTCDate();
  return Array.from({ length }, (_, index) => `${monthKey}-${String(index + 1).padStart(2, '0')}`);
}

export function calendarMonthBounds(monthKey: string): { fromDateKey: string; throughDateKey: string } {
  return { fromDateKey: `${monthKey}-01`, throughDateKey: `${monthKey}-${dayKeysOfMonth(monthKey).length}` };
}

/** Rows of seven cells, Monday first: the number of a day, or null before the first and after the last. */
export function layoutMonthWeeks(monthKey: string): (number | null)[][] {
  const length = dayKeysOfMonth(monthKey).length;
  const blanks = (weekdayOfKey(`${monthKey}-01`) + 6) % 7;
  return Array.from({ length: Math.ceil((blanks + length) / 7) }, (_, week) =>
    Array.from({ length: 7 }, (_, weekday) => {
      const day = week * 7 + weekday - blanks + 1;
      return day >= 1 && day <= length ? day : null;
    }),
  );
}

/** Noon UTC: an instant that lies on this day in Romania and wherever else the phone is likely to be. */
export function noonOfDay(dayKey: string): number {
  return Date.parse(`${dayKey}T12:00:00Z`);
}
