import { useCallback } from 'react';
import { openScreen } from '@/components/openScreen';
import {
  isNotificationScopeCurrent,
  recordNotificationOpened,
  type WorkerNotification,
} from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';

function destinationOf({ route, params, receiptTarget }: WorkerNotification) {
  if (receiptTarget?.kind !== 'mobile_agent_message') return { pathname: route ?? '/notificari', params };
  const { threadId, messageId } = receiptTarget;
  return { pathname: route ?? '/conversatie', params: params ?? { ...(threadId && { threadId }), messageId } };
}

/** Opens an item of the feed, unless its worker has left meanwhile. */
export function useOpenWorkerNotification(): (item: WorkerNotification) => Promise<void> {
  const scope = useNotificationStore((feed) => feed.scope);
  return useCallback(
    async (item) => {
      if (!isNotificationScopeCurrent(scope)) return;
      await useNotificationStore.getState().markRead(item.id);
      if (!isNotificationScopeCurrent(scope)) return;
      void recordNotificationOpened(item.receiptTarget, scope.sessionToken);
      openScreen(destinationOf(item));
    },
    [scope],
  );
}
