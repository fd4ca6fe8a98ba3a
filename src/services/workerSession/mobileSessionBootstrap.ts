import { type Renewal, withTokenOf } from '@/services/foundation/callAs';
import { isSessionError } from '@/services/foundation/callFailure';
import { type BackendArguments, convex } from '@/services/foundation/convex';
import type { AuthUser } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import type { HoursCompleteness, ServerDailyHours } from '@/utils/workerWeekStats';
import type { MobileSessionBootstrapV2 } from './mobileSessionBootstrapCache';

interface ServerRecord {
  _id: string;
  [field: string]: unknown;
}

export interface BootstrapWorker extends ServerRecord {
  companyId: string;
}

export interface BootstrapSession {
  sessionId: string;
  companyId: string;
  workerId: string;
  expiresAt: number;
}

export interface DashboardStats {
  todayHours?: number;
  weekHours?: number;
  weekDailyHours?: ServerDailyHours[];
  /** The server sees an open shift. */
  isCheckedIn?: boolean;
  hoursCompleteness?: HoursCompleteness;
  [field: string]: unknown;
}

export interface ServerTimeEntry extends ServerRecord {
  projectId?: string;
  projectName?: string;
  /** The beginning of its Romania day, or that day's key. */
  date?: number | string;
  checkIn?: number;
  checkOut?: number;
  hoursWorked?: number;
  operationalState?: string;
  checkInOperationId?: string;
  /** How it was recorded. */
  source?: string;
  /** "eligible", "approved", "locked_paid", "rejected", "blocked_review" or "shadowed_by_canonical". */
  payrollStatus?: string;
  approvalStatus?: string;
  approvedAt?: number;
  rejectedAt?: number;
  breakMinutes?: number;
}

/** The server sends some of its numbers as texts. */
type Amount = number | string | null;

export interface PayrollPeriod {
  workedMinutes?: Amount;
  payableMinutes?: Amount;
  overtimeMinutes?: Amount;
  nightMinutes?: Amount;
  daysWorked?: Amount;
  paidDays?: Amount;
}

export interface PayrollDay {
  dayKey: string;
  workedMinutes?: number | null;
  payableMinutes?: number | null;
  overtimeMinutes?: number | null;
  /** "updating" while the firm works the day out anew, "needs_review" while it waits for a decision. */
  status?: string;
  leaveType?: string | null;
  leaveStatus?: string | null;
}

export interface PayrollSection {
  /** "YYYY-MM" */
  periodMonthKey?: string;
  month?: PayrollPeriod & { status?: string; locked?: boolean };
  week?: PayrollPeriod;
  days?: PayrollDay[];
}

export interface BootstrapProject extends ServerRecord {
  companyId: string;
  name: string;
  clientName?: string;
  address?: string;
  status?: string;
  progress?: number;
  budget?: number;
  spent?: number;
  geofenceEnabled?: boolean;
  /** "all", "none" or "specific": whose attendance here is automatic. */
  autoCheckInMode?: string;
  allowedWorkerIds?: string[];
  location?: {
    lat: number;
    lng: number;
    radius?: number;
    geofenceType?: string;
    polygon?: { lat: number; lng: number }[];
    wakeCircle?: { lat: number; lng: number; radius: number };
  };
}

/** The worker's picture of the day, every section whole. */
export interface MobileSessionBootstrap extends MobileSessionBootstrapV2 {
  /** Why the phone could not use an answer. */
  errorCode?: string;
  generatedAt?: number;
  worker?: BootstrapWorker;
  session?: BootstrapSession;
  dashboardStats?: DashboardStats | null;
  todayEntry?: ServerTimeEntry | null;
  recentEntries?: { rows?: ServerTimeEntry[] } | null;
  projects?: {
    rows?: BootstrapProject[];
    source?: string;
    inventoryKind?: string;
    hasMore?: boolean;
    authoritative?: boolean;
    authoritativeForScope?: boolean;
    authoritativeForPrune?: boolean;
  } | null;
  tasks?: { topRows?: ServerRecord[] } | null;
  schedule?: WorkerSchedule | null;
  config?: { autoMockLocationGateEnabled?: boolean; [field: string]: unknown } | null;
  consent?: Record<string, unknown> | null;
  payroll?: PayrollSection | null;
}

