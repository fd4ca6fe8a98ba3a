import { approvalBadge } from '@/services/hours/entryStatus';
import { minutesAsHours, sumOf } from '@/services/hours/monthLedger';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import type { ToneName } from '@/theme/ink';
import { monthOfDay } from '@/utils/calendarMonth';
import { isSettledByOffice } from '@/utils/officeDecision';
import { recordsOf } from '@/utils/plainData';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { workedHours } from '@/utils/workedHours';

/** The key of entries whose day cannot be told; as a text it sorts after every date. */
const UNKNOWN_DAY = 'unknown';
const LISTED_DAYS = 30;

/** A recorded entry, or a day of which only payroll knows. */
export type HoursRow = { key: string; dateKey: string } & (
  | { entry: DisplayTimeEntry; payrollDay?: undefined }
  | { entry?: undefined; payrollDay: PayrollDay }
);

interface HoursSources {
  visits: readonly DisplayTimeEntry[];
  payrollDays: readonly PayrollDay[] | undefined;
  todayKey: string;
}

/** Of the month before, as far back as visits are listed. */
export const recentLeave = (daysBefore: readonly PayrollDay[] | undefined, todayKey: string) =>
  recordsOf(daysBefore).filter(({ dayKey, leaveType }) => leaveType && dayKey >= addDaysToKey(todayKey, -LISTED_DAYS));

/** Latest day first; the entries of one day keep their order, the newest first. */
export function buildHoursRows({ visits, payrollDays, todayKey }: HoursSources) {
  const taken = new Set<string>();
  const entryRows = visits.map((entry, place): HoursRow => {
    // The phone's id stays the same when the server's arrives, so an open sheet keeps its entry.
    const id = String(entry.localEntryId ?? entry.mobileSegmentId ?? entry._id ?? place);
    // The office may have divided the visit, or have a twin of it.
    const key = taken.has(id) ? `${id}:${entry._id}` : id;
    taken.add(id);
    return { key, dateKey: toRomaniaDateKey(entry.date) || UNKNOWN_DAY, entry };
  });
  const listedDays = new Set(entryRows.map(({ dateKey }) => dateKey));
  // On the first of a month the office's last answer is still about the one before.
  const byDay = new Map(recordsOf(payrollDays).map((day) => [day.dayKey, day]));
  const payrollRows = [...byDay.values()]
    .filter(({ dayKey }) => typeof dayKey === 'string' && dayKey <= todayKey && !listedDays.has(dayKey))
    .filter(({ workedMinutes, leaveType }) => (minutesAsHours(workedMinutes) ?? 0) > 0 || leaveType)
    .map((payrollDay): HoursRow => ({ key: payrollDay.dayKey, dateKey: payrollDay.dayKey, payrollDay }));
  return [...entryRows, ...payrollRows].sort((one, other) => other.dateKey.localeCompare(one.dateKey));
}

const isToSend = (entry: DisplayTimeEntry) =>
  entry.__local === true && !entry.isRefused && entry.needsReview !== true && !isSettledByOffice(entry);

/** The company's totals of that month cannot have them yet. */
export function hoursToSend(rows: readonly HoursRow[], monthKey: string | null): number {
  const ofMonth = rows.filter(({ dateKey }) => monthOfDay(dateKey) === monthKey);
  return sumOf(ofMonth, ({ entry }) => (entry && isToSend(entry) ? workedHours(entry) : 0));
}

export const APPROVAL_TONES = { approved: 'green', rejected: 'neutral', pending: 'amber' } as const;

/** Its label is a source text for the lookup. */
export function entryBadge(
  entry: DisplayTimeEntry,
  isOpen: boolean,
  isStaleOpen = false,
): { label: string; tone: ToneName } | null {
  if (entry.isRefused) return { label: 'Respins', tone: 'neutral' };
  if (entry.operationalState === 'interrupted') return { label: 'plecare neclarificată', tone: 'ink' };
  if (isOpen) return isStaleOpen ? { label: 'fără ieșire', tone: 'amber' } : { label: 'ÎN TURĂ', tone: 'green' };
  if (entry.__local && entry.needsReview === true) return { label: 'de clarificat', tone: 'amber' };
  if (isToSend(entry)) return { label: 'de trimis', tone: 'amber' };
  const badge = approvalBadge(entry);
  return badge && { label: badge.label, tone: APPROVAL_TONES[badge.tone] };
}
