/*
 * Passes notification requests to the phone and hears from it in two ways: received and tapped
 * notifications come as events, while the foreground rule answers a question that the phone asks.
 */
import type { NotificationService, NotificationsPort } from '../notifications/notifications.types';
import type { PhoneLink } from './phoneLink';

export function simulatedNotifications(link: () => PhoneLink): NotificationsPort {
  const phone = () => link().services.notifications;
  const service: NotificationService = {
    pushToken: (projectId) => phone().pushToken(projectId),
    giveUpPushToken: () => phone().giveUpPushToken(),
    post: (request) => phone().post(request),
    scheduled: () => phone().scheduled(),
    shown: () => phone().shown(),
    cancel: (identifier) => phone().cancel(identifier),
    dismiss: (identifier) => phone().dismiss(identifier),
    setChannel: (id, channel) => phone().setChannel(id, channel),
    setCategory: (id, buttons) => phone().setCategory(id, buttons),
    setBadge: (count) => phone().setBadge(count),
    // The link keeps one handler a question, so a new rule replaces the last, whereas listeners to
    // the events add up.
    setForegroundRule: (rule) => link().answer('presentNotification', rule),
    onReceived: (listener) => link().on('notificationReceived', listener),
    onTapped: (listener) => link().on('notificationTapped', listener),
    launchTap: () => phone().launchTap(),
    forgetLaunchTap: () => phone().forgetLaunchTap(),
  };
  // Callers share this one object, which holds no state of its own.
  return { service: () => service };
}
