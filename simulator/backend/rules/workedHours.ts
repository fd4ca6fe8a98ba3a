import { isEndForgotten } from '@/database/offlineV2/sameVisit';
import { dayKeysOfMonth, monthOfDay, noonOfDay } from '@/utils/calendarMonth';
import { groupBy } from '@/utils/groupBy';
import { finiteOrNull } from '@/utils/plainData';
import {
  addDaysToKey,
  getRomaniaWeekDayKeys,
  romaniaWallTimeToInstant,
  toRomaniaDateKey,
  weekdayOfKey,
} from '@/utils/romaniaDay';
import { shiftDayOf, shiftsOf } from '@/utils/shifts';
import { workedHours } from '@/utils/workedHours';
import type { Document, Reader, Writer } from '../store';
import { entriesOf } from './entries';
import { leaveOn } from './leave';
import { isAwaitingDecision } from './receipts';
import { longestShiftOf } from './schedule';

declare module '../schema' {
  interface Tables {
    /** Days that payroll is working out anew. */
    updatingPayrollDays: { workerId: string; dayKey: string };
  }
}

type Entry = Document<'timeEntries'>;
type Receipt = Document<'attendanceReceipts'>;

const FULL_DAY_MINUTES = 8 * 60;
const PAYABLE: Entry['payrollStatus'][] = ['approved', 'locked_paid'];
const UNDECIDED: Entry['payrollStatus'][] = ['none', 'eligible', 'blocked_review'];

const isStanding = ({ payrollStatus }: Entry) => payrollStatus !== 'rejected';

/**
 * Hours of finished visits; the phone itself adds the one that is running. Payroll counts them, to the minute: the same day
 * must not read a minute apart on two screens.
 */
export function dashboardStats(db: Reader, workerId: string, now: number) {
  const entries = countedEntriesOf(db, workerId);
  const week = getRomaniaWeekDayKeys(now);
  const daysOfWeek = payrollDaysOf(db, workerId, week);
  const hoursOn = (date: string) => (daysOfWeek.find(({ dayKey }) => dayKey === date)?.standingMinutes ?? 0) / 60;
  const isPartial = entries.some((entry) => entry.operationalState === 'interrupted' && week.includes(dayOf(entry)));
  const today = toRomaniaDateKey(now);
  const month = totalsOf(payrollDaysOf(db, workerId, dayKeysOfMonth(monthOfDay(today))));
  return {
    monthHours: month.workedMinutes / 60,
    daysWorkedThisMonth: month.daysWorked,
    streak: streakUntil(today, new Set(entries.map(dayOf))),
    todayHours: hoursOn(today),
    weekHours: totalsOf(daysOfWeek).workedMinutes / 60,
    weekDailyHours: week.map((date) => ({ date, hours: hoursOn(date) })),
    isCheckedIn: entries.some((entry) => entry.operationalState === 'active'),
    hoursCompleteness: isPartial ? 'partial' : 'complete',
  };
}

/** Days worked in a row. A weekend breaks no streak, nor does a today that has not been worked yet. */
function streakUntil(today: string, workedDays: ReadonlySet<string>): number {
  let streak = 0;
  for (let day = today; ; day = addDaysToKey(day, -1)) {
    if (workedDays.has(day)) streak += 1;
    else if (day !== today && weekdayOfKey(day) % 6 !== 0) return streak;
  }
}

type PayrollDay = ReturnType<typeof payrollDay> & { overtimeMinutes: number };

export function payrollOf(db: Reader, workerId: string, now: number) {
  const periodMonthKey = monthOfDay(toRomaniaDateKey(now));
  const days = payrollDaysOf(db, workerId, dayKeysOfMonth(periodMonthKey));
  return {
    periodMonthKey,
    month: { ...totalsOf(days), status: 'open', locked: false },
    week: totalsOf(payrollDaysOf(db, workerId, getRomaniaWeekDayKeys(now))),
    days: toldDays(days),
  };
}

/** Without what only the totals need. */
export const toldDays = (days: readonly PayrollDay[]) => days.map(({ standingMinutes: _, ...day }) => day);

/** Those of the days of which payroll has something to say; of a visit that is still running it knows nothing. */
export function payrollDaysOf(db: Reader, workerId: string, dayKeys: readonly string[]): PayrollDay[] {
  const isOwn = (record: { workerId: string }) => record.workerId === workerId;
  const entries = countedEntriesOf(db, workerId);
  const finished = entries.filter(({ checkOut }) => checkOut !== undefined);
  const finishedByDay = groupBy(finished, dayOf);
  const shifts = shiftsOf(asKnown(db, entries));
  const finishedByShift = groupBy(finished.filter(isStanding), ({ checkIn }) => shiftDayOf(checkIn, shifts));
  const updating = db.all('updatingPayrollDays', isOwn).map(({ dayKey }) => dayKey);
  const inReview = [
    ...entries.filter(({ payrollStatus }) => payrollStatus === 'blocked_review').map(dayOf),
    ...db
      .all('attendanceReceipts', (receipt) => isOwn(receipt) && isAwaitingDecision(receipt))
      .map((receipt) => dayOfOperation(db, receipt)),
  ];

  return dayKeys.flatMap((dayKey) => {
    const ofDay = finishedByDay.get(dayKey) ?? [];
    const leave = leaveOn(db, workerId, dayKey);
    const status = updating.includes(dayKey) ? 'updating' : inReview.includes(dayKey) ? 'needs_review' : 'ready';
    if (ofDay.length === 0 && !leave && status === 'ready') return [];
    // Whoever was away for an hour after midnight has worked no second shift.
    const overtimeMinutes = Math.max(0, minutesOf(finishedByShift.get(dayKey) ?? []) - FULL_DAY_MINUTES);
    return [{ ...payrollDay(dayKey, status, ofDay, leave), overtimeMinutes }];
  });
}

