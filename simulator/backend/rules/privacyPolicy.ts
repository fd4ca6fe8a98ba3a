import { MAX_ENTRIES } from '@/services/attendanceCore/privacyPolicy/normalize';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { AttendanceMode } from '../schema';
import type { Document, Reader } from '../store';
import { entriesOf } from './entries';
import { fingerprintOf } from './fingerprint';
import { consentOf } from './notice';
import { longestShiftOf, type PlannedShift, shiftsOfDay } from './schedule';

const MINUTE = 60_000;
/** Workers come a little early and leave a little late: the phone may sense that too. */
const BEFORE_SHIFT = 60 * MINUTE;
const AFTER_SHIFT = 45 * MINUTE;
/** After it whoever has come without a plan may go. */
const FULL_DAY = 8 * 60 * MINUTE;
const LONGEST_LUNCH = 2 * 60 * MINUTE;
const LONGEST_CONTINUATION = 4 * 60 * MINUTE;
/** For so much longer nobody is asked why he stayed. */
const LATE_RELIEF = 60 * MINUTE;
/** Whoever was not seen for longer may have come and gone in between. */
const LONGEST_UNSEEN = 15 * MINUTE;
const DAYS_AHEAD = 7;
/** With his visits there may be no more than the phone takes: one beyond that voids them all. */
const MOST_PLANNED = MAX_ENTRIES - 100;
const BY_HAND: AttendanceMode[] = ['manual', 'supervisor_approval'];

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
  const days = Array.from({ length: DAYS_AHEAD + 2 }, (_, index) => addDaysToKey(today, index - 1));
  const grants = continuationsOf(db, worker._id).filter(({ endTsUtc }) => endTsUtc > getRomaniaDayStart(today));
  const planned = plannedHoursOf(db, worker, days);
  const visits = unplannedVisitsOf(db, worker, [...planned, ...grants], getRomaniaDayStart(addDaysToKey(today, -1)));
  return {
    ...policyOf(worker, [...planned.map(({ mayGoAt: _, ...hours }) => hours), ...visits, ...grants], {
      // Steady through the day, so that the same grant is not published as a new one at each request.
      issuedAt: getRomaniaDayStart(today),
      validUntil: getRomaniaDayStart(addDaysToKey(today, DAYS_AHEAD + 3)),
    }),
    continuationRules: [
      ...planned.map((hours) => continuationRuleOf(hours, hours.mayGoAt)),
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
  const planned = plannedHoursOf(db, worker, [dayBefore, dayKey]).map(({ mayGoAt: _, ...hours }) => hours);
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

/**
 * Whether a person has to say how long he was at work, as his plan has it: he may have gone home between two shifts. Null where
 * the plan says nothing of it. Asked when he leaves, or each change of the plan would send old days to review.
 */
export function isDoubtedByPlan(db: Reader, workerId: string, cameAt: number, leftAt: number): boolean | null {
  const days = [-1, 0, 1].map((offset) => addDaysToKey(toRomaniaDateKey(cameAt), offset));
  const shifts = days.flatMap((dayKey) => shiftsOfDay(db, workerId, dayKey));
  const planned = shifts.map(hoursOf);
  // Whoever says after his shift that he goes on has begun no other one.
  const hours = [...planned, ...continuationsOf(db, workerId)];
  const isAfterPause = ({ startTsUtc }: Interval) => {
    const pausedAt = Math.max(...hours.filter((one) => one.startTsUtc < startTsUtc).map(({ endTsUtc }) => endTsUtc));
    return cameAt < pausedAt && startTsUtc - pausedAt > LONGEST_UNSEEN && startTsUtc < leftAt;
  };
  if (planned.some(isAfterPause)) return true;
  const isWithin = ({ startsAt, endsAt }: PlannedShift) =>
    startsAt - BEFORE_SHIFT <= cameAt && leftAt <= endsAt + LATE_RELIEF;
  return shifts.some(isWithin) ? false : null;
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

type PlannedHours = Interval & { mayGoAt: number };

/** Those of his shifts, and after them those in which he may be at another site of the day than planned. */
function plannedHoursOf(db: Reader, worker: Worker, days: readonly string[]): PlannedHours[] {
  const planned = days.map((dayKey) => shiftsOfDay(db, worker._id, dayKey));
  const { state } = consentOf(db, worker._id) ?? {};
  // His phone sees nobody who refuses that, and reminds him of his button by the end of the hours at his site.
  const isSeenToCome = !BY_HAND.includes(worker.attendanceMode) && (!state || state === 'accepted');
  const elsewhere = isSeenToCome ? planned.flatMap(hoursElsewhereOf) : [];
  return [...planned.flat().map(hoursOf), ...elsewhere].slice(0, MOST_PLANNED);
}

function hoursOf({ assignment, dayKey, startsAt, endsAt }: PlannedShift): PlannedHours {
  const id = `${assignment._id}:${dayKey}`;
  return {
    id,
    dutyId: `duty:${id}`,
    projectId: assignment.projectId,
    startTsUtc: startsAt - BEFORE_SHIFT,
    endTsUtc: endsAt + AFTER_SHIFT,
    source: 'published_schedule',
    mayGoAt: endsAt,
  };
}

/**
 * Each site of a day is open in the hours of the others, too: he goes to them in the order that suits him. Those before its
 * own are a duty of their own, or whoever leaves it early by hand would have finished both; those after them are not, or
 * whoever has finished there would be at work while he waits for a lift. None has the time before and after, in which whoever
 * lives beside a site would be at work.
 */
function hoursElsewhereOf(shifts: readonly PlannedShift[]): PlannedHours[] {
  const own = shifts.map(hoursOf);
  const sites = new Set(own.map(({ projectId }) => projectId));
  return shifts.flatMap((shift) => {
    const { startsAt: startTsUtc, endsAt: endTsUtc } = shift;
    const isOpen = (site: string) =>
      own.some((one) => one.projectId === site && one.startTsUtc <= startTsUtc && endTsUtc <= one.endTsUtc);
    return [...sites]
      .filter((site) => !isOpen(site))
      .map((projectId): PlannedHours => {
        const id = `${hoursOf(shift).id}:${projectId}`;
        const before = own.findLast((one) => one.projectId === projectId && one.startTsUtc < startTsUtc);
        return { ...hoursOf(shift), id, dutyId: before?.dutyId ?? `duty:${id}`, projectId, startTsUtc, endTsUtc };
      });
  });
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
