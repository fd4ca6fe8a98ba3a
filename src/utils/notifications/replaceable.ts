/*
 * Removes notices by their type and posts a new one in their place. The type is written into a
 * notice's data when it is posted, and the scheduled and shown lists are later filtered by that
 * same value. Where the phone has no notifications the service is null, so the lists count as
 * empty and nothing is posted.
 */
import type { NotificationContent } from '#platform/notifications';
import type { NotificationChannelId } from './channels';
import { getNotifications, typeOf } from './service';

/** A notice of which the worker sees at most one. */
interface ReplaceableNotificationInput {
  identifier: string;
  type: string;
  channelId: NotificationChannelId;
  content: NotificationContent;
}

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

/** Posts at once, in place of all of its type. Answers the identifier, or null on a phone without notifications. */
export async function replaceNotification(input: ReplaceableNotificationInput): Promise<string | null> {
  const { type, content, ...place } = input;
  // Both removals must end before the post: the new notice carries the same type and could
  // otherwise be found and removed with the old ones. A removal that fails is ignored, so the post
  // still goes ahead.
  await Promise.allSettled([cancelScheduledNotificationsByType(type), dismissNotificationsByType(type)]);
  // The type is spread last, so one already present in the content's data cannot win over it.
  const replacing = { ...place, content: { ...content, data: { ...content.data, type } } };
  return (await getNotifications()?.post({ ...replacing, trigger: { type: 'now' } })) ?? null;
}

/** Never rejects. */
export async function cancelAndDismissNotification(identifier: string): Promise<void> {
  const service = getNotifications();
  await Promise.allSettled([service?.cancel(identifier), service?.dismiss(identifier)]);
}
