import { addDaysToKey, romaniaWallTimeToInstant, weekdayOfKey } from '@/utils/romaniaDay';
import { DAY_MINUTES, isByNight, type Shift, type Site } from './day';

export const MINUTE = 60_000;

/** What is told begins with that hour: of a night's date, the morning belongs to the night before. */
export const beginningOf = (shift: Shift) => romaniaWallTimeToInstant(shift.dayKey, isByNight(shift) ? 12 : 0);

const dateOf = ({ dayKey }: Shift, minute: number) => addDaysToKey(dayKey, Math.floor(minute / DAY_MINUTES));

/** The one that a plan names. */
export const workDayOf = (shift: Shift) => dateOf(shift, shift.from);

/** Hours after midnight may stand under the next one. */
export const datesOf = (shift: Shift) => [
  ...new Set([0, shift.from, shift.until].map((minute) => dateOf(shift, minute))),
];

export function instantOf({ dayKey }: Pick<Shift, 'dayKey'>, clockTime: string): number {
  const [hours, minutes] = clockTime.split(':').map(Number);
  return romaniaWallTimeToInstant(dayKey, hours, minutes);
}

/** A worker's time on a site; each end lies between two moments. */
export interface Stay {
  site: Site;
  came: [from: number, until: number];
  left: [from: number, until: number] | null;
  by: 'core' | 'hand' | 'kiosk' | 'office';
  /** His phone no longer looked where he is: it had told him to end it himself, or the kiosk alone recorded him. */
  leftUnwatched?: boolean;
  isLeftByKiosk?: boolean;
  /** Until then his phone takes him to be at lunch: he may be shown at work. */
  awaitedUntil?: number;
}

/** The office's own word on a stretch of time. The later one counts. */
export interface Order {
  from: number;
  until: number;
  /**
   * "untilHeLeaves" is an arrival. By a review either the phone's word counts, whatever was ordered before, or what the
   * office has booked.
   */
  counts: boolean | 'untilHeLeaves' | 'asWorked' | 'asBooked';
  /** When the office said it. */
  at: number;
  /** It has sent him to another site. */
  isMove?: boolean;
}

/** What really happened, kept apart from all that is tested. */
export interface Truth {
  stays: Stay[];
  orders: Order[];
  /** When the office has ended or withdrawn a visit that was running. */
  endings: number[];
  /** When he has said that he works on after his hours. */
  staysOnSince?: number;
  /** On which he need not come: leave, and shifts that were cancelled. */
  daysOff: string[];
  /** What he has written of his task, in minutes. Until he sends it, they may become more. */
  report?: { least: number; most: number | null };
}

/** Whether he is to come on a day. */
export const hasToWork = ({ daysOff }: Truth, dayKey: string) =>
  weekdayOfKey(dayKey) % 6 !== 0 && !daysOff.includes(dayKey);

/** The core looks once a minute, and is sure after a few looks. */
const EDGE_MS = 6 * MINUTE;

const isWithin = (moment: number, { from, until }: { from: number; until: number }) => moment >= from && moment < until;

const lastEndOf = ({ left, awaitedUntil = 0 }: Stay) => Math.max(left?.[1] ?? Number.POSITIVE_INFINITY, awaitedUntil);

/** Null where the phone may see it either way. */
function wasAtWork({ stays }: Truth, moment: number): boolean | null {
  const near = stays.find((stay) => moment >= stay.came[0] - EDGE_MS && moment < lastEndOf(stay) + EDGE_MS);
  if (!near) return false;
  const isInside = moment >= near.came[1] + EDGE_MS && moment < (near.left?.[0] ?? Number.POSITIVE_INFINITY) - EDGE_MS;
  return isInside || null;
}

export const lastOrder = ({ orders }: Truth, moment: number) => orders.findLast((order) => isWithin(moment, order));

export function departureAfter({ stays }: Truth, moment: number): [from: number, until: number] | null {
  return stays.find(({ left }) => left && left[0] > moment)?.left ?? null;
}

/** Whether this minute has to stand in the worker's hours; null where either will do. */
export function shouldCount(truth: Truth, moment: number): boolean | null {
  const order = lastOrder(truth, moment);
  if (!order || order.counts === 'asWorked') return wasAtWork(truth, moment);
  if (order.counts === 'asBooked') return null;
  if (order.counts !== 'untilHeLeaves') return order.counts;
  const left = departureAfter(truth, order.from);
  if (left && moment < left[0] - EDGE_MS) return true;
  // Only the office ends what it has booked for somebody who had left by then.
  return left && left[0] > order.at ? wasAtWork(truth, moment) : null;
}

/** How long he has been at work by now, as the phone may see it. */
export function workedBy({ stays }: Truth, now: number): { least: number; most: number } {
  const sumOf = (lengthOf: (stay: Stay) => number) => stays.reduce((sum, stay) => sum + Math.max(0, lengthOf(stay)), 0);
  return {
    least: sumOf(({ came, left }) => (left?.[0] ?? now) - came[1] - 2 * EDGE_MS),
    most: sumOf((stay) => Math.min(now, lastEndOf(stay)) - stay.came[0] + 2 * EDGE_MS),
  };
}

/** Whoever leaves so soon after he was moved may be on his way to the next site. */
const ON_HIS_WAY_MS = 30 * MINUTE;

/** Whether the worker may be told that he is at work. */
export function isAtWork(truth: Truth, moment: number): boolean | null {
  const order = lastOrder(truth, moment);
  const isBookedWithoutEnd =
    order?.counts === 'untilHeLeaves' && !departureAfter(truth, order.from + (order.isMove ? ON_HIS_WAY_MS : 0));
  return isBookedWithoutEnd ? null : wasAtWork(truth, moment);
}

/** Whether his phone has to show him at work. Where the office has ended his visit it may follow either of them. */
export function hasToBeShownAtWork(truth: Truth, moment: number, isOnline: boolean): boolean {
  const stay = truth.stays.at(-1);
  if (!stay || wasAtWork(truth, moment) !== true) return false;
  const isKnownToPhone = isOnline || stay.by === 'core' || stay.by === 'hand';
  return isKnownToPhone && !truth.endings.some((ending) => ending >= stay.came[0]);
}

/** Joins the minutes of which it is true. */
export function stretchesWhere(
  from: number,
  until: number,
  isTrue: (moment: number) => boolean,
): { from: number; until: number }[] {
  const stretches: { from: number; until: number }[] = [];
  for (let moment = from; moment < until; moment += MINUTE) {
    if (!isTrue(moment)) continue;
    const last = stretches.at(-1);
    if (last?.until === moment) last.until += MINUTE;
    else stretches.push({ from: moment, until: moment + MINUTE });
  }
  return stretches;
}
