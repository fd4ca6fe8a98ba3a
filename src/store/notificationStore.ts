import { create } from 'zustand';
import { captureFeedOwner, isFeedOwner, notificationFeed } from '@/services/notifications/feed';
import type { WorkerNotification } from '@/services/notifications/types';
import type { CompleteSession } from './signedIn';

interface NotificationState {
  /** Whose items these are. They may be shown only while he is signed in. */
  scope: CompleteSession | null;
  items: WorkerNotification[];
  /** Then no items mean that there are none. */
  wasFed: boolean;
  unreadCount: number;
  refresh(): Promise<void>;
  markRead(id: string): Promise<void>;
  markAllRead(): Promise<void>;
}

const EMPTY = { scope: null, items: [], wasFed: false, unreadCount: 0 };

/** The feed as screens show it. */
export const useNotificationStore = create<NotificationState>((set, get) => {
  const load = async (owner: CompleteSession | null) => {
    if (!owner) {
      set(EMPTY);
      return;
    }
    const items = await notificationFeed.listNotifications(owner);
    const wasFed = await notificationFeed.wasFed(owner);
    const held = get();
    // Most refreshes find nothing new, and draw nothing again.
    if (!isFeedOwner(owner) || (items === held.items && wasFed === held.wasFed && isFeedOwner(held.scope))) return;
    set({ scope: owner, items, wasFed, unreadCount: items.filter(({ read }) => !read).length });
  };
  const change = async (apply: (owner: CompleteSession) => Promise<unknown>) => {
    const owner = captureFeedOwner();
    if (!owner) return;
    await apply(owner);
    await load(owner);
  };
  return {
    ...EMPTY,
    refresh: () => load(captureFeedOwner()),
    markRead: (id) => change((owner) => notificationFeed.markRead(id, owner)),
    markAllRead: () => change((owner) => notificationFeed.markAllRead(owner)),
  };
});
