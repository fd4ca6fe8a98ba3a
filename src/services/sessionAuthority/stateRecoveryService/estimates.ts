import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { ActiveWorkSession } from './snapshot';

const HOUR_MS = 3_600_000;
const SHORTEST_SESSION_MS = 60_000;
/** Of the record, not of the visit: nothing is asked any more about one that is older. */
export const MAX_SESSION_AGE_MS = 48 * HOUR_MS;

export interface SplitDayEntry {
  date: string;
  checkIn: number;
  checkOut: number;
  hoursWorked: number;
  notes: string;
}

export interface SplitDetails {
  firstDayEntry: SplitDayEntry;
  secondDayEntry: SplitDayEntry;
}

type Times = Pick<ActiveWorkSession, 'checkInTime' | 'lastKnownTime'>;

export function hoursBetween(from: number, to: number): number {
  return Math.max(0, to - from) / HOUR_MS;
}

/** When a session that fell silent today most likely ended. */
export function estimateToday({ checkInTime, lastKnownTime }: Times, now: number): number {
  return Math.max(checkInTime + SHORTEST_SESSION_MS, Math.min(lastKnownTime, now));
}

/** The same for a session of an earlier day, which lasted one shift at the most. */
export function estimateEarlierDay({ checkInTime, lastKnownTime }: Times, now: number, longestShiftMs: number): number {
  return Math.max(checkInTime + SHORTEST_SESSION_MS, Math.min(lastKnownTime, checkInTime + longestShiftMs, now));
}

export function splitAtMidnight(checkIn: number, checkOut: number): SplitDetails {
  const firstDay = toRomaniaDateKey(checkIn);
  const midnight = getRomaniaDayStart(addDaysToKey(firstDay, 1));
  return {
    firstDayEntry: {
      date: firstDay,
      checkIn,
      checkOut: midnight - 1,
      hoursWorked: hoursBetween(checkIn, midnight - 1),
      notes: 'Sesiune auto-split: zi 1 (înainte de miezul nopții)',
    },
    secondDayEntry: {
      date: toRomaniaDateKey(checkOut),
      checkIn: midnight,
      checkOut,
      hoursWorked: hoursBetween(midnight, checkOut),
      notes: 'Sesiune auto-split: zi 2 (după miezul nopții)',
    },
  };
}
