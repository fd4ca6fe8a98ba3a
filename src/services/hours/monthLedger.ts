/*
 * Builds one month's hours for a worker out of time entries and the server's payroll days. Entries
 * are grouped by the Romania day of their check-in, payroll days are looked up by day key, and
 * each calendar day is then judged on its own. Payroll figures go before hours summed from
 * entries, and leave goes before any work state. The month's totals are added up from the finished
 * days, except overtime, which only payroll records carry. The current time comes in as an
 * argument.
 */
import { isRunningShift, type VisitTimes } from '@/services/sessionAuthority/forgottenVisit';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { dayKeysOfMonth } from '@/utils/calendarMonth';
import { lenientNumber, recordsOf } from '@/utils/plainData';
import { type Time, toRomaniaDateKey } from '@/utils/romaniaDay';
import { workedHours } from '@/utils/workedHours';
import { type JudgedEntry, withoutShadowed } from './entryStatus';

/** From the worst to the best: a day is as good as its worst entry. */
const ENTRY_STATES = ['pending_review', 'worked_unverified', 'approved'] as const;

type EntryState = (typeof ENTRY_STATES)[number];

export type DayState = EntryState | 'leave' | 'open' | 'future' | 'free';

export interface LedgerEntry extends JudgedEntry, VisitTimes {
  _id?: string;
  date?: Time;
  hoursWorked?: unknown;
}

export interface MonthLedgerDay {
  dayKey: string;
  state: DayState;
  hours: number;
  /** The worked hours where the server has no payroll figure: not what was approved. */
  payableHours: number;
  leaveType: string | null;
  leaveStatus: string | null;
  entryIds: string[];
}

export interface MonthLedger {
  monthKey: string;
  /** Every day of the month, from the first. */
  days: MonthLedgerDay[];
  totals: { worked: number; payable: number; overtime: number; daysWorked: number; leaveDays: number };
}

interface MonthLedgerInput {
  entries?: readonly LedgerEntry[] | null;
  payrollDays?: readonly PayrollDay[] | null;
  monthKey: string;
  now: number;
}

const STATE_BY_PAYROLL = new Map<unknown, EntryState>([
  ['approved', 'approved'],
  ['locked_paid', 'approved'],
  ['blocked_review', 'pending_review'],
  ['rejected', 'pending_review'],
  ['eligible', 'worked_unverified'],
]);
const STATE_BY_APPROVAL = new Map<unknown, EntryState>([
  ['approved', 'approved'],
  ['confirmed', 'approved'],
  ['rejected', 'pending_review'],
  ['needs_review', 'pending_review'],
]);

/**
 * The payroll status decides before the approval status, and a status that neither map lists falls
 * through. An entry with payroll 'eligible' and approval 'approved' is therefore
 * 'worked_unverified', not 'approved'.
 */
export function entryState({ payrollStatus, approvalStatus }: LedgerEntry): EntryState {
  return STATE_BY_PAYROLL.get(payrollStatus) ?? STATE_BY_APPROVAL.get(approvalStatus) ?? 'worked_unverified';
}

export function sumOf<Item>(items: readonly Item[], amountOf: (item: Item) => number | null): number {
  return items.reduce((sum, item) => sum + (amountOf(item) ?? 0), 0);
}

/**
 * Null means no figure and stays apart from zero, so callers can choose their own fallback: 90
 * gives 1.5, while an unreadable amount gives null.
 */
export function minutesAsHours(minutes: unknown): number | null {
  const amount = lenientNumber(minutes);
  return amount === null ? null : amount / 60;
}

export function buildMonthLedger({ entries, payrollDays, monthKey, now }: MonthLedgerInput): MonthLedger {
  // A shift belongs wholly to the day of its check-in: one from 22:00 to 06:00 adds nothing to the
  // second day. The entry's date counts only where there is no check-in.
  const dated = withoutShadowed(recordsOf(entries)).map((entry) => ({
    entry,
    day: toRomaniaDateKey(entry.checkIn ?? entry.date),
  }));
  // Overtime is summed from this list directly, so days of other months must be dropped here.
  const payroll = recordsOf(payrollDays).filter(({ dayKey }) => String(dayKey).startsWith(`${monthKey}-`));
  const payrollByDay = new Map(payroll.map((day) => [day.dayKey, day]));

  const days = dayKeysOfMonth(monthKey).map((dayKey) => {
    const ofDay = dated.filter(({ day }) => day === dayKey).map(({ entry }) => entry);
    return buildDay(dayKey, now, ofDay, payrollByDay.get(dayKey));
  });
  return {
    monthKey,
    days,
    totals: {
      worked: sumOf(days, ({ hours }) => hours),
      payable: sumOf(days, ({ payableHours }) => payableHours),
      overtime: sumOf(payroll, ({ overtimeMinutes }) => minutesAsHours(overtimeMinutes)),
      daysWorked: days.filter(({ hours, state }) => hours > 0 && state !== 'leave').length,
      leaveDays: days.filter(({ state }) => state === 'leave').length,
    },
  };
}

function buildDay(dayKey: string, now: number, entries: LedgerEntry[], payroll?: PayrollDay): MonthLedgerDay {
  const entryHours = sumOf(entries, workedHours);
  const payrollHours = minutesAsHours(payroll?.workedMinutes) ?? 0;
  // Payroll hours replace the entries' sum only when above zero: 450 payroll minutes give 7.5
  // whatever the entries say, while 0 minutes leave the entries' hours standing. A negative sum
  // becomes 0.
  const hours = payrollHours > 0 ? payrollHours : Math.max(0, entryHours);
  // Leave that still awaits a decision counts as leave too; only a rejected one is ignored, and
  // its type and status are then left out of the day.
  const leave = (payroll?.leaveType ?? null) !== null && payroll?.leaveStatus !== 'rejected' ? payroll : null;
  return {
    dayKey,
    state: leave ? 'leave' : workState(dayKey, now, entries, hours),
    hours,
    payableHours: minutesAsHours(payroll?.payableMinutes) ?? hours,
    leaveType: leave?.leaveType ?? null,
    leaveStatus: leave?.leaveStatus ?? null,
    entryIds: entries.flatMap(({ _id }) => (_id ? [String(_id)] : [])),
  };
}

function workState(dayKey: string, now: number, entries: LedgerEntry[], hours: number): DayState {
  // A running shift must be looked for first, as the day would otherwise take the state of its
  // entries while work goes on.
  if (entries.some((entry) => isRunningShift(entry, now))) return 'open';
  const states = entries.map(entryState);
  // The search follows the order of ENTRY_STATES, not of the entries: one approved and one pending
  // entry make the day 'pending_review'.
  const worst = ENTRY_STATES.find((state) => states.includes(state));
  if (worst) return worst;
  // Reached without entries, when the hours come from payroll alone.
  if (hours > 0) return 'worked_unverified';
  // Day keys are compared as text, which needs the year first and zero-padded parts. Today itself
  // is 'free', not 'future'.
  return dayKey > toRomaniaDateKey(now) ? 'future' : 'free';
}
