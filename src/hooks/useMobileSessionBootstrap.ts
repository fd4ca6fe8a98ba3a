/*
 * Gives screens the worker's day from one watched query, or from separate section queries when the
 * server has that query disabled or the worker has no token. An answer is completed from the
 * remembered sections, remembered in turn, and handed on to the office's followers. Remembering
 * changes the revisions that go into the question, so a new answer leads to one more question,
 * during which the remembered answer is shown. The result is then cut to the limits of the calling
 * screen. The scope for attendance by hand comes from a cache of its own and also depends on a
 * usable session.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { manualAttendanceScopeCache } from '@/services/attendanceMode/manualAttendanceScopeCache';
import { type ReadState, readStateOf } from '@/services/foundation/readState';
import {
  BOOTSTRAP_QUERY,
  type BootstrapOwner,
  type BootstrapProject,
  type BootstrapSession,
  type BootstrapTask,
  type DashboardStats,
  type MobileSessionBootstrap,
  newestEntries,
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
import { takeOfficeAnswer } from '@/services/workerSession/officeAnswer';
import { useAuthStore } from '@/store/authStore';
import { captureSession, hasUsableSession, isRealWorker, type SignIn } from '@/store/signedIn';
import { officeTime } from '@/utils/time';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { useOwnQuery, useWorkerQuery } from './useLiveQuery';
import { usePhoneIsOnline } from './usePhoneIsOnline';
import { useHasToken, useSessionOwner } from './useSessionOwner';

interface MobileSessionBootstrapOptions {
  enabled?: boolean;
  recentEntryLimit?: number;
  projectLimit?: number;
}

export interface MobileSessionBootstrapResult {
  /** "ok", "loading", "legacy_clerk" for a worker without a session token, or why the server tells nothing. */
  status: string;
  bootstrap: MobileSessionBootstrap | undefined;
  /** "ready" once each list is what the server said last: before, an empty one only says that none has arrived. */
  state: ReadState;
  /** Why the latest run of the query failed; `bootstrap` may then still hold what the phone remembers. */
  error: unknown;
  /**
   * True only for an answer with status "ok", be it fresh or remembered.
   */
  isBootstrapV2: boolean;
  /** The sections are asked for one by one. */
  isFallback: boolean;
  /**
   * Until an answer or a remembered one is there and, in the fallback, until the awaited sections
   * have come. False while the hook is not enabled.
   */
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

/** The phone's own word for an answer that it could not complete. */
const SECTION_MISSING: MobileSessionBootstrap = { status: 'error', errorCode: 'bootstrap_section_missing' };
/**
 * One shared array, because a new `[]` in each render would defeat the memos below and redraw
 * whatever depends on the lists.
 */
const NONE: never[] = [];

