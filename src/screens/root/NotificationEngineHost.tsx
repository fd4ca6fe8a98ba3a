import { useSegments } from 'expo-router';
import { useEffect } from 'react';
import { openScreen } from '@/components/openScreen';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import {
  followNotificationTaps,
  handleNotificationEngineError,
  type RouteParams,
  tellNews,
} from '@/services/notifications';
import { startAttendanceDutyReminders } from '@/services/notifications/attendanceDutyReminders';

const LEAVES_PAGE = { paginationOpts: { numItems: 50, cursor: null } };

/** Keeps the worker's notifications up to date beside the screens. */
export function NotificationEngineHost() {
  useEffect(startAttendanceDutyReminders, []);
  useTappedNotices();
  useNews();
  return null;
}

const open = (pathname: string, params?: RouteParams) => openScreen({ pathname, params });

function useTappedNotices(): void {
  // The first screen takes the place of whatever is open on top of the entry route.
  const hasScreen = (useSegments() as string[]).length > 0;
  const { key } = useWorkerSession();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the phone keeps a tap until its worker is there
  useEffect(() => (hasScreen ? followNotificationTaps(open) : undefined), [hasScreen, key]);
}

/** Without an answer of its own a source is silent, and the others go on. */
function useNews(): void {
  // Until he may see his records, the worker's feed is closed.
  const { key, session } = useWorkerSession();
  const { status, bootstrap, error } = useMobileSessionBootstrap();
  const { answer: disputes, error: disputesError } = useWorkerQuery('disputes:listForSession', {});
  const { answer: materials, error: materialsError } = useWorkerQuery('materialRequests:listForSession', {});
  const announcements = useWorkerQuery('workerAnnouncements:listForSession', {}).answer;
  const documents = useWorkerQuery('workerDocuments:listExpiringForSession', {}).answer;
  const leaves = useWorkerQuery('absences:listForWorkerSessionPage', LEAVES_PAGE).answer;

  const failure = error ?? disputesError ?? materialsError;
  useEffect(() => {
    if (failure !== undefined) handleNotificationEngineError(failure);
  }, [failure]);

  useEffect(() => {
    if (key === null || status !== 'ok' || !bootstrap || disputes === undefined || materials === undefined) return;
    void tellNews({ bootstrap, disputes, materials, leaves, announcements, documents }, session);
  }, [key, session, status, bootstrap, disputes, materials, leaves, announcements, documents]);
}
