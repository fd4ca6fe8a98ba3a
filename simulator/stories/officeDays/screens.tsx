/*
 * Mounts the worker's screens without drawing them, so that a simulated day can read what their
 * hooks return. Small components each run one screen's hook and, after rendering, put its result
 * into one object shared by the module. openScreens mounts them and hands out that object;
 * whatSays reads it later. A task's page is mounted apart and passes its result to a callback
 * instead.
 */
import { useEffect } from 'react';
import { create } from 'react-test-renderer';
import { type WorkerCalendarFeed, WorkerCalendarServer } from '@/components/hours/WorkerCalendarServer';
import { useAttendanceReview } from '@/screens/attendanceReview/useAttendanceReview';
import { useCalendarMonth } from '@/screens/calendar/useCalendarMonth';
import { useSubjectDetail } from '@/screens/fieldWork/detail/useSubjectDetail';
import { useTaskActions } from '@/screens/fieldWork/detail/useTaskActions';
import { useHome } from '@/screens/home/useHome';
import { useHoursHistory } from '@/screens/hours/useHoursHistory';
import { usePontajScreen } from '@/screens/pontaj/state/usePontajScreen';
import { NotificationEngineHost } from '@/screens/root/NotificationEngineHost';
import { DeferredWorkerStartupServices } from '@/screens/tabs/DeferredWorkerStartupServices';
import { useAuthStore } from '@/store/authStore';

/** What the screens say of the worker's attendance, each by its own hook. */
export interface Shown {
  home: ReturnType<typeof useHome>;
  attendance: ReturnType<typeof usePontajScreen>;
  hours: ReturnType<typeof useHoursHistory>;
  /** By its key. */
  months: Record<string, ReturnType<typeof useCalendarMonth>>;
  review: ReturnType<typeof useAttendanceReview>;
}

/**
 * The cast hides that every view but months is undefined until its component's first effect has
 * run, so time has to pass between opening and reading.
 */
const shown = { months: {} } as Shown;

function useShown<Name extends keyof Shown>(name: Name, view: Shown[Name]): null {
  // Without a dependency list this runs after each render, so the newest view replaces the last
  // one.
  useEffect(() => {
    shown[name] = view;
  });
  return null;
}

const Home = () => useShown('home', useHome());
const Attendance = () => useShown('attendance', usePontajScreen());
const Hours = () => useShown('hours', useHoursHistory());
const Review = () => useShown('review', useAttendanceReview());

type Month = { monthKey: string };
type Months = { monthKeys: readonly string[] };

/**
 * A component of its own, since a hook called straight in the feed's render callback would belong
 * to WorkerCalendarServer.
 */
function CalendarMonth({ monthKey, feed }: Month & { feed: WorkerCalendarFeed }) {
  const view = useCalendarMonth(monthKey, feed);
  useEffect(() => {
    shown.months[monthKey] = view;
  });
  return null;
}

const Calendar = ({ monthKey }: Month) => (
  <WorkerCalendarServer monthKey={monthKey}>
    {(feed) => <CalendarMonth monthKey={monthKey} feed={feed} />}
  </WorkerCalendarServer>
);

/** Whoever is signed out has none: left open, they would have the core forget him in the middle of his visit. */
function OfWorker({ monthKeys }: Months) {
  const isSignedIn = useAuthStore(({ isAuthenticated, needsReLogin }) => isAuthenticated && !needsReLogin);
  // Unmounting clears nothing in the shared object: the views from before the sign-out stay there,
  // so check that he is signed in before trusting them.
  if (!isSignedIn) return null;
  return (
    <>
      <DeferredWorkerStartupServices />
      <Home />
      <Attendance />
      <Hours />
      {monthKeys.map((monthKey) => (
        <Calendar key={monthKey} monthKey={monthKey} />
      ))}
      <Review />
    </>
  );
}

export type TaskPage = ReturnType<typeof useTaskActions>;

type OpenTask = { taskId: string; onShow: (page: TaskPage) => void };

function Task({ taskId, onShow }: OpenTask) {
  const page = useTaskActions(useSubjectDetail({ subjectType: 'task', subjectId: taskId }));
  // Handed over after each render, because the actions of an earlier page may hold outdated state.
  useEffect(() => onShow(page));
  return null;
}

/** To be closed again. */
export const openTask = (task: OpenTask): { unmount(): void } => create(<Task {...task} />);

/** Opens them all at once, and draws nothing. What it answers stays up to date. */
export function openScreens(monthKeys: readonly string[]): Readonly<Shown> {
  create(
    <>
      <NotificationEngineHost />
      <OfWorker monthKeys={monthKeys} />
    </>,
  );
  // The live object, not a copy: a view taken out of it earlier does not change, so read it anew
  // each time.
  return shown;
}
