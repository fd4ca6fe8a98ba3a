import { getNotifications, typeOf } from './service';

export async function cancelScheduledNotificationsByType(type: string): Promise<void> {
  const service = getNotifications();
  const found = ((await service?.scheduled()) ?? []).filter((notification) => typeOf(notification) === type);
  await Promise.all(found.map(({ identifier }) => service?.cancel(identifier)));
}

/** Never rejects. */
export async function cancelAndDismissNotification(identifier: string): Promise<void> {
  const service = getNotifications();
  await Promise.allSettled([service?.cancel(identifier), service?.dismiss(identifier)]);
}