/** The signed-in worker's picture of the day. All screens share one watched query and one memory of its answers. */
export function useMobileSessionBootstrap({
  enabled = true,
  recentEntryLimit = 30,
  projectLimit = 50,
}: MobileSessionBootstrapOptions = {}): MobileSessionBootstrapResult {
  const owner = useSessionOwner();
  const hasToken = useHasToken();
  const user = useAuthStore((session) => session.user);
  // Small limits are raised to a common minimum, so that such screens ask the same question and
  // share one memory. The screen's own limit is applied to the rows further down.
  const { bootstrap, error } = useResolvedAnswer(owner, enabled && hasToken, {
    recentEntryLimit: Math.max(MOBILE_BOOTSTRAP_RECENT_LIMIT, recentEntryLimit),
    projectLimit: Math.max(MOBILE_BOOTSTRAP_PROJECT_LIMIT, projectLimit),
  });
  const workerProjectScope = useProjectScope(owner, enabled, bootstrap);

  const whole = bootstrap?.status === 'ok' ? bootstrap : null;
  const realWorkerId = isRealWorker(owner.workerId) ? owner.workerId : null;
  // With a token the fallback waits for the server to say "disabled"; an "error" does not start
  // it. Without a token it needs a real worker.
  const isFallback = enabled && (hasToken ? bootstrap?.status === 'disabled' : realWorkerId !== null);
  const sections = useSections(isFallback, hasToken, realWorkerId, recentEntryLimit);

  const { rows: knownProjects = NONE } = whole?.projects ?? {};
  const { rows: knownEntries = NONE } = whole?.recentEntries ?? {};
  // The same lists as long as their rows stay, so that nothing is drawn again for them.
  const shownProjects = useMemo(() => knownProjects.slice(0, projectLimit), [knownProjects, projectLimit]);
  // Can give more rows than the limit, because a day is not cut in two: with a limit of 5 and a
  // sixth visit on the same day as the fifth, 6 rows are shown.
  const shownEntries = useMemo(() => newestEntries(knownEntries, recentEntryLimit), [knownEntries, recentEntryLimit]);
  // The source is chosen once for the whole picture. A section that is absent from a whole answer
  // stays empty and is not filled from the section queries.
  const dashboardStats = whole ? whole.dashboardStats : sections.dashboardStats;
  const projects = whole ? shownProjects : (sections.projects ?? NONE);
  const tasks = (whole ? whole.tasks?.topRows : sections.tasks) ?? NONE;
  const status = bootstrap?.status ?? (hasToken ? 'loading' : 'legacy_clerk');
  // True or undefined, never false: undefined is how the queries here say that nothing has
  // arrived.
  const hasAnswered = whole !== null || (isFallback && !sections.isLoading) || undefined;
  // A status that is neither "ok", nor the fallback, nor "loading" counts as the error itself.
  // With "legacy_clerk" for a demonstration worker, for example, the query has no error of its
  // own, since it was not asked.
  const refusal = whole || isFallback || status === 'loading' ? error : status;
  const recentEntries = whole ? shownEntries : (sections.recentEntries ?? NONE);
  // `usePhoneIsOnline` is a hook called inside this object, so no earlier return may be added
  // above.
  return {
    status,
    bootstrap,
    state: readStateOf({ answer: hasAnswered, error: refusal }, usePhoneIsOnline()),
    error,
    isBootstrapV2: whole !== null,
    isFallback,
    isLoading: enabled && ((hasToken && !bootstrap) || sections.isLoading),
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
  owner: SignIn,
  isAsked: boolean,
  limits: { recentEntryLimit: number; projectLimit: number },
): Pick<MobileSessionBootstrapResult, 'bootstrap' | 'error'> {
  const key = bootstrapCacheKey(owner, limits.projectLimit, limits.recentEntryLimit);
  // The value is not used. Subscribing draws the hook again when the memory changes, so that the
  // known revisions below are read anew and the question changes with them.
  useSyncExternalStore(subscribeBootstrapCache, bootstrapCacheRevision, bootstrapCacheRevision);
  const { answer, error } = useWorkerQuery<MobileSessionBootstrap>(
    BOOTSTRAP_QUERY,
    isAsked ? { ...limits, knownRevisions: getBootstrapKnownRevisions(key) } : null,
  );

  // Kept per key and answer, so the effect below runs once for each answer and not with each
  // render.
  const resolved = useMemo(() => {
    if (!answer) return undefined;
    try {
      return resolveBootstrapSections(key, answer);
    } catch {
      // Reached when the answer leaves out a section as unchanged that the phone does not
      // remember. The shared constant lets the effect recognise this case by identity.
      return SECTION_MISSING;
    }
  }, [key, answer]);
  // Writing to the memory notifies its subscribers, which must not happen during a render.
  useEffect(() => {
    if (!resolved) return;
    // Any other status forgets this key. The next question then carries no known revisions, and
    // the server has to send each section whole.
    if (resolved.status === 'ok') rememberBootstrapSections(key, resolved);
    else clearBootstrapCache(key);
    // The phone's own error is no word of the office. Handing it on would let followers act on a
    // refusal that was never given.
    if (resolved !== SECTION_MISSING) void takeOfficeAnswer(resolved, captureSession());
  }, [key, resolved]);

  if (resolved || !isAsked) return { bootstrap: resolved, error };
  // The question has just changed and has no answer yet. Without the remembered one, screens would
  // fall back to loading after each change.
  return { bootstrap: getCachedBootstrapResponse(key) as MobileSessionBootstrap | undefined, error };
}

function useProjectScope(worker: SignIn, enabled: boolean, bootstrap: MobileSessionBootstrap | undefined) {
  // The store hook stands before `&&`, so it is called in each render, whatever `enabled` says.
  const owner = useAuthStore(hasUsableSession) && enabled ? worker : null;

  useEffect(() => {
    if (owner) void manualAttendanceScopeCache.hydrate();
  }, [owner]);

  const { subscribe, revision } = manualAttendanceScopeCache;
  const present = useSyncExternalStore(subscribe, revision, revision);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cache answers anew with each revision
  const scope = useMemo(() => manualAttendanceScopeCache.get(owner, bootstrap), [owner, bootstrap, present]);
  // Compared outside the memo, because passing time changes none of its dependencies. A scope ends
  // at the first render at or after `validUntil`, and one without that time is not given out.
  return scope && scope.validUntil! > officeTime.now() ? scope : null;
}

function useSections(isAsked: boolean, hasToken: boolean, workerId: string | null, limit: number) {
  const questions = sectionQuestions(hasToken, workerId, limit);
  // The six queries below must be called in each render, so a section that is not wanted gets null
  // arguments instead of being skipped.
  const ask = (section: keyof typeof questions) => {
    const [name, args] = questions[section];
    return [name, isAsked ? args : null] as const;
  };
  const dashboardStats = useOwnQuery<DashboardStats | null>(...ask('dashboardStats')).answer;
  const todayEntry = useOwnQuery<ServerTimeEntry | null>(...ask('todayEntry')).answer;
  const projects = useOwnQuery<BootstrapProject[]>(...ask('projects')).answer;
  const tasks = useOwnQuery<BootstrapTask[]>(...ask('tasks')).answer;
  const recentEntries = useOwnQuery<ServerTimeEntry[]>(...ask('recentEntries')).answer;
  const schedule = useOwnQuery<WorkerSchedule | null>(...ask('schedule')).answer;
  // Only undefined means still waiting; null is an answer, such as no entry today. Stats with a
  // null question give null here and hold nothing up. The schedule is left out, so a slow one does
  // not keep the screen loading.
  const awaited = [questions.dashboardStats[1] && dashboardStats, todayEntry, projects, tasks, recentEntries];
  const isLoading = isAsked && awaited.includes(undefined);
  useEffect(() => {
    if (!isAsked || isLoading) return;
    const lists = { projects: { rows: projects }, recentEntries: { rows: recentEntries } };
    // Puts the sections into the shape of one whole answer, so that followers need not know how it
    // was asked for. A schedule that arrives later runs the effect again and is handed on then.
    void takeOfficeAnswer({ status: 'ok', dashboardStats, todayEntry, ...lists, schedule }, captureSession());
  }, [isAsked, isLoading, dashboardStats, todayEntry, projects, recentEntries, schedule]);
  return { dashboardStats, todayEntry, projects, tasks, recentEntries, isLoading };
}