function dayOfOperation(db: Reader, { workerId, operation, serverEntryId, acceptedAt }: Receipt): string {
  const entry = db.get('timeEntries', serverEntryId ?? operation.serverEntryId);
  return entry?.workerId === workerId
    ? dayOf(entry)
    : toRomaniaDateKey(finiteOrNull(operation.payload.check_in) ?? acceptedAt);
}

function payrollDay(dayKey: string, status: string, entries: Entry[], leave: Document<'absences'> | null) {
  const standing = entries.filter(isStanding);
  const payable = entries.filter(({ payrollStatus }) => PAYABLE.includes(payrollStatus));
  const awaitsOffice = entries.length > 0 && entries.every(({ payrollStatus }) => UNDECIDED.includes(payrollStatus));
  return {
    dayKey,
    status,
    workedMinutes: minutesOf(entries),
    standingMinutes: minutesOf(standing),
    // No figure until the office has decided on some of the day: 0 would say that it approved nothing.
    ...(awaitsOffice ? {} : { payableMinutes: minutesOf(payable) }),
    nightMinutes: Math.round(standing.reduce((sum, entry) => sum + nightMsOf(entry), 0) / 60_000),
    leaveType: leave?.type ?? null,
    leaveStatus: leave?.status ?? null,
  };
}

/** Between 22:00 and 06:00 in Romania. */
function nightMsOf({ checkIn, checkOut = checkIn }: Entry): number {
  let total = 0;
  const lastDay = toRomaniaDateKey(checkOut);
  for (let day = addDaysToKey(toRomaniaDateKey(checkIn), -1); day <= lastDay; day = addDaysToKey(day, 1)) {
    const [dusk, dawn] = [romaniaWallTimeToInstant(day, 22), romaniaWallTimeToInstant(addDaysToKey(day, 1), 6)];
    total += Math.max(0, Math.min(checkOut, dawn) - Math.max(checkIn, dusk));
  }
  return total;
}

function totalsOf(days: PayrollDay[]) {
  const sum = (field: `${'standing' | 'payable' | 'overtime' | 'night'}Minutes`) =>
    days.reduce((total, day) => total + (day[field] ?? 0), 0);
  return {
    // Nobody has yet to decide on what was refused.
    workedMinutes: sum('standingMinutes'),
    payableMinutes: sum('payableMinutes'),
    overtimeMinutes: sum('overtimeMinutes'),
    nightMinutes: sum('nightMinutes'),
    daysWorked: days.filter((day) => day.workedMinutes > 0).length,
    paidDays: days.filter((day) => (day.payableMinutes ?? 0) > 0).length,
  };
}

/** The hours of a replaced entry stand in the one that took its place. */
export function countedEntriesOf(db: Reader, workerId: string): Entry[] {
  return entriesOf(db, new Set([workerId])).filter(({ payrollStatus }) => payrollStatus !== 'shadowed_by_canonical');
}

/** As they stand at this moment. */
export function presentShiftsOf(db: Reader, worker: { companyId: string; workerId: string }, now: number) {
  const entries = countedEntriesOf(db, worker.workerId);
  const isAtWork = ({ operationalState, checkIn }: Entry) =>
    operationalState === 'active' && now - checkIn <= longestShiftOf(db, worker);
  return shiftsOf(asKnown(db, entries), entries.some(isAtWork) ? now : 0);
}

/** Given up, or ended long after he had gone: until a person decides, nobody knows when he left. */
export const isEndUnknown = (db: Reader, entry: Entry) =>
  entry.operationalState === 'interrupted' ||
  (entry.payrollStatus === 'blocked_review' && isEndForgotten(entry, longestShiftOf(db, entry)));

const asKnown = (db: Reader, entries: Entry[]) =>
  entries.map((one) => (isEndUnknown(db, one) ? { ...one, operationalState: 'interrupted' } : one));

function minutesOf(entries: Entry[]): number {
  return Math.round(entries.reduce((sum, entry) => sum + (workedHours(entry) ?? 0), 0) * 60);
}

export function dayOf(entry: Entry): string {
  return toRomaniaDateKey(entry.date);
}

/** A day of paid leave that the office enters by itself. */
export function enterLeaveDay(db: Writer, worker: { companyId: string; workerId: string }, dayKey: string) {
  const day = { startDate: noonOfDay(dayKey), endDate: noonOfDay(dayKey), days: 1 };
  return db.insert('absences', {
    ...worker,
    ...day,
    type: 'CO',
    status: 'approved',
    revision: 1,
    requestSource: 'office',
  });
}
