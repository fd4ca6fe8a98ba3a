import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';
import type { Entry, Office } from './office';
import type { Says } from './says';
import { hasToBeShownAtWork, hasToWork, isAtWork, lastOrder, MINUTE, shouldCount, type Truth, workedBy } from './truth';

type Stretch = { from: number; until: number };

const worded = (what: string, stretches: Stretch[]) =>
  stretches.map(({ from, until }) => `${what} ${formatWorkerTime(from)}–${formatWorkerTime(until)}`);

/** What the office has against what it should have, minute by minute. */
export function findDifferences(truth: Truth, office: Office, when: string): string[] {
  const awaited = office.stretchesInReview();
  const isAwaited = (moment: number) => awaited.some(({ from, until }) => moment >= from && moment < until);
  const count = (moment: number) => office.counting(moment).length;
  const ownArrival = office.ownArrivalInReview();
  const isPaid = ({ _id, payrollStatus }: Entry) => _id !== ownArrival?._id && payrollStatus !== 'blocked_review';
  const isLeftToSchedule = (moment: number) =>
    lastOrder(truth, moment)?.counts !== true && office.hasScheduleEnded(moment);
  const isOwed = (moment: number) => shouldCount(truth, moment) === true && !isLeftToSchedule(moment);
  return [
    ...worded(
      'lost',
      office.stretches(
        (moment) => isOwed(moment) && count(moment) === 0 && !isAwaited(moment) && !office.hasDecidedAbout(moment),
      ),
    ),
    ...worded(
      'invented',
      office.stretches((moment) => shouldCount(truth, moment) === false && office.counting(moment).some(isPaid)),
    ),
    ...worded(
      'counted twice',
      // From one site to the next a departure may overlap the arrival by seconds.
      office.stretches((moment) => count(moment) > 1).filter(({ from, until }) => until - from > MINUTE),
    ),
  ].map((difference) => `${when}: ${difference}`);
}

export const doScreensDisagree = ({ isAtWork }: Says) => new Set(Object.values(isAtWork)).size > 1;

/** What the screens say against what is so, and against one another. */
export function findWrongWords(truth: Truth, office: Office, says: Says, isOnline: boolean): string[] {
  const now = office.now();
  const isThere = isAtWork(truth, now);
  const answers = Object.values(says.isAtWork);
  const wrong: string[] = [];
  if (doScreensDisagree(says)) wrong.push(`the screens contradict each other: ${JSON.stringify(says.isAtWork)}`);
  // Only the kiosk has seen him leave: his phone has yet to hear of it, or the office to decide on what it has booked.
  const last = truth.stays.at(-1);
  const isUnheardOf = (last?.leftUnwatched && !isOnline) || office.ownArrivalInReview() !== null;
  const isLeftToKiosk = last?.by === 'kiosk' && isUnheardOf;
  if (isThere === false && !isLeftToKiosk && answers.includes(true))
    wrong.push(`told to be at work when he is not: ${JSON.stringify(says.isAtWork)}`);
  const isExpected = hasToBeShownAtWork(truth, now, isOnline) && !office.hasScheduleEnded();
  if (isExpected && !answers.includes(true)) wrong.push('told to be absent while he works');
  return wrong;
}

/** The office has said nothing of his hours. */
export const isLeftAlone = ({ orders, endings }: Truth, office: Office) =>
  orders.length === 0 && endings.length === 0 && !office.hasDeducted();

/** While he works home counts on. Where the office has left his hours alone, they are those that he has worked. */
export function findWrongCount(truth: Truth, office: Office, says: Says, isOnline: boolean): string[] {
  const { isAtWork, today } = says;
  const { stays } = truth;
  // Offline his phone has yet to hear when he left by the kiosk.
  const isKnownToPhone = isOnline || (stays.length === 1 && stays[0]!.left === null);
  if (!isAtWork.home || !isLeftAlone(truth, office) || !isKnownToPhone) return [];
  const { least, most } = workedBy(truth, office.now());
  const told = (today.home ?? 0) * MINUTE;
  if (told >= least && told <= most) return [];
  return [`told ${today.home} minutes while he works, and it is ${Math.round(least / MINUTE)} at the least`];
}

/** Of which day a notice says that he works, or does not, once it has come. */
function dayToldBy(title: string, at: number): string | undefined {
  const days = [0, 1].map((later) => addDaysToKey(toRomaniaDateKey(at), later));
  const isNamed = (day: string) => title.endsWith(`ucrezi ${formatRomaniaDay(day, { weekday: 'long' }, 'ro-RO')}`);
  return days[['Programul a început', 'Mâine lucrezi'].indexOf(title)] ?? days.find(isNamed);
}

