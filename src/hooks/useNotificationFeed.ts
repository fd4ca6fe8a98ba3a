import { useEffect } from 'react';
import { isNotificationScopeCurrent, type WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { useSessionOwner } from './useSessionOwner';

const NONE: WorkerNotification[] = [];

/** The signed-in worker's own notifications, newest first. */
export function useNotificationFeed(): { items: WorkerNotification[]; unreadCount: number } {
  const { companyId, workerId, sessionToken, sessionGeneration } = useSessionOwner();
  const { scope, items, unreadCount, refresh } = useNotificationStore();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another session has another feed
  useEffect(() => {
    // What was listed stays. A screen that tells of a failure refreshes by itself.
    refresh().catch(() => undefined);
  }, [refresh, companyId, workerId, sessionToken, sessionGeneration]);

  return isNotificationScopeCurrent(scope) ? { items, unreadCount } : { items: NONE, unreadCount: 0 };
}
