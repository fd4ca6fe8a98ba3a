import { useEffect } from 'react';
import { appState } from '#platform/appState';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { readFeedItem } from '@/services/notifications/readFeedItem';
import { useNotificationStore } from '@/store/notificationStore';

/** What stands on a page in front of the worker is no news any more, whatever way has led him there. */
export function useReadOnSight(messages: readonly { messageId: string | null }[] | undefined): void {
  const { items, owner } = useNotificationStore();
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    if (!isFocused || !owner || !messages || appState.current() !== 'active') return;
    const shown = new Set(messages.map(({ messageId }) => messageId));
    const isRead = items.filter(
      ({ read, receiptTarget }) => !read && receiptTarget && shown.has(receiptTarget.messageId),
    );
    for (const item of isRead) void readFeedItem(item, owner);
  }, [isFocused, owner, items, messages]);
}
