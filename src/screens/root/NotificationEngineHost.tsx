import { useSegments } from 'expo-router';
import { Component, type ReactNode, useEffect } from 'react';
import { openScreen } from '@/components/openScreen';
import { useLiveQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import {
  dismissNoticesOfOthers,
  followNotificationTaps,
  handleNotificationEngineError,
  type RouteParams,
  tellNews,
} from '@/services/notifications';
import { startAttendanceDutyReminders } from '@/services/notifications/attendanceDutyReminders';
import { useAuthStore } from '@/store/authStore';

const LEAVES_PAGE = { paginationOpts: { numItems: 50, cursor: null } };

/** Keeps the worker's notifications up to date beside the screens. Each session begins anew. */
export function NotificationEngineHost() {
  const sessionToken = useAuthStore((session) => session.sessionToken);
  return (
    <NotificationEngineErrorBoundary key={sessionToken ?? 'no-session'}>
      <NotificationEngine sessionToken={sessionToken} />
    </NotificationEngineErrorBoundary>
  );
}

/** After a failure nothing more happens until the next session. */
class NotificationEngineErrorBoundary extends Component<{ children: ReactNode }, { hasError: boolean }> {
  override state = { hasError: false };

  static getDerivedStateFromError() {
    return { hasError: true };
  }

  override componentDidCatch(error: unknown): void {
    handleNotificationEngineError(error);
  }

  override render() {
    return this.state.hasError ? null : this.props.children;
  }
}

function NotificationEngine({ sessionToken }: { sessionToken: string | null }) {
  useEffect(startAttendanceDutyReminders, []);
  useOwnNoticesOnly();
  useTappedNotices(sessionToken);
  useNews(sessionToken);
  return null;
}

function useOwnNoticesOnly(): void {
  const isLoading = useAuthStore((session) => session.isLoading);
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated);
  const { companyId, workerId, needsReLogin, sessionGeneration } = useSessionOwner();
  // biome-ignore lint/correctness/useExhaustiveDependencies: looked at anew whenever another worker may be there
  useEffect(
    () => (isLoading ? undefined : dismissNoticesOfOthers()),
    [isLoading, isAuthenticated, needsReLogin, sessionGeneration, companyId, workerId],
  );
}

const open = (pathname: string, params?: RouteParams) => openScreen({ pathname, params });

function useTappedNotices(sessionToken: string | null): void {
  // The first screen takes the place of whatever is open on top of the entry route.
  const hasScreen = (useSegments() as string[]).length > 0;
  useEffect(() => (hasScreen ? followNotificationTaps(sessionToken, open) : undefined), [hasScreen, sessionToken]);
}

function useNews(sessionToken: string | null): void {
  // Until then the worker's feed is closed.
  const needsReLogin = useAuthStore((session) => session.needsReLogin);
  const args = sessionToken === null ? null : { sessionToken };
  const { status, bootstrap, error } = useMobileSessionBootstrap();
  if (error !== undefined) throw error;
  const disputes = useSource('disputes:listForSession', args);
  const materials = useSource('materialRequests:listForSession', args);
  const announcements = useSource('workerAnnouncements:listForSession', args);
  const documents = useSource('workerDocuments:listExpiringForSession', args);
  // Leave may fail on its own: the other news go on without it.
  const leaves = useLiveQuery('absences:listForWorkerSessionPage', args && { ...args, ...LEAVES_PAGE }).answer;

  useEffect(() => {
    if (!sessionToken || needsReLogin || status !== 'ok' || !bootstrap) return;
    if (disputes === undefined || materials === undefined) return;
    void tellNews({ bootstrap, disputes, materials, leaves, announcements, documents }, sessionToken);
  }, [sessionToken, needsReLogin, status, bootstrap, disputes, materials, leaves, announcements, documents]);
}

function useSource(name: string, args: { sessionToken: string } | null): unknown {
  const { answer, error } = useLiveQuery(name, args);
  if (error !== undefined) throw error;
  return answer;
}
