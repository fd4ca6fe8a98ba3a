import { toRomaniaDateKey } from './romaniaDay';

/** A time at work. Where it has no end it goes on, or nobody knows it. */
interface Stay {
  checkIn?: number | null;
  checkOut?: number | null;
  operationalState?: string | null;
}

export interface Shift {
  /** The Romania day of its first arrival. */
  dayKey: string;
  from: number;
  until: number;
}

/** Who is away for longer comes back to another shift: between a late one and the next early one lie eight hours. */
const PAUSE_MS = 4 * 3_600_000;
/** So long is a shift of which nobody knows the end. */
const USUAL_MS = 8 * 3_600_000;

/**
 * The latest first. Whoever was away for an hour goes on with his shift, also after midnight. `runsUntil` is the present moment,
 * where he is at work: of a visit without an end nothing else tells whether it was forgotten.
 */
export function shiftsOf(stays: readonly Stay[], runsUntil = 0): Shift[] {
  const shifts: Shift[] = [];
  const arrivals = stays.flatMap(({ checkIn: from, checkOut, operationalState }) => {
    if (!from) return [];
    return [{ from, end: operationalState === 'interrupted' ? null : (checkOut ?? from + USUAL_MS) }];
  });
  for (const { from, end } of arrivals.sort((one, other) => one.from - other.from)) {
    const [latest] = shifts;
    const isSame = latest && from - latest.until < PAUSE_MS;
    const shift = isSame ? latest : { dayKey: toRomaniaDateKey(from), from, until: from };
    if (!isSame) shifts.unshift(shift);
    shift.until = Math.max(shift.until, from, end ?? shift.from + USUAL_MS);
  }
  // An earlier one was given up when the latest began.
  const [latest] = shifts;
  if (latest) latest.until = Math.max(latest.until, runsUntil);
  return shifts;
}

/**
 * The day of the shift to which a moment belongs: all of a night counts for the evening on which it began. The shift stays the
 * present one after its end, until another begins or the day on which he went home is over.
 */
export function shiftDayOf(moment: number, shifts: readonly Shift[]): string {
  const day = toRomaniaDateKey(moment);
  const shift = shifts.find(({ from }) => from <= moment);
  return shift && day <= toRomaniaDateKey(shift.until) ? shift.dayKey : day;
}
