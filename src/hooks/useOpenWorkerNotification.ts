/*
 * Returns a callback that opens the screen an item points to and then passes the item on to
 * readFeedItem. The feed's scope is taken at render and checked again at the tap, which is what
 * catches a change of worker in between.
 */
import { useCallback } from 'react';
import { openScreen } from '@/components/openScreen';
import { dataOfFeedItem, isFeedOwner, screenOfFeedItem, type WorkerNotification } from '@/services/notifications';
import { readFeedItem } from '@/services/notifications/readFeedItem';
import { useNotificationStore } from '@/store/notificationStore';

/** Opens an item of the feed, unless its worker has left meanwhile. */
export function useOpenWorkerNotification(): (item: WorkerNotification) => Promise<void> {
  const owner = useNotificationStore((feed) => feed.scope);
  return useCallback(
    async (item) => {
      if (!isFeedOwner(owner)) return;
      openScreen(screenOfFeedItem(dataOfFeedItem(item)));
      // Comes after the screen is opened, so that the way there does not wait for it.
      await readFeedItem(item, owner);
    },
    [owner],
  );
}
