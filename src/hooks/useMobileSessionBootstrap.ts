import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { setServerAutoMockLocationGate } from '@/config/featureFlags';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import {
  type ManualAttendanceOwner,
  manualAttendanceScopeCache,
} from '@/services/attendanceMode/manualAttendanceScopeCache';
import {
  BOOTSTRAP_QUERY,
  type BootstrapOwner,
  type BootstrapProject,
  type BootstrapSession,
  type BootstrapTask,
  type DashboardStats,
  type MobileSessionBootstrap,
  type ServerTimeEntry,
  sectionQuestions,
} from '@/services/workerSession/mobileSessionBootstrap';
import {
  bootstrapCacheKey,
  bootstrapCacheRevision,
  clearBootstrapCache,
  getBootstrapKnownRevisions,
  getCachedBootstrapResponse,
  MOBILE_BOOTSTRAP_PROJECT_LIMIT,
  MOBILE_BOOTSTRAP_RECENT_LIMIT,
  rememberBootstrapSections,
  resolveBootstrapSections,
  subscribeBootstrapCache,
} from '@/services/workerSession/mobileSessionBootstrapCache';
import { type AuthState, consentOwner, useAuthStore } from '@/store/authStore';
import { isRealWorker } from '@/store/signedIn';
import { officeTime } from '@/utils/time';
import { useLiveQuery } from './useLiveQuery';

interface MobileSessionBootstrapOptions {
  enabled?: boolean;
  recentEntryLimit?: number;
  projectLimit?: number;
}

export interface MobileSessionBootstrapResult {
  /** "ok", "loading", "legacy_clerk" for a worker without a session token, or why the server tells nothing. */
  status: string;
  bootstrap: MobileSessionBootstrap | undefined;
  /** Why the latest run of the query failed; `bootstrap` may then still hold what the phone remembers. */
  error: unknown;
  isBootstrapV2: boolean;
  /** The sections are asked for one by one. */
  isFallback: boolean;
  isLoading: boolean;
  worker: BootstrapOwner;
  /** Where this worker may record attendance by hand; known offline too. */
  workerProjectScope: ManualAttendanceScope | null;
  session: BootstrapSession | null;
  dashboardStats: DashboardStats | null | undefined;
  myStats: DashboardStats | null | undefined;
  todayEntry: ServerTimeEntry | null | undefined;
  projects: BootstrapProject[];
  myProjects: BootstrapProject[];
  tasks: BootstrapTask[];
  myTasks: BootstrapTask[];
  recentEntries: ServerTimeEntry[];
  myTimeEntries: ServerTimeEntry[];
  schedule: MobileSessionBootstrap['schedule'] | null;
  config: MobileSessionBootstrap['config'] | null;
  consent: MobileSessionBootstrap['consent'] | null;
  payroll: MobileSessionBootstrap['payroll'] | null;
}

const SECTION_MISSING: MobileSessionBootstrap = { status: 'error', errorCode: 'bootstrap_section_missing' };
const NONE: never[] = [];

const sessionOf = ({ user, sessionToken, workerId, sessionGeneration, isAuthenticated, needsReLogin }: AuthState) => ({
  user,
  sessionToken,
  workerId,
  sessionGeneration,
  isAuthenticated,
  needsReLogin,
});

type Session = ReturnType<typeof sessionOf>;

/** The signed-in worker's picture of the day. All screens share one watched query and one memory of its answers. */
export function useMobileSessionBootstrap({
  enabled = true,
  recentEntryLimit = 30,
  projectLimit = 50,
}: MobileSessionBootstrapOptions = {}): MobileSessionBootstrapResult {
  const session = useAuthStore(useShallow(sessionOf));
  const { user, sessionToken } = session;
  const { bootstrap, error } = useResolvedAnswer(session, enabled, {
    recentEntryLimit: Math.max(MOBILE_BOOTSTRAP_RECENT_LIMIT, recentEntryLimit),
    projectLimit: Math.max(MOBILE_BOOTSTRAP_PROJECT_LIMIT, projectLimit),
  });
  const workerProjectScope = useProjectScope(session, enabled, bootstrap);

  const whole = bootstrap?.status === 'ok' ? bootstrap : null;
  useEffect(() => {
    if (!whole) return;
    const gate = whole.config?.autoMockLocationGateEnabled;
    setServerAutoMockLocationGate(typeof gate === 'boolean' ? gate : null);
  }, [whole]);

  const { workerId } = consentOwner(session);
  const realWorkerId = isRealWorker(workerId) ? workerId : null;
  const isFallback = enabled && (sessionToken ? bootstrap?.status === 'disabled' : realWorkerId !== null);
  const sections = useSections(isFallback, sessionToken, realWorkerId, recentEntryLimit);

  const shownProjects = useFirst(whole?.projects?.rows, projectLimit);
  const shownEntries = useFirst(whole?.recentEntries?.rows, recentEntryLimit);
  const dashboardStats = whole ? whole.dashboardStats : sections.dashboardStats;
  const projects = whole ? shownProjects : (sections.projects ?? NONE);
  const tasks = (whole ? whole.tasks?.topRows : sections.tasks) ?? NONE;
  const recentEntries = whole ? shownEntries : (sections.recentEntries ?? NONE);
  return {
    status: bootstrap?.status ?? (sessionToken ? 'loading' : 'legacy_clerk'),
    bootstrap,
    error,
    isBootstrapV2: whole !== null,
    isFallback,
    isLoading: enabled && ((sessionToken !== null && !bootstrap) || sections.isLoading),
    worker: whole ? (whole.worker ?? null) : user,
    workerProjectScope,
    session: whole?.session ?? null,
    dashboardStats,
    myStats: dashboardStats,
    todayEntry: whole ? whole.todayEntry : sections.todayEntry,
    projects,
    myProjects: projects,
    tasks,
    myTasks: tasks,
    recentEntries,
    myTimeEntries: recentEntries,
    schedule: whole?.schedule ?? null,
    config: whole?.config ?? null,
    consent: whole?.consent ?? null,
    payroll: whole?.payroll ?? null,
  };
}

