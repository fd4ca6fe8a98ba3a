import { keyValue } from '#platform/keyValue';
import {
  type DashboardStats,
  type MobileSessionBootstrap,
  newestEntries,
  type PayrollSection,
  type ServerTimeEntry,
} from '@/services/workerSession/mobileSessionBootstrap';
import type { SessionOwner } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { areHoursRefused } from '@/utils/officeDecision';
import { finiteOrNull, isRecord, recordsOf } from '@/utils/plainData';
import { getRomaniaWeekDayKeys, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { deriveWeekStats, payrollDaysToServerDailyHours, type WeekStats } from '@/utils/workerWeekStats';
import { type DisplayTimeEntry, timeOfEntry } from './timeEntryDisplay';

/** So many visits home needs of the latest. */
export const HOME_ENTRY_LIMIT = 14;

/** The server's last answer for one worker, kept so that the home screen has something to show without a network. */
export interface HomeDashboardSnapshot {
  companyId: string;
  workerId: string;
  myStats: DashboardStats;
  todayEntry: ServerTimeEntry | null;
  myTimeEntries: ServerTimeEntry[];
  payroll: PayrollSection | null;
  schedule: WorkerSchedule | null;
  /** When the server gave the answer: its "today" is that day. */
  savedAt: number;
}

/** What the office says of a worker's hours. */
export type OfficeAccount = Omit<HomeDashboardSnapshot, 'companyId' | 'workerId'>;

type Id = string | null | undefined;

export function getHomeDashboardCacheKey(companyId: Id, workerId: Id): string | null {
  return companyId && workerId ? `@home_dashboard_snapshot:${companyId}:${workerId}` : null;
}

const recordOrNull = <Value>(value: unknown) => (isRecord(value) ? (value as Value) : null);

/** Null for whatever is unreadable, damaged or somebody else's. */
function decode(text: string | null, companyId: string, workerId: string): HomeDashboardSnapshot | null {
  const stored: unknown = attempt(() => JSON.parse(text ?? 'null'));
  if (!isRecord(stored) || !isRecord(stored.myStats)) return null;
  if (stored.companyId !== companyId || stored.workerId !== workerId) return null;
  return {
    companyId,
    workerId,
    myStats: stored.myStats,
    todayEntry: recordOrNull(stored.todayEntry),
    myTimeEntries: recordsOf(stored.myTimeEntries) as ServerTimeEntry[],
    payroll: recordOrNull(stored.payroll),
    schedule: recordOrNull(stored.schedule),
    savedAt: finiteOrNull(stored.savedAt) ?? 0,
  };
}

export async function readHomeDashboard(companyId: Id, workerId: Id): Promise<HomeDashboardSnapshot | null> {
  const key = getHomeDashboardCacheKey(companyId, workerId);
  return key === null ? null : decode(await keyValue.getItem(key).catch(() => null), companyId!, workerId!);
}

/** For the time without a network. */
export async function keepHomeDashboard(answer: MobileSessionBootstrap, { companyId, workerId }: SessionOwner) {
  const { dashboardStats, todayEntry, recentEntries, payroll, schedule } = answer;
  const key = getHomeDashboardCacheKey(companyId, workerId);
  if (!key || !dashboardStats) return;
  const snapshot: HomeDashboardSnapshot = {
    companyId: companyId!,
    workerId: workerId!,
    myStats: dashboardStats,
    todayEntry: todayEntry ?? null,
    myTimeEntries: newestEntries(recentEntries?.rows ?? [], HOME_ENTRY_LIMIT),
    payroll: payroll ?? null,
    schedule: schedule ?? null,
    savedAt: answer.generatedAt ?? officeTime.now(),
  };
  const text = JSON.stringify(snapshot);
  const signature = signatureOfDashboard(JSON.parse(text));
  await keyValue.update(key, (stored) => {
    const known = decode(stored, companyId!, workerId!);
    return known && signatureOfDashboard(known) === signature ? stored : text;
  });
}

/** Alike for two answers of one day that say the same. */
export function signatureOfDashboard({ savedAt, ...content }: HomeDashboardSnapshot): string {
  return JSON.stringify([toRomaniaDateKey(savedAt), content]);
}

/**
 * Where the phone has copied the official entries since then, the answer's own entries and totals are outdated. A later
 * answer lists only the newest visits: those before them are the copy's.
 */
export function withCopiedEntries(
  answer: OfficeAccount | null,
  { rows, verifiedAt }: { rows: readonly object[]; verifiedAt: number },
): OfficeAccount | null {
  const copied = rows as ServerTimeEntry[];
  if (answer && verifiedAt <= answer.savedAt) {
    const told = new Set(answer.myTimeEntries.map(({ _id }) => _id));
    // Before none there are none.
    const toldSince = told.size > 0 ? Math.min(...answer.myTimeEntries.map(timeOfEntry)) : 0;
    const earlier = copied.filter((entry) => !told.has(entry._id) && timeOfEntry(entry) < toldSince);
    // The same account while the copy adds nothing, so that no card is drawn again for it.
    return earlier.length === 0 ? answer : { ...answer, myTimeEntries: [...answer.myTimeEntries, ...earlier] };
  }
  if (verifiedAt === 0) return null;
  const { myTimeEntries = [], todayEntry = null, payroll = null, schedule = null, savedAt = verifiedAt } = answer ?? {};
  const listed = new Set([...myTimeEntries, ...copied].map(({ date }) => toRomaniaDateKey(date)));
  const month = payroll && { ...payroll, days: recordsOf(payroll.days).filter(({ dayKey }) => !listed.has(dayKey)) };
  return { myStats: {}, myTimeEntries: copied, payroll: month, todayEntry, schedule, savedAt };
}

/** An answer of an earlier day knows nothing of today. */
export function todayOfDashboard(dashboard: OfficeAccount | null, today: string) {
  const current = dashboard && toRomaniaDateKey(dashboard.savedAt) === today ? dashboard : null;
  return { todayHours: finiteOrNull(current?.myStats.todayHours) ?? 0, todayEntry: current?.todayEntry ?? null };
}

export interface HomeWeekInput {
  today: string;
  dashboard: OfficeAccount | null;
  /** The server has not answered since the screen came to the front. */
  isRemembered: boolean;
  /** As phone and office know them together. */
  visits: readonly DisplayTimeEntry[];
  localCoverage?: string;
  /** While a visit runs, all hours of the day on which it began, else 0. */
  runningDayHours: number;
  runningDayKey?: string;
}

export function deriveHomeWeek(input: HomeWeekInput): WeekStats {
  const { today, dashboard, isRemembered } = input;
  const stats = dashboard?.myStats;
  const isOfThisWeek = getRomaniaWeekDayKeys(today).includes(toRomaniaDateKey(dashboard?.savedAt));
  // What the office has refused was worked, but no week counts it.
  const refusedOn = new Set(input.visits.filter(areHoursRefused).map(({ date }) => toRomaniaDateKey(date)));
  const daily = [...payrollDaysToServerDailyHours(dashboard?.payroll?.days), ...recordsOf(stats?.weekDailyHours)];
  return deriveWeekStats(
    input.visits.filter((visit) => !areHoursRefused(visit)),
    {
      now: new Date(today),
      activeSessionHours: input.runningDayHours,
      activeSessionDay: input.runningDayKey,
      serverWeekHours: isOfThisWeek ? stats?.weekHours : 0,
      serverHoursCompleteness: isRemembered || !stats ? 'partial' : stats.hoursCompleteness,
      localHoursCompleteness: input.localCoverage,
      serverDailyHours: daily.filter(({ date }) => !refusedOn.has(toRomaniaDateKey(date))),
    },
  );
}
