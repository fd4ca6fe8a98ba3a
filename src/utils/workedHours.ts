import { finiteOrNull, lenientNumber } from './plainData';

const HOUR_MS = 3_600_000;
const HUNDREDTH = 0.01;

export interface WorkedVisit {
  checkIn?: unknown;
  checkOut?: unknown;
  breakMinutes?: unknown;
  hoursWorked?: unknown;
}

/**
 * How long a visit lasted, in hours; null where nobody says so. The office, and some roads of the phone, round to
 * hundredths, which makes 1 h 11 min of 1 h 12 min. Where its times say the same otherwise, they are exact.
 */
export function workedHours({ checkIn, checkOut, breakMinutes, hoursWorked }: WorkedVisit): number | null {
  const told = hoursWorked === null ? null : lenientNumber(hoursWorked);
  const [from, to] = [finiteOrNull(checkIn), finiteOrNull(checkOut)];
  if (told === null || !from || !to) return told;
  const exact = (to - from) / HOUR_MS - (lenientNumber(breakMinutes) ?? 0) / 60;
  return Math.abs(exact - told) < HUNDREDTH ? exact : told;
}

/** What the office's total knows beyond the visits counts. What it has only rounded does not: that is less than a minute. */
export function raisedByOffice(hours: number, total: number): number {
  return total - hours < 1 / 60 ? hours : total;
}