/** So many of the latest visits, and the oldest day among them whole: of a part of it too few hours would be told. */
export function newestEntries(entries: ServerTimeEntry[], limit: number): ServerTimeEntry[] {
  const oldestDay = toRomaniaDateKey(entries[limit - 1]?.date);
  const end = entries.findIndex(({ date }, index) => index >= limit && toRomaniaDateKey(date) !== oldestDay);
  return end < 0 ? entries : entries.slice(0, end);
}

export type BootstrapTask = ServerRecord;
export type BootstrapOwner = BootstrapWorker | AuthUser | null;

export const BOOTSTRAP_QUERY = 'mobileSessionBootstrap:getMobileSessionBootstrapV2';

type Question = readonly [name: string, args: BackendArguments | null];
type AskedSection = 'dashboardStats' | 'todayEntry' | 'projects' | 'tasks' | 'recentEntries' | 'schedule';

/** What to ask a backend that does not serve the whole picture at once; without arguments, nothing. */
export function sectionQuestions(
  hasToken: boolean,
  workerId: string | null,
  limit: number,
): Record<AskedSection, Question> {
  const schedule: Question = ['mobileConfig:getWorkerScheduleForMobile', workerId ? { workerId } : null];
  if (!hasToken) {
    return {
      dashboardStats: ['secureTimeEntries:getStatsByWorkerId', { workerId }],
      todayEntry: ['secureTimeEntries:getMyTodayEntry', {}],
      projects: ['secureTimeEntries:getMyProjects', {}],
      tasks: ['tasks:getTasksByWorkerId', { workerId }],
      recentEntries: ['secureTimeEntries:getMyTimeEntries', { limit }],
      schedule,
    };
  }
  return {
    dashboardStats: ['secureTimeEntries:getStatsByWorkerId', workerId ? { workerId } : null],
    todayEntry: ['secureTimeEntries:getMyTodayEntryForSession', {}],
    projects: ['secureTimeEntries:getMyProjectsForSession', {}],
    tasks: ['tasks:getTasksByWorkerIdForSession', {}],
    recentEntries: ['secureTimeEntries:getMyTimeEntriesForSession', { limit }],
    schedule,
  };
}

const ENDED_SESSION: readonly unknown[] = ['invalid_session', 'expired', 'revoked', 'superseded'];

/** Whether the bootstrap's status says that the session lets the phone read nothing more. */
export const isEndedSessionStatus = (status: unknown): boolean => ENDED_SESSION.includes(status);

const eventOf = ({ refreshed, tokenChanged }: Renewal) => {
  if (refreshed) return 'mobile_bootstrap_session_refresh_recovered';
  return tokenChanged ? 'mobile_bootstrap_stale_session_ignored' : 'mobile_bootstrap_session_invalid';
};

/**
 * Null once the session has ended. This function alone tells of that by its answer, and not by a failure. What became of
 * the session then is noted for support.
 */
export async function askForBootstrap(
  session: CapturedSession,
  question: BackendArguments,
  note: (event: string, status: unknown) => void = () => undefined,
): Promise<MobileSessionBootstrap | null> {
  let status: unknown;
  const ask = async (sessionToken: string) => {
    const answer = await convex.query<MobileSessionBootstrap | null>(BOOTSTRAP_QUERY, { sessionToken, ...question });
    status = answer?.status;
    if (isEndedSessionStatus(status)) throw new Error('invalid_session');
    return answer;
  };
  try {
    return await withTokenOf(session, ask, isSessionError, (renewal) => note(eventOf(renewal), status));
  } catch (error) {
    if (isSessionError(error)) return null;
    throw error;
  }
}