/** Nobody is told to work on a day on which he does not, or to stay at home when he does. */
export function findWrongPlans(truth: Truth, now: number, says: Says, notices: { title: string; at: number }[]) {
  const [today, tomorrow] = [0, 1].map((days) => addDaysToKey(toRomaniaDateKey(now), days)) as [string, string];
  const wrong: string[] = [];
  if (says.worksTomorrow !== hasToWork(truth, tomorrow)) wrong.push(`home says the wrong thing of ${tomorrow}`);
  // Whoever has come all the same may be back from lunch soon.
  const isExpected = hasToWork(truth, today) || truth.stays.length > 0;
  if (says.isAwaited && !isExpected) wrong.push('told to come to work');
  for (const { title, at } of notices) {
    const day = dayToldBy(title, at);
    if (day && hasToWork(truth, day) === title.startsWith('Nu')) wrong.push(`"${title}" of ${day}`);
  }
  return wrong;
}

/** Nobody has to decide between records that agree. */
export function findNeedlessReviews(office: Office): string[] {
  return office.reviews().map(({ operation, errorCode }) => `a needless review: ${operation.eventType}, ${errorCode}`);
}

/** Whoever has typed his PIN is paid from that minute on, and until that minute at the least. */
export function findInexactHours({ stays }: Truth, office: Office): string[] {
  const booked = office.entries().reverse();
  const wrong = stays.filter(({ by, came, left, isLeftByKiosk }) => {
    const isIn = (at: number, from: number, until: number) => at >= from - MINUTE && at <= until + MINUTE;
    const hasCome = booked.some(({ checkIn }) => isIn(checkIn, ...came));
    const hasLeft = booked.some(({ checkOut }) => checkOut && left && isIn(checkOut, left[0], left[1] + 2 * MINUTE));
    return (by === 'kiosk' && !hasCome) || (isLeftByKiosk === true && !hasLeft);
  });
  const shown = booked.map(({ checkIn, checkOut }) => `${formatWorkerTime(checkIn)}–${formatWorkerTime(checkOut)}`);
  return wrong.map(
    ({ came, left }) =>
      `not to the minute: ${formatWorkerTime(came[0])}–${formatWorkerTime(left?.[0])}, booked ${shown}`,
  );
}

/** Whatever waits for a decision stands there once, at the office as on the phone. */
export function findWrongReviews(truth: Truth, office: Office, { reviews, isDayInReview }: Says): string[] {
  const atOffice = [
    ...office.reviews().map(({ operation }) => ({ visit: `${operation.mobileSessionId}`, what: operation.eventType })),
    ...office.unprovenVisits().map((visit) => ({ visit, what: 'unproven' })),
  ];
  const isTwice = (list: Says['reviews']) => new Set(list.map((one) => JSON.stringify(one))).size < list.length;
  const visitsIn = (list: Says['reviews']) => new Set(list.map(({ visit }) => visit)).size;
  const wrong: string[] = [];
  if (isTwice(atOffice)) wrong.push(`the office has the same in review twice: ${JSON.stringify(atOffice)}`);
  if (isTwice(reviews)) wrong.push(`the worker has the same in review twice: ${JSON.stringify(reviews)}`);
  // What a kiosk has recorded is not on his phone. There the calendar tells of it.
  const isOfKiosk = truth.stays.some(({ by, isLeftByKiosk }) => by === 'kiosk' || isLeftByKiosk);
  const isDayAwaited = atOffice.length > 0 || office.hasUnpaidHours();
  const isSeen = isOfKiosk ? isDayInReview === isDayAwaited : visitsIn(reviews) === visitsIn(atOffice);
  if (!isSeen) {
    const read = JSON.stringify({ reviews, isDayInReview });
    wrong.push(`the office has ${visitsIn(atOffice)} visits in review, and the worker reads ${read}`);
  }
  return wrong;
}

/** What he has reported reaches the office with its hours. */
export function findWrongReport({ report }: Truth, office: Office): string[] {
  if (!report?.most) return [];
  const { workMinutes = 0 } = office.task().report ?? {};
  if (workMinutes >= report.least && workMinutes <= report.most) return [];
  return [`reported ${report.least} to ${report.most} minutes, and the office has ${workMinutes}`];
}

const PROGRAMME_MINUTES = 8 * 60;

/** Whatever is beyond eight hours of one shift, on whichever dates it stands. */
export function findWrongOvertime(office: Office): string[] {
  const overtime = Math.max(0, office.minutesBooked(['rejected']) - PROGRAMME_MINUTES);
  const told = office.overtimeMinutes();
  // Payroll rounds each date for itself.
  return Math.abs(told - overtime) <= 1 ? [] : [`${told} minutes of overtime in place of ${overtime}`];
}

/**
 * Today's minutes once nothing is under way any more: every screen has to tell those that the office has. The week promises
 * none that it has refused.
 */
export function findWrongHours(office: Office, { today, now }: Says): string[] {
  const { home, week, ...lists } = today;
  const [booked, listed, promised] = [
    office.minutesBooked(['rejected']),
    office.minutesListed(),
    office.minutesListed(['rejected']),
  ];
  // Home tells of the shift of the moment that the phone's clock shows.
  const isHomeRight = !office.isDuring(now) || (home ?? 0) === booked;
  const isRight = Object.values(lists).every((minutes) => (minutes ?? 0) === listed) && (week ?? 0) === promised;
  if (isHomeRight && isRight) return [];
  const has = `${booked} minutes that the office has, ${listed} of these dates`;
  return [`told other hours than the ${has}: ${JSON.stringify(today)}`];
}
