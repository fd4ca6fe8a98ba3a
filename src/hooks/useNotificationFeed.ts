import { useEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { isFeedOwner, type WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { useWorkerSession } from './useWorkerSession';

const NONE: { items: WorkerNotification[]; unreadCount: number } = { items: [], unreadCount: 0 };

/** The signed-in worker's own notifications, newest first. */
export function useNotificationFeed(): typeof NONE {
  const { key } = useWorkerSession();
  const refresh = useNotificationStore((feed) => feed.refresh);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker has another feed
  useEffect(() => {
    // What was listed stays. A screen that tells of a failure refreshes by itself.
    refresh().catch(() => undefined);
  }, [refresh, key]);

  // Most refreshes find nothing new, and draw nothing again.
  return useNotificationStore(
    useShallow(({ owner, items, unreadCount }) => (isFeedOwner(owner) ? { items, unreadCount } : NONE)),
  );
}
