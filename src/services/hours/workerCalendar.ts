import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { isRunningShift, runningHoursBeside } from '@/services/sessionAuthority/forgottenVisit';
import type { PayrollDay, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { groupBy } from '@/utils/groupBy';
import { areHoursRefused, isAwaitingOffice } from '@/utils/officeDecision';
import { recordsOf } from '@/utils/plainData';
import { type Time, toRomaniaDateKey } from '@/utils/romaniaDay';
import { asClockStandsNow, officeTime } from '@/utils/time';
import { workedHours } from '@/utils/workedHours';
import { isRefusedByOffice, withoutShadowed } from './entryStatus';
import type { WordedEntry } from './entryWording';
import {
  buildMonthLedger,
  type DayState,
  type MonthLedger,
  type MonthLedgerDay,
  minutesAsHours,
  sumOf,
} from './monthLedger';
import { type DisplayTimeEntry, isEndUnknown, markWhereLeft, mergeLocalEntries } from './timeEntryDisplay';

/** Three figures that are never added up; null where one cannot be stated yet. */
export interface WorkerCalendarDay extends MonthLedgerDay {
  localHours: number | null;
  serverHours: number | null;
  /** The server's list could be read to its end. */
  serverComplete: boolean;
  approvedHours: number | null;
  /** As home and the list count them: each visit as the phone has it, unless the office has decided on it. */
  countedHours: number | null;
  localEntries: (AttendanceHistoryRow & { isRefused: boolean })[];
  serverEntries: ServerTimeEntry[];
  /** Phone rows that are unconfirmed or wait for a review; the next two count some of them. */
  pendingCount: number;
  failedCount: number;
  reviewCount: number;
  /** Phone rows that the server once confirmed and does not list. */
  serverMissingCount: number;
  payrollReview: boolean;
}

export interface WorkerCalendar extends MonthLedger {
  days: WorkerCalendarDay[];
  /** As phone and office know them together. */
  visits: DisplayTimeEntry[];
  pendingCount: number;
  /** The figure to show: `totals.payable` also holds hours that nobody has approved. */
  approvedTotal: number | null;
  approvedPartial: boolean;
}

export interface WorkerCalendarInput {
  monthKey: string;
  now: number;
  localEntries: readonly AttendanceHistoryRow[];
  /** As far as they are known; those of other months count nowhere. */
  serverEntries: readonly ServerTimeEntry[];
  payrollDays: readonly PayrollDay[];
  localComplete: boolean;
  serverComplete: boolean;
}

const dayOf = ({ date }: { date?: Time }) => toRomaniaDateKey(date);

function distinct<Row>(rows: readonly Row[], idOf: (row: Row) => string): Row[] {
  return [...new Map(rows.map((row) => [idOf(row), row])).values()];
}

/** An open visit has hours only on the phone, and only while it may still run: then `now` is given. */
function hoursOf(entry: WordedEntry, ofDay: WordedEntry[], now?: number): number | null {
  const { checkIn, checkOut, clockOffsetMs } = entry;
  if (isEndUnknown(entry)) return null;
  if (checkOut || !checkIn) return notNegative(workedHours(entry));
  const isRunning = now !== undefined && isRunningShift(entry, now);
  return isRunning ? runningHoursBeside(ofDay, asClockStandsNow(checkIn, clockOffsetMs), now) : null;
}

const notNegative = (hours: number | null) => (hours === null ? null : Math.max(0, hours));

/** Null without a visit: 0 would say that he has not worked, and he may have come by the kiosk. */
function hoursOfAll(visits: (WordedEntry & { isRefused?: boolean })[], now?: number): number | null {
  const standing = visits.filter(({ isRefused }) => !isRefused);
  const hours = standing.map((visit) => hoursOf(visit, standing, now));
  return visits.length === 0 || hours.includes(null) ? null : sumOf(hours, (each) => each);
}

function findUnmatched(local: AttendanceHistoryRow[], server: ServerTimeEntry[]): AttendanceHistoryRow[] {
  const ids = new Set<unknown>(server.map(({ _id }) => _id));
  const operations = new Set(server.map(({ checkInOperationId }) => checkInOperationId).filter(Boolean));
  return local.filter((row) => !ids.has(row.serverEntryId) && !operations.has(row.checkInOperationId));
}

export function buildWorkerCalendar(input: WorkerCalendarInput): WorkerCalendar {
  const { monthKey, now, localComplete, serverComplete } = input;
  const payrollDays = recordsOf(input.payrollDays);
  const local = distinct(input.localEntries, ({ localEntryId }) => localEntryId);
  const server = markWhereLeft(
    distinct(input.serverEntries, ({ _id }) => _id),
    local,
    officeTime.at(now),
  );
  const unmatched = findUnmatched(local, server);
  const refused = new Set(unmatched.filter(isRefusedByOffice));
  const visits = mergeLocalEntries(server, local);
  // Without its check-in an interrupted visit is filed by its date, and not taken for a running shift.
  const entries = visits
    .filter(({ isRefused }) => !isRefused)
    .map((entry) => (entry.operationalState === 'interrupted' ? { ...entry, checkIn: null } : entry));
  const ledger = buildMonthLedger({ monthKey, now, payrollDays, entries });

  const counted = withoutShadowed(server);
  const countedByDay = groupBy(counted, dayOf);
  const shownByDay = groupBy(
    visits
      .filter((visit) => !visit.hoursExcludedFromTotals)
      .map((visit) => ({ ...visit, isRefused: visit.isRefused || areHoursRefused(visit) })),
    dayOf,
  );
  const missing = serverComplete ? unmatched.filter((row) => row.syncState === 'synced' && !refused.has(row)) : [];
  const days = ledger.days.map((day) =>
    buildDay(
      day,
      { ...input, payrollDays },
      {
        localEntries: local
          .filter(({ date }) => date === day.dayKey)
          .map((row) => ({ ...row, isRefused: refused.has(row) })),
        serverEntries: countedByDay.get(day.dayKey) ?? [],
        serverMissingCount: missing.filter(({ date }) => date === day.dayKey).length,
        countedHours: localComplete ? hoursOfAll(shownByDay.get(day.dayKey) ?? [], now) : null,
      },
    ),
  );
  const isUndecided = (day: WorkerCalendarDay) =>
    (day.serverEntries.length > 0 && day.approvedHours === null) || day.pendingCount > 0 || day.payrollReview;
  const hasApproved = days.some(({ approvedHours }) => approvedHours !== null);
  return {
    ...ledger,
    days,
    visits,
    pendingCount: sumOf(days, ({ pendingCount }) => pendingCount),
    approvedTotal: hasApproved ? sumOf(days, ({ approvedHours }) => approvedHours) : null,
    approvedPartial: !serverComplete || !localComplete || days.some(isUndecided),
  };
}

function buildDay(
  ledgerDay: MonthLedgerDay,
  { now, payrollDays, localComplete, serverComplete }: WorkerCalendarInput,
  records: Pick<WorkerCalendarDay, 'localEntries' | 'serverEntries' | 'serverMissingCount' | 'countedHours'>,
): WorkerCalendarDay {
  const payroll = payrollDays.find(({ dayKey }) => dayKey === ledgerDay.dayKey);
  const figures = payroll?.status === 'updating' ? undefined : payroll;
  const approvedHours = minutesAsHours(figures?.payableMinutes ?? undefined);
  const entryHours = serverComplete ? hoursOfAll(records.serverEntries) : null;
  const pending = records.localEntries.filter(isAwaitingOffice);
  const day: WorkerCalendarDay = {
    ...ledgerDay,
    ...records,
    localHours: localComplete ? hoursOfAll(records.localEntries, now) : null,
    serverHours: notNegative(minutesAsHours(figures?.workedMinutes)) ?? entryHours,
    serverComplete,
    approvedHours,
    payableHours: approvedHours ?? 0,
    pendingCount: pending.length,
    failedCount: pending.filter(({ syncState, needsReview }) => syncState === 'failed' && !needsReview).length,
    reviewCount: pending.filter(({ needsReview }) => needsReview).length,
    payrollReview: payroll?.status === 'needs_review',
  };
  return { ...day, state: stateOf(day, now) };
}

function stateOf(day: WorkerCalendarDay, now: number): DayState {
  if (day.reviewCount > 0 || day.failedCount > 0 || day.payrollReview) return 'pending_review';
  if (day.state === 'open' || day.localEntries.some((entry) => isRunningShift(entry, now))) return 'open';
  const lacksFigure = day.state === 'approved' && day.approvedHours === null;
  return lacksFigure || day.pendingCount > 0 ? 'worked_unverified' : day.state;
}
