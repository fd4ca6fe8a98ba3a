import { useEffect, useRef } from 'react';
import { appState } from '#platform/appState';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { readFeedItem } from '@/services/notifications/readFeedItem';
import { useNotificationStore } from '@/store/notificationStore';

/** What stands on a page in front of the worker is no news any more, whatever way has led him there. By its id. */
export function useReadOnSight(shown: readonly (string | null | undefined)[]): void {
  const { items, scope: owner } = useNotificationStore();
  const isFocused = useIsScreenFocused();
  /** A full phone cannot note them, and would be asked to for ever. */
  const seen = useRef(new Set<string>()).current;
  useEffect(() => {
    if (!isFocused || !owner || appState.current() !== 'active') return;
    const isShown = (id: string) => id !== '' && shown.includes(id);
    const isRead = items.filter(
      ({ id, read, receiptTarget, params }) =>
        !read && !seen.has(id) && [receiptTarget?.messageId ?? '', ...Object.values(params ?? {})].some(isShown),
    );
    for (const item of isRead) {
      seen.add(item.id);
      void readFeedItem(item, owner);
    }
  }, [isFocused, owner, items, shown, seen]);
}
