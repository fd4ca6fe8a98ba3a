import { create } from 'zustand';
import { notificationFeed } from '@/services/notifications/feed';
import {
  captureNotificationScope,
  isNotificationScopeCurrent,
  type NotificationScope,
} from '@/services/notifications/scope';
import type { WorkerNotification } from '@/services/notifications/types';

interface NotificationState {
  /** Whose items these are. They may be shown only while it is current. */
  scope: NotificationScope | null;
  items: WorkerNotification[];
  unreadCount: number;
  refresh(): Promise<void>;
  markRead(id: string): Promise<void>;
  markAllRead(): Promise<void>;
}

const EMPTY = { scope: null, items: [], unreadCount: 0 };

/** The feed as screens show it. */
export const useNotificationStore = create<NotificationState>((set) => {
  const load = async (scope: NotificationScope | null) => {
    if (!scope) {
      set(EMPTY);
      return;
    }
    const items = await notificationFeed.listNotifications(scope);
    if (isNotificationScopeCurrent(scope)) set({ scope, items, unreadCount: items.filter(({ read }) => !read).length });
  };
  const change = async (apply: (scope: NotificationScope) => Promise<unknown>) => {
    const scope = captureNotificationScope();
    if (!scope) return;
    await apply(scope);
    await load(scope);
  };
  return {
    ...EMPTY,
    refresh: () => load(captureNotificationScope()),
    markRead: (id) => change((scope) => notificationFeed.markRead(id, scope)),
    markAllRead: () => change((scope) => notificationFeed.markAllRead(scope)),
  };
});
