import { type NotificationContent, type NotificationService, notifications } from '#platform/notifications';
import { attempt } from '../attempt';

/** The phone's notifications, or null where it has none: every notice is then left out quietly. */
export function getNotifications(): NotificationService | null {
  return attempt(() => notifications.service()) ?? null;
}

/** By its type a notice is found again. */
export function typeOf({ content }: { content: NotificationContent }): string | null {
  const type = content.data?.type;
  return typeof type === 'string' ? type : null;
}
