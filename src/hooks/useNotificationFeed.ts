import { useEffect } from 'react';
import { isFeedOwner, type WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { useWorkerSession } from './useWorkerSession';

const NONE = { items: [] as WorkerNotification[], unreadCount: 0, wasFed: false };

/** The signed-in worker's own notifications, newest first. */
export function useNotificationFeed(): typeof NONE {
  const { key } = useWorkerSession();
  const { scope, items, unreadCount, wasFed, refresh } = useNotificationStore();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker has another feed
  useEffect(() => {
    // What was listed stays. A screen that tells of a failure refreshes by itself.
    refresh().catch(() => undefined);
  }, [refresh, key]);

  return isFeedOwner(scope) ? { items, unreadCount, wasFed } : NONE;
}
