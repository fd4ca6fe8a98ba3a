import { useCallback } from 'react';
import { openScreen } from '@/components/openScreen';
import { isFeedOwner, recordNotificationOpened, type WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';

function destinationOf({ route, params, receiptTarget }: WorkerNotification) {
  if (receiptTarget?.kind !== 'mobile_agent_message') return { pathname: route ?? '/notificari', params };
  const { threadId, messageId } = receiptTarget;
  return { pathname: route ?? '/conversatie', params: params ?? { ...(threadId && { threadId }), messageId } };
}

/** Opens an item of the feed, unless its worker has left meanwhile. */
export function useOpenWorkerNotification(): (item: WorkerNotification) => Promise<void> {
  const owner = useNotificationStore((feed) => feed.owner);
  return useCallback(
    async (item) => {
      if (!isFeedOwner(owner)) return;
      openScreen(destinationOf(item));
      void recordNotificationOpened(item.receiptTarget, owner);
      await useNotificationStore.getState().markRead(item.id);
    },
    [owner],
  );
}
