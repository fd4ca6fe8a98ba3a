/*
 * Brings feed items into the phone's tray for the worker who owns them. postNews compares the
 * unposted items with what the tray shows, hands the missing ones to notifyNew, takes away notices
 * that give way to newer ones, and confirms last.
 */
import { crypto } from '#platform/crypto';
import type { CompleteSession } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import {
  cancelAndDismissNotification,
  ensureNotificationChannels,
  getNotifications,
  NOTIFICATION_CHANNELS,
} from '@/utils/notifications';
import { captureFeedOwner, feedOwnerKey, isFeedOwner, newsForTray, notificationFeed } from './feed';
import { dataOfFeedItem, type RouteParams } from './kinds';
import { postNotice } from './post';
import { givesWay, type WorkerNotification } from './types';

/** Shows new items of the feed in the phone's tray, as long as their owner is signed in. Never rejects. */
export async function notifyNew(
  items: readonly WorkerNotification[],
  owner: CompleteSession | null = captureFeedOwner(),
): Promise<void> {
  if (items.length === 0 || !isFeedOwner(owner)) return;
  await ensureNotificationChannels().catch(() => undefined);
  for (const item of items) {
    // Posting waits on the phone, and the worker may change between two items.
    if (!isFeedOwner(owner)) return;
    const { type, title, body = '' } = item;
    // A fresh identifier for each item; by type alone, a second new task would replace the first.
    const identifier = `worker-feed:${crypto.randomUuid()}`;
    await postNotice(`worker_notif:${type}`, {
      identifier,
      channelId: NOTIFICATION_CHANNELS.default,
      title,
      body,
      data: dataOfFeedItem(item),
    });
    // The owner may have signed out while this notice was being posted, so it is taken back.
    if (!isFeedOwner(owner)) await cancelAndDismissNotification(identifier);
  }
}

const inTurn = createChain();

/**
 * Shows the news that the tray still lacks: those of just now, and those whose process ended before they
 * got there.
 */
export function postNews(owner: CompleteSession): Promise<void> {
  return inTurn(async () => {
    const news = await notificationFeed.listUnposted(owner);
    if (news.length === 0) return;
    // An unreadable tray counts as empty: a notice may then appear twice, but none is lost.
    const shown =
      (await getNotifications()
        ?.shown()
        .catch(() => [])) ?? [];
    const newest = newsForTray(await notificationFeed.listNotifications(owner));
    const isNewest = ({ id }: WorkerNotification) => newest.some((one) => one.id === id);
    const isShown = ({ id }: WorkerNotification) =>
      shown.some(({ content: { data } }) => data?.notificationId === id && data.feedOwnerKey === feedOwnerKey(owner));
    await notifyNew(
      news.filter((item) => isNewest(item) && !isShown(item)),
      owner,
    );
    for (const { identifier, content } of shown) {
      const told = { id: String(content.data?.notificationId), params: content.data?.params as RouteParams };
      if (news.some((item) => givesWay(told, item))) await cancelAndDismissNotification(identifier);
    }
    // Confirmed last, so a process that ends earlier finds the items unposted again; isShown then
    // skips those already in the tray.
    await notificationFeed.confirmPosted(news, owner);
  });
}
