import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Document, Reader } from '../store';
import { entriesOf } from './entries';
import { fingerprintOf } from './fingerprint';
import { longestShiftOf, type PlannedShift, shiftsOfDay } from './schedule';

const MINUTE = 60_000;
/** Workers come a little early and leave a little late: the phone may sense that too. */
const BEFORE_SHIFT = 60 * MINUTE;
const AFTER_SHIFT = 45 * MINUTE;
/** After it whoever has come without a plan may go. */
const FULL_DAY = 8 * 60 * MINUTE;
const LONGEST_LUNCH = 2 * 60 * MINUTE;
const LONGEST_CONTINUATION = 4 * 60 * MINUTE;
const DAYS_AHEAD = 7;

type Worker = Document<'workers'>;

interface Interval {
  id: string;
  dutyId: string;
  projectId: string;
  startTsUtc: number;
  endTsUtc: number;
  source: 'published_schedule' | 'authorized_extension';
  continuationOperationId?: string;
}

/**
 * When the phone may sense this worker: in his planned shifts, in what was granted beyond them, and while he is at work
 * all the same.
 */
export function privacyPolicyFor(db: Reader, worker: Worker, now: number) {
  const today = toRomaniaDateKey(now);
  const shifts = Array.from({ length: DAYS_AHEAD + 2 }, (_, index) => addDaysToKey(today, index - 1)).flatMap(
    (dayKey) => shiftsOfDay(db, worker._id, dayKey),
  );
  const grants = continuationsOf(db, worker._id).filter(({ endTsUtc }) => endTsUtc > getRomaniaDayStart(today));
  const planned = shifts.map(intervalOf);
  const visits = unplannedVisitsOf(db, worker, [...planned, ...grants], getRomaniaDayStart(addDaysToKey(today, -1)));
  return {
    ...policyOf(worker, [...planned, ...visits, ...grants], {
      // Steady through the day, so that the same grant is not published as a new one at each request.
      issuedAt: getRomaniaDayStart(today),
      validUntil: getRomaniaDayStart(addDaysToKey(today, DAYS_AHEAD + 3)),
    }),
    continuationRules: [
      ...shifts.map((shift) => continuationRuleOf(intervalOf(shift), shift.endsAt)),
      ...visits.map((visit) => {
        const endTsUtc = visit.startTsUtc + longestShiftOf(db, worker);
        return continuationRuleOf({ ...visit, endTsUtc }, Math.min(endTsUtc, visit.startTsUtc + FULL_DAY));
      }),
    ],
  };
}

/** What was allowed on one day, for records of that day that the phone still holds. */
export function capturePolicyFor(db: Reader, worker: Worker, dayKey: string) {
  const dayStart = getRomaniaDayStart(dayKey);
  const dayEnd = getRomaniaDayStart(addDaysToKey(dayKey, 1));
  const dayBefore = addDaysToKey(dayKey, -1);
  const planned = [dayBefore, dayKey].flatMap((key) => shiftsOfDay(db, worker._id, key)).map(intervalOf);
  const known = [...planned, ...continuationsOf(db, worker._id)];
  const intervals = [...known, ...unplannedVisitsOf(db, worker, known, getRomaniaDayStart(dayBefore))]
    .map((interval) => ({
      ...interval,
      startTsUtc: Math.max(interval.startTsUtc, dayStart),
      endTsUtc: Math.min(interval.endTsUtc, dayEnd),
    }))
    .filter(({ startTsUtc, endTsUtc }) => startTsUtc < endTsUtc);
  return {
    ...policyOf(worker, intervals, { issuedAt: dayStart, validUntil: dayEnd }),
    historicalOnly: true,
    dayKey,
  };
}

/** The rule that lets a worker stay on after the shift. */
function continuationRuleOf({ id, dutyId, projectId, endTsUtc }: Interval, mayGoAt: number) {
  return {
    ruleReceiptId: `continuation-rule:${id}`,
    ruleRevision: '1',
    dutyId,
    projectId,
    baseIntervalId: id,
    baseEndTsUtc: endTsUtc,
    earliestConfirmationTsUtc: mayGoAt,
    maxEndTsUtc: endTsUtc + LONGEST_CONTINUATION,
  };
}

function intervalOf({ assignment, dayKey, startsAt, endsAt }: PlannedShift): Interval {
  return {
    id: `${assignment._id}:${dayKey}`,
    dutyId: `duty:${assignment._id}:${dayKey}`,
    projectId: assignment.projectId,
    startTsUtc: startsAt - BEFORE_SHIFT,
    endTsUtc: endsAt + AFTER_SHIFT,
    source: 'published_schedule',
  };
}

/**
 * Whoever is called in on a free day, or goes on working when his shift is cancelled, has to be seen to leave, and to come
 * back from lunch. The hours of each visit last until those of the next begin.
 */
function unplannedVisitsOf(db: Reader, worker: Worker, planned: Interval[], since: number): Interval[] {
  const isPlanned = ({ projectId, checkIn }: Document<'timeEntries'>) =>
    planned.some((one) => one.projectId === projectId && one.startTsUtc <= checkIn && checkIn < one.endTsUtc);
  const visits = entriesOf(db, new Set([worker._id]))
    .filter((entry) => entry.checkIn >= since && !isPlanned(entry))
    .map(({ _id, projectId, checkIn, checkOut, interruptedAt }): Interval => {
      const end = checkOut ?? interruptedAt;
      return {
        id: `visit:${_id}`,
        dutyId: `duty:visit:${_id}`,
        projectId,
        startTsUtc: checkIn,
        endTsUtc: end === undefined ? checkIn + longestShiftOf(db, worker) : end + LONGEST_LUNCH,
        source: 'authorized_extension',
      };
    });
  return visits.map((visit) => {
    const next = [...planned, ...visits].filter(
      ({ projectId, startTsUtc }) => projectId === visit.projectId && startTsUtc > visit.startTsUtc,
    );
    return { ...visit, endTsUtc: Math.min(visit.endTsUtc, ...next.map(({ startTsUtc }) => startTsUtc)) };
  });
}

function continuationsOf(db: Reader, workerId: string): Interval[] {
  return db
    .all('dutyContinuations', (one) => one.workerId === workerId)
    .map(({ operationId, dutyId, projectId, startTsUtc, endTsUtc }) => ({
      id: `continuation:${operationId}`,
      dutyId,
      projectId,
      startTsUtc,
      endTsUtc,
      source: 'authorized_extension',
      continuationOperationId: operationId,
    }));
}

function policyOf(worker: Worker, intervals: Interval[], life: { issuedAt: number; validUntil: number }) {
  const { companyId, _id: workerId } = worker;
  const revision = fingerprintOf([companyId, workerId, intervals, life]);
  return { version: 1, purpose: 'attendance_only', companyId, workerId, revision, ...life, intervals };
}
