import { crypto } from '#platform/crypto';
import { createChain } from '@/utils/async';
import {
  cancelAndDismissNotification,
  ensureNotificationChannels,
  getNotifications,
  NOTIFICATION_CHANNELS,
  type ReplaceableNotificationInput,
  scheduleReplaceableNotification,
} from '@/utils/notifications';
import { notificationFeed } from './feed';
import { captureNotificationScope, isNotificationScopeCurrent, type NotificationScope } from './scope';
import type { WorkerNotification } from './types';

/** With what a tap needs to open the right screen and to confirm the right message. */
function buildNotificationInput(
  item: WorkerNotification,
  feedOwnerKey: string,
  identifier: string,
): ReplaceableNotificationInput {
  const { id, type, title, body = '', route = null, params = null, receiptTarget } = item;
  const data = {
    feedOwnerKey,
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
  scope: NotificationScope | null = captureNotificationScope(),
): Promise<void> {
  if (items.length === 0 || !isNotificationScopeCurrent(scope)) return;
  await ensureNotificationChannels().catch(() => undefined);
  for (const item of items) {
    if (!isNotificationScopeCurrent(scope)) return;
    const identifier = `worker-feed:${crypto.randomUuid()}`;
    const input = buildNotificationInput(item, scope.ownerKey, identifier);
    await scheduleReplaceableNotification(input).catch(() => undefined);
    if (!isNotificationScopeCurrent(scope)) await cancelAndDismissNotification(identifier);
  }
}

const inTurn = createChain();

/**
 * Shows the news that the tray still lacks: those of just now, and those whose process ended or whose session was
 * renewed before they got there.
 */
export function postNews(scope: NotificationScope): Promise<void> {
  return inTurn(async () => {
    const news = await notificationFeed.listUnposted(scope);
    if (news.length === 0) return;
    const shown =
      (await getNotifications()
        ?.shown()
        .catch(() => [])) ?? [];
    const isShown = ({ id }: WorkerNotification) =>
      shown.some(({ content: { data } }) => data?.notificationId === id && data.feedOwnerKey === scope.ownerKey);
    await notifyNew(
      news.filter((item) => !isShown(item)),
      scope,
    );
    await notificationFeed.confirmPosted(news, scope);
  });
}
