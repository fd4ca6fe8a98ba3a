/*
 * Turns the payroll section of the worker's session into what the pay screens show, with minutes
 * made into hours and gaps into zeros. The month's summary comes first; the payslip preview is
 * built on it, and the pay card on the preview. A missing section gives an empty summary, but null
 * from the other two, so their callers can tell that there is nothing to show.
 */
import type { PayrollPeriod, PayrollSection } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import { isMonthKey } from '@/utils/calendarMonth';
import { lenientNumber, recordsOf } from '@/utils/plainData';
import { formatMonth } from '@/utils/workerDate';
import { minutesAsHours } from './monthLedger';

export interface PayrollPeriodHours {
  workedHours: number;
  payableHours: number;
  overtimeHours: number;
  daysWorked: number;
  paidDays: number;
}

export interface PayrollSummary {
  hasData: boolean;
  /** In the language of the moment. */
  monthLabel: string | null;
  month: PayrollPeriodHours;
  week: PayrollPeriodHours;
}

export interface PayslipPreview extends PayrollPeriodHours {
  monthKey: string | null;
  nightHours: number;
  leaveBreakdown: { type: string; days: number }[];
  weekSlice: PayrollPeriodHours;
}

/**
 * A period that is missing, or a figure that cannot be read, becomes 0, so later sums and
 * comparisons need no null checks.
 */
function toHours(period: PayrollPeriod | undefined): PayrollPeriodHours {
  return {
    workedHours: minutesAsHours(period?.workedMinutes) ?? 0,
    payableHours: minutesAsHours(period?.payableMinutes) ?? 0,
    overtimeHours: minutesAsHours(period?.overtimeMinutes) ?? 0,
    daysWorked: lenientNumber(period?.daysWorked) ?? 0,
    paidDays: lenientNumber(period?.paidDays) ?? 0,
  };
}

/**
 * One figure above zero is enough: a period with one paid day and no hours has data. Overtime is
 * not asked.
 */
const hasData = ({ workedHours, payableHours, daysWorked, paidDays }: PayrollPeriodHours) =>
  Math.max(workedHours, payableHours, daysWorked, paidDays) > 0;

export function derivePayrollSummary(payroll: PayrollSection | null | undefined): PayrollSummary {
  const [month, week] = [toHours(payroll?.month), toHours(payroll?.week)];
  const monthKey = payroll?.periodMonthKey;
  // Without a valid month key, or when the formatting yields nothing, the label is null and the
  // hours are still shown.
  const monthLabel = isMonthKey(monthKey) ? (attempt(() => formatMonth(monthKey)) ?? null) : null;
  return { hasData: hasData(month) || hasData(week), monthLabel, month, week };
}

export function derivePayslipPreview(payroll: PayrollSection | null | undefined): PayslipPreview | null {
  const summary = derivePayrollSummary(payroll);
  // A week with figures is enough for a preview, even if the month is all zeros.
  if (!payroll || !summary.hasData) return null;
  const leaveDays = new Map<string, number>();
  for (const { leaveType, leaveStatus } of recordsOf(payroll.days)) {
    // One record is one day of leave. Whatever is not rejected counts, so leave still waiting for
    // a decision is included: three days of one type, one of them rejected, give 2.
    if (leaveType && leaveStatus !== 'rejected') leaveDays.set(leaveType, (leaveDays.get(leaveType) ?? 0) + 1);
  }
  // The month's figures lie at the top level and the week's apart in weekSlice, since both have
  // the same field names.
  return {
    ...summary.month,
    monthKey: payroll.periodMonthKey ?? null,
    nightHours: minutesAsHours(payroll.month?.nightMinutes) ?? 0,
    leaveBreakdown: [...leaveDays].map(([type, days]) => ({ type, days })),
    weekSlice: summary.week,
  };
}

/** What the pay card shows, on whichever screen. */
export interface MonthPay extends Omit<PayrollPeriodHours, 'daysWorked'> {
  monthKey: string | null;
  monthLabel: string | null;
  nightHours: number;
}

export function deriveMonthPay(payroll: PayrollSection | null | undefined): MonthPay | null {
  const preview = derivePayslipPreview(payroll);
  if (!preview) return null;
  const { monthKey, payableHours, workedHours, overtimeHours, nightHours, paidDays } = preview;
  // The preview carries no label, so the summary is derived once more from the same payroll.
  const { monthLabel } = derivePayrollSummary(payroll);
  return { monthKey, monthLabel, payableHours, workedHours, overtimeHours, nightHours, paidDays };
}
