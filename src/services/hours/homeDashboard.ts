import { keyValue } from '#platform/keyValue';
import type { DashboardStats, PayrollSection, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { finiteOrNull, isRecord, recordsOf } from '@/utils/plainData';
import { getRomaniaWeekDayKeys, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { deriveWeekStats, payrollDaysToServerDailyHours, type WeekStats } from '@/utils/workerWeekStats';
import { withoutShadowed } from './entryStatus';
import { mergeLocalEntries } from './timeEntryDisplay';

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

type Id = string | null | undefined;

export function getHomeDashboardCacheKey(companyId: Id, workerId: Id): string | null {
  return companyId && workerId ? `@home_dashboard_snapshot:${companyId}:${workerId}` : null;
}

const recordOrNull = <Value>(value: unknown) => (isRecord(value) ? (value as Value) : null);

/** Null for whatever is unreadable, damaged or somebody else's. */
export async function readHomeDashboard(companyId: Id, workerId: Id): Promise<HomeDashboardSnapshot | null> {
  const key = getHomeDashboardCacheKey(companyId, workerId);
  if (!key) return null;
  try {
    const stored: unknown = JSON.parse((await keyValue.getItem(key)) ?? 'null');
    if (!isRecord(stored) || !isRecord(stored.myStats)) return null;
    if (stored.companyId !== companyId || stored.workerId !== workerId) return null;
    return {
      companyId: companyId!,
      workerId: workerId!,
      myStats: stored.myStats,
      todayEntry: recordOrNull(stored.todayEntry),
      myTimeEntries: recordsOf(stored.myTimeEntries) as ServerTimeEntry[],
      payroll: recordOrNull(stored.payroll),
      schedule: recordOrNull(stored.schedule),
      savedAt: finiteOrNull(stored.savedAt) ?? 0,
    };
  } catch {
    return null;
  }
}

export async function writeHomeDashboard(snapshot: HomeDashboardSnapshot): Promise<void> {
  const key = getHomeDashboardCacheKey(snapshot.companyId, snapshot.workerId);
  if (key) await keyValue.setItem(key, JSON.stringify(snapshot)).catch(() => undefined);
}

/** Alike for two answers of one day that say the same. */
export function signatureOfDashboard({ savedAt, ...content }: HomeDashboardSnapshot): string {
  return JSON.stringify([toRomaniaDateKey(savedAt), content]);
}

/** An answer of an earlier day knows nothing of today. */
export function todayOfDashboard(dashboard: HomeDashboardSnapshot | null, today: string) {
  const current = dashboard && toRomaniaDateKey(dashboard.savedAt) === today ? dashboard : null;
  return { todayHours: finiteOrNull(current?.myStats.todayHours) ?? 0, todayEntry: current?.todayEntry ?? null };
}

export interface HomeWeekInput {
  today: string;
  dashboard: HomeDashboardSnapshot | null;
  /** The server has not answered since the screen came to the front. */
  isRemembered: boolean;
  localRows: readonly object[];
  localCoverage?: string;
  /** While a visit runs, all hours of the day on which it began, else 0. */
  runningDayHours: number;
  runningDayKey?: string;
}

export function deriveHomeWeek(input: HomeWeekInput): WeekStats {
  const { today, dashboard, isRemembered } = input;
  const stats = dashboard?.myStats;
  const isOfThisWeek = getRomaniaWeekDayKeys(today).includes(toRomaniaDateKey(dashboard?.savedAt));
  // Replaced entries go after the merge, and take the phone's row of the same visit with them.
  return deriveWeekStats(withoutShadowed(mergeLocalEntries(dashboard?.myTimeEntries, input.localRows)), {
    now: new Date(today),
    activeSessionHours: input.runningDayHours,
    activeSessionDay: input.runningDayKey,
    serverWeekHours: isOfThisWeek ? stats?.weekHours : 0,
    serverHoursCompleteness: isRemembered || !stats ? 'partial' : stats.hoursCompleteness,
    localHoursCompleteness: input.localCoverage,
    serverDailyHours: [...payrollDaysToServerDailyHours(dashboard?.payroll?.days), ...recordsOf(stats?.weekDailyHours)],
  });
}
