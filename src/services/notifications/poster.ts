import { crypto } from '#platform/crypto';
import type { CompleteSession } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import {
  cancelAndDismissNotification,
  ensureNotificationChannels,
  getNotifications,
  NOTIFICATION_CHANNELS,
  type ReplaceableNotificationInput,
  scheduleReplaceableNotification,
} from '@/utils/notifications';
import { captureFeedOwner, feedOwnerKey, isFeedOwner, notificationFeed } from './feed';
import type { WorkerNotification } from './types';

/** With what a tap needs to open the right screen and to confirm the right message. */
function buildNotificationInput(
  item: WorkerNotification,
  owner: CompleteSession,
  identifier: string,
): ReplaceableNotificationInput {
  const { id, type, title, body = '', route = null, params = null, receiptTarget } = item;
  const data = {
    feedOwnerKey: feedOwnerKey(owner),
    route,
    params,
    notifType: type,
    notificationId: id,
    receiptKind: receiptTarget?.kind ?? null,
    messageId: receiptTarget?.messageId ?? null,
    threadId: (receiptTarget?.kind === 'mobile_agent_message' && receiptTarget.threadId) || null,
    commandId: receiptTarget?.commandId ?? null,
  };
  return {
    identifier,
    type: `worker_notif:${type}`,
    channelId: NOTIFICATION_CHANNELS.default,
    content: { title, body, data },
  };
}

/** Shows new items of the feed in the phone's tray, as long as their owner is signed in. Never rejects. */
export async function notifyNew(
  items: readonly WorkerNotification[],
  owner: CompleteSession | null = captureFeedOwner(),
): Promise<void> {
  if (items.length === 0 || !isFeedOwner(owner)) return;
  await ensureNotificationChannels().catch(() => undefined);
  for (const item of items) {
    if (!isFeedOwner(owner)) return;
    const identifier = `worker-feed:${crypto.randomUuid()}`;
    const input = buildNotificationInput(item, owner, identifier);
    await scheduleReplaceableNotification(input).catch(() => undefined);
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
    const shown =
      (await getNotifications()
        ?.shown()
        .catch(() => [])) ?? [];
    const isShown = ({ id }: WorkerNotification) =>
      shown.some(({ content: { data } }) => data?.notificationId === id && data.feedOwnerKey === feedOwnerKey(owner));
    await notifyNew(
      news.filter((item) => !isShown(item)),
      owner,
    );
    await notificationFeed.confirmPosted(news, owner);
  });
}
