import type { NotificationContent } from '#platform/notifications';
import type { NotificationChannelId } from './channels';
import { getNotifications, typeOf } from './service';

/** A notice of which the worker sees at most one. */
export interface ReplaceableNotificationInput {
  /** The same for every notice of one kind. */
  identifier: string;
  type: string;
  channelId: NotificationChannelId;
  content: NotificationContent;
}

export const checkoutNeedsReviewNotificationId = (entryId: string) => `checkout_needs_review:${entryId}`;

export async function cancelScheduledNotificationsByType(type: string): Promise<void> {
  const service = getNotifications();
  const found = ((await service?.scheduled()) ?? []).filter((notification) => typeOf(notification) === type);
  await Promise.all(found.map(({ identifier }) => service?.cancel(identifier)));
}

export async function dismissNotificationsByType(type: string): Promise<void> {
  const service = getNotifications();
  const found = ((await service?.shown()) ?? []).filter((notification) => typeOf(notification) === type);
  await Promise.all(found.map(({ identifier }) => service?.dismiss(identifier)));
}

/** Never rejects. */
export async function cancelAndDismissNotification(identifier: string): Promise<void> {
  const service = getNotifications();
  await Promise.allSettled([service?.cancel(identifier), service?.dismiss(identifier)]);
}

/** Posts at once. Answers the identifier, or null on a phone without notifications. */
export async function scheduleReplaceableNotification(input: ReplaceableNotificationInput): Promise<string | null> {
  const { identifier, type, channelId, content } = input;
  const service = getNotifications();
  if (!service) return null;
  return service.post({
    identifier,
    channelId,
    content: { ...content, data: { ...content.data, type } },
    trigger: { type: 'now' },
  });
}

export async function replaceNotification(input: ReplaceableNotificationInput): Promise<string | null> {
  await cancelScheduledNotificationsByType(input.type).catch(() => undefined);
  await dismissNotificationsByType(input.type).catch(() => undefined);
  return scheduleReplaceableNotification(input);
}
