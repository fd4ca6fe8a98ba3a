import { formatWorkerTime } from '@/utils/workerDate';
import type { Office } from './office';
import type { Says } from './says';
import { hasToBeShownAtWork, isAtWork, shouldCount, type Truth } from './truth';

type Stretch = { from: number; until: number };

const worded = (what: string, stretches: Stretch[]) =>
  stretches.map(({ from, until }) => `${what} ${formatWorkerTime(from)}–${formatWorkerTime(until)}`);

/** What the office has against what it should have, minute by minute. */
export function findDifferences(truth: Truth, office: Office, when: string): string[] {
  const awaited = office.stretchesInReview();
  const isAwaited = (moment: number) => awaited.some(({ from, until }) => moment >= from && moment < until);
  const count = (moment: number) => office.counting(moment).length;
  const ownArrival = office.ownArrivalInReview();
  const countsWithout = (moment: number) => office.counting(moment).some(({ _id }) => _id !== ownArrival?._id);
  return [
    ...worded(
      'lost',
      office.stretches((moment) => shouldCount(truth, moment) === true && count(moment) === 0 && !isAwaited(moment)),
    ),
    ...worded(
      'invented',
      office.stretches((moment) => shouldCount(truth, moment) === false && countsWithout(moment)),
    ),
    ...worded(
      'counted twice',
      office.stretches((moment) => count(moment) > 1),
    ),
  ].map((difference) => `${when}: ${difference}`);
}

/** What the screens say against what is so, and against one another. */
export function findWrongWords(truth: Truth, says: Says, now: number, isOnline: boolean): string[] {
  const isThere = isAtWork(truth, now);
  const answers = Object.values(says.isAtWork);
  const wrong: string[] = [];
  if (new Set(answers).size > 1) wrong.push(`the screens contradict each other: ${JSON.stringify(says.isAtWork)}`);
  if (isThere === false && answers.includes(true))
    wrong.push(`told to be at work when he is not: ${JSON.stringify(says.isAtWork)}`);
  if (hasToBeShownAtWork(truth, now, isOnline) && !answers.includes(true))
    wrong.push('told to be absent while he works');
  return wrong;
}

/** Each visit that waits for a decision stands there once, at the office as on the phone. */
export function findWrongReviews(office: Office, { reviews }: Says): string[] {
  const waiting = office.reviews().map(({ operation }) => `${operation.mobileSessionId} ${operation.eventType}`);
  const visits = new Set(office.reviews().map(({ operation }) => operation.mobileSessionId));
  const wrong: string[] = [];
  if (new Set(waiting).size < waiting.length) wrong.push(`the office has the same in review twice: ${waiting}`);
  if (new Set(reviews).size < reviews.length) wrong.push(`the worker has the same in review twice: ${reviews}`);
  if (reviews.length !== visits.size)
    wrong.push(`the office has ${visits.size} visits in review, the worker reads of ${reviews.length}`);
  return wrong;
}

/** Each figure is rounded for itself. */
const ROUNDING_MINUTES = 2;

/** Today's minutes once nothing is under way any more: every screen has to tell those that the office has. */
export function findWrongHours(office: Office, { today }: Says): string[] {
  const booked = office.minutesBooked();
  const isRight = (minutes: number | null) => Math.abs((minutes ?? 0) - booked) <= ROUNDING_MINUTES;
  if (Object.values(today).every(isRight)) return [];
  return [`told other hours than the ${booked} minutes that the office has: ${JSON.stringify(today)}`];
}