/**
 * The server's answer with every section whole. What the phone remembers of it goes into the next question, so a
 * change asks once more; the remembered answer stands in until that is answered.
 */
function useResolvedAnswer(
  session: Session,
  enabled: boolean,
  limits: { recentEntryLimit: number; projectLimit: number },
): Pick<MobileSessionBootstrapResult, 'bootstrap' | 'error'> {
  const { sessionToken } = session;
  const key = sessionToken && bootstrapCacheKey(sessionToken, session, limits.projectLimit, limits.recentEntryLimit);
  useSyncExternalStore(subscribeBootstrapCache, bootstrapCacheRevision, bootstrapCacheRevision);
  const { answer, error } = useLiveQuery<MobileSessionBootstrap>(
    BOOTSTRAP_QUERY,
    enabled && key ? { sessionToken, ...limits, knownRevisions: getBootstrapKnownRevisions(key) } : null,
  );

  const resolved = useMemo(() => {
    if (!key || !answer) return undefined;
    try {
      return resolveBootstrapSections(key, answer);
    } catch {
      return SECTION_MISSING;
    }
  }, [key, answer]);
  useEffect(() => {
    if (!key || !resolved) return;
    if (resolved.status === 'ok') rememberBootstrapSections(key, resolved);
    else clearBootstrapCache(key);
  }, [key, resolved]);

  if (resolved || !key || !enabled) return { bootstrap: resolved, error };
  return { bootstrap: getCachedBootstrapResponse(key) as MobileSessionBootstrap | undefined, error };
}

function useProjectScope(session: Session, enabled: boolean, bootstrap: MobileSessionBootstrap | undefined) {
  const { sessionToken, sessionGeneration, isAuthenticated, needsReLogin } = session;
  const { companyId, workerId } = consentOwner(session);
  const isHeld = enabled && !!sessionToken && isAuthenticated && !needsReLogin;
  const owner = useMemo<ManualAttendanceOwner | null>(
    () => (isHeld && companyId && workerId && sessionGeneration ? { companyId, workerId, sessionGeneration } : null),
    [isHeld, companyId, workerId, sessionGeneration],
  );

  useEffect(() => {
    if (owner) void manualAttendanceScopeCache.hydrate();
  }, [owner]);
  useEffect(() => {
    manualAttendanceScopeCache.observe(owner, bootstrap).catch(() => {
      console.warn('[ManualAttendanceScope] Could not persist the latest assignment');
    });
  }, [owner, bootstrap]);

  const { subscribe, revision } = manualAttendanceScopeCache;
  const present = useSyncExternalStore(subscribe, revision, revision);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cache answers anew with each revision
  const scope = useMemo(() => manualAttendanceScopeCache.get(owner, bootstrap), [owner, bootstrap, present]);
  return scope && scope.validUntil! > officeTime.now() ? scope : null;
}

function useSections(isAsked: boolean, sessionToken: string | null, workerId: string | null, limit: number) {
  const questions = sectionQuestions(sessionToken, workerId, limit);
  const ask = (section: keyof typeof questions) => {
    const [name, args] = questions[section];
    return [name, isAsked ? args : null] as const;
  };
  const dashboardStats = useLiveQuery<DashboardStats | null>(...ask('dashboardStats')).answer;
  const todayEntry = useLiveQuery<ServerTimeEntry | null>(...ask('todayEntry')).answer;
  const projects = useLiveQuery<BootstrapProject[]>(...ask('projects')).answer;
  const tasks = useLiveQuery<BootstrapTask[]>(...ask('tasks')).answer;
  const recentEntries = useLiveQuery<ServerTimeEntry[]>(...ask('recentEntries')).answer;
  const awaited = [questions.dashboardStats[1] && dashboardStats, todayEntry, projects, tasks, recentEntries];
  return {
    dashboardStats,
    todayEntry,
    projects,
    tasks,
    recentEntries,
    isLoading: isAsked && awaited.includes(undefined),
  };
}

/** The same list as long as its rows stay, so that nothing is drawn again for it. */
function useFirst<Row>(rows: Row[] | undefined, limit: number): Row[] {
  return useMemo(() => rows?.slice(0, limit) ?? NONE, [rows, limit]);
}
