import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Document, Reader } from '../store';
import { fingerprintOf } from './fingerprint';
import { type PlannedShift, shiftsOfDay } from './schedule';

const MINUTE = 60_000;
/** Workers come a little early and leave a little late: the phone may sense that too. */
const BEFORE_SHIFT = 60 * MINUTE;
const AFTER_SHIFT = 45 * MINUTE;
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

/** When the phone may sense this worker: the published shifts and what was granted beyond them. */
export function privacyPolicyFor(db: Reader, worker: Worker, now: number) {
  const today = toRomaniaDateKey(now);
  const shifts = Array.from({ length: DAYS_AHEAD + 2 }, (_, index) => addDaysToKey(today, index - 1)).flatMap(
    (dayKey) => shiftsOfDay(db, worker._id, dayKey),
  );
  const grants = continuationsOf(db, worker._id).filter(({ endTsUtc }) => endTsUtc > getRomaniaDayStart(today));
  return {
    ...policyOf(worker, [...shifts.map(intervalOf), ...grants], {
      // Steady through the day, so that the same grant is not published as a new one at each request.
      issuedAt: getRomaniaDayStart(today),
      validUntil: getRomaniaDayStart(addDaysToKey(today, DAYS_AHEAD + 3)),
    }),
    continuationRules: shifts.map(continuationRuleOf),
  };
}

/** What was allowed on one day, for records of that day that the phone still holds. */
export function capturePolicyFor(db: Reader, worker: Worker, dayKey: string) {
  const dayStart = getRomaniaDayStart(dayKey);
  const dayEnd = getRomaniaDayStart(addDaysToKey(dayKey, 1));
  const shifts = [addDaysToKey(dayKey, -1), dayKey].flatMap((key) => shiftsOfDay(db, worker._id, key));
  const intervals = [...shifts.map(intervalOf), ...continuationsOf(db, worker._id)]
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
export function continuationRuleOf(shift: PlannedShift) {
  const { id, dutyId, projectId, endTsUtc } = intervalOf(shift);
  return {
    ruleReceiptId: `continuation-rule:${id}`,
    ruleRevision: '1',
    dutyId,
    projectId,
    baseIntervalId: id,
    baseEndTsUtc: endTsUtc,
    earliestConfirmationTsUtc: shift.endsAt,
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
