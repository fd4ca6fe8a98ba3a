/*
 * Gathers the worker's session, server data, local time entries and account into the one object
 * that home draws. The server's answer and the official display go into the account, the account
 * and the local history into the attendance truth, and that truth into the week, the hero and the
 * hours of today. Account and history are held while another screen is in front, before anything
 * is derived from them, so the derived figures stand still too.
 */
import { useMemo, useState } from 'react';
import { useStoppedEntries } from '@/hooks/fieldWork/useStoppedEntries';
import { useMonthPay } from '@/hooks/hours/useMonthPay';
import { useOfficeAccount } from '@/hooks/hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from '@/hooks/useAttendanceDisplayTruth';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfflineTimeEntries } from '@/hooks/useOfflineData/useOfflineTimeEntries';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useRomaniaToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import { deriveHomeWeek, HOME_ENTRY_LIMIT, todayOfDashboard } from '@/services/hours/homeDashboard';
import { MOBILE_BOOTSTRAP_PROJECT_LIMIT } from '@/services/workerSession/mobileSessionBootstrapCache';
import { useAuthStore } from '@/store/authStore';
import { isRealWorker } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { deriveTomorrowSchedule } from '@/utils/workerSchedule';
import { deriveHeroState } from './heroState';
import { countOpenTasks, countProjectsUnderWay, greetingFor, shiftProjectName } from './homeRules';

/**
 * One shared list, so the entries keep their identity from render to render while there is no
 * history.
 */
const NONE: never[] = [];

/** Everything that the home screen shows. It belongs to one worker: the screen starts afresh for the next. */
export function useHome() {
  useMobileCopy();
  const owner = useSessionOwner();
  const name = useAuthStore(({ user }) => user?.name);
  const isSessionLoading = useAuthStore(({ isLoading }) => isLoading);
  const isFocused = useIsScreenFocused();
  const today = useRomaniaToday();

  const isWorker = isRealWorker(owner.workerId);
  // Asked only for a real worker and only while home is focused.
  const server = useMobileSessionBootstrap({
    enabled: isFocused && isWorker,
    recentEntryLimit: HOME_ENTRY_LIMIT,
    projectLimit: MOBILE_BOOTSTRAP_PROJECT_LIMIT,
  });
  const { timeEntries, localHistory, officialDisplay } = useOfflineTimeEntries({
    workerId: owner.workerId,
    enabled: isFocused,
  });
  // A new account is what renews the held view; the history below is renewed by its display
  // snapshot instead.
  const office = useHeldBehind(isFocused, useOfficeAccount(server, officialDisplay), 'account');
  const { account: dashboard, isRemembered } = office;
  const history = useHeldBehind(isFocused, localHistory, 'displaySnapshot');
  const truth = useAttendanceDisplayTruth(history.displaySnapshot, office, {
    enabled: isFocused,
    olderRows: timeEntries,
  });

  const localEntries = history.available ? history.rows : NONE;
  const localCoverage = history.displaySnapshot?.coverage;
  const { visits, runningDay } = truth;
  // Taken apart so that the memo below depends on the hours and the day, not on the identity of
  // the running day. With no running day the hours are 0.
  const { hours: runningDayHours = 0, dayKey: runningDayKey } = runningDay ?? {};
  const weekStats = useMemo(
    () => deriveHomeWeek({ today, dashboard, isRemembered, visits, localCoverage, runningDayHours, runningDayKey }),
    [today, dashboard, isRemembered, visits, localCoverage, runningDayHours, runningDayKey],
  );

  // The argument is true when home is not focused, the opposite of the enabled flags above. An
  // absent answer counts as none refused.
  const refusedCount = useStoppedEntries(!isFocused).answer?.length ?? 0;
  // The work gets the server's own schedule together with its readiness, while tomorrow is derived
  // from the account's schedule, which may be a remembered one.
  const { schedule, myProjects: projects } = server;
  const ready = server.state === 'ready';
  const projectName = shiftProjectName(truth.activeSession, projects, todayOfDashboard(dashboard, today).todayEntry);
  const knownSchedule = dashboard?.schedule;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another day has another tomorrow
  const tomorrow = useMemo(() => deriveTomorrowSchedule(knownSchedule), [knownSchedule, today]);
  // Waiting ends as soon as either the account or the local history has something to tell, so a
  // phone without a server answer is not kept waiting. The recorded visits are null while the
  // history is available but not ready, which differs from an empty list.
  return {
    isAwaited: isSessionLoading || (isWorker && !dashboard && history.state === 'loading'),
    isFocused,
    today,
    name,
    greeting: greetingFor(name, phoneTime.now()),
    hasWorked: truth.isCheckedIn || truth.todayHours > 0,
    hero: deriveHeroState({ today, truth, history, visits, projectName }),
    readHistoryAgain: history.refresh,
    pay: useMonthPay(dashboard?.payroll),
    weekStats,
    localEntries,
    recordedVisits: history.available && history.state !== 'ready' ? null : localEntries,
    localComplete: history.available && history.coverage === 'complete',
    tomorrow,
    work: useMemo(() => ({ schedule, projects, ready }), [schedule, projects, ready]),
    account: dashboard,
    visits,
    projectsCount: countProjectsUnderWay(projects),
    refusedCount,
    tasksCount: countOpenTasks(server.myTasks),
  };
}

/** Nothing is read behind another screen; but home is still seen while that one slides in, and must not go blank. */
function useHeldBehind<View, Part extends keyof View>(isFocused: boolean, view: View, part: Part): View {
  // Starts with the first view, so there is something to return even if home has not been focused
  // yet.
  const [held, setHeld] = useState(view);
  // Setting state during the render makes React render again at once, before anything is drawn.
  // Only the named part is compared, so it must keep its identity while unchanged, or the renders
  // would not end. The other fields of the held view stay as they were when that part last
  // changed.
  if (isFocused && held[part] !== view[part]) setHeld(view);
  return isFocused ? view : held;
}
