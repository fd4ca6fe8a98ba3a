import { finiteOrNull, lenientNumber } from './plainData';

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;
const HUNDREDTH = 0.01;

export interface WorkedVisit {
  checkIn?: unknown;
  checkOut?: unknown;
  breakMinutes?: unknown;
  hoursWorked?: unknown;
}

const minuteOf = (time: number) => Math.floor(time / MINUTE_MS);

/** Between the minutes that he reads: from 07:00 until 16:02 it is 9 h 2 min, whatever the seconds were. */
export function hoursByClock(from: number, to: number): number {
  return Math.max(0, minuteOf(to) - minuteOf(from)) / 60;
}

/**
 * How long a visit lasted, in hours; null where nobody says so. The office, and some roads of the phone, round to
 * hundredths, which makes 1 h 11 min of 1 h 12 min. Where its times say the same otherwise, they count. So the visits that
 * he reads add up to the totals of his day, his week and his month.
 */
export function workedHours({ checkIn, checkOut, breakMinutes, hoursWorked }: WorkedVisit): number | null {
  const told = hoursWorked === null ? null : lenientNumber(hoursWorked);
  const [from, to] = [finiteOrNull(checkIn), finiteOrNull(checkOut)];
  if (told === null || !from || !to) return told;
  const pause = (lenientNumber(breakMinutes) ?? 0) / 60;
  return Math.abs((to - from) / HOUR_MS - pause - told) < HUNDREDTH ? hoursByClock(from, to) - pause : told;
}

/** Of a visit that goes on. A minute counts once it is over, as on the running clock of the attendance screen. */
export function runningHours(lastedMs: number): number {
  return Math.max(0, minuteOf(lastedMs)) / 60;
}

/** What the office's total knows beyond the visits counts. Seconds, and what it has only rounded, do not: 2 min at most. */
export function raisedByOffice(hours: number, total: number): number {
  return total - hours < 2 / 60 ? hours : total;
}
