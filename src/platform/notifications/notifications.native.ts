import type * as Notifications from 'expo-notifications';
import type {
  NotificationContent,
  NotificationRequest,
  NotificationService,
  NotificationsPort,
  NotificationTap,
  NotificationTrigger,
  ShownNotification,
} from './notifications.types';

export type * from './notifications.types';

type Library = typeof Notifications;

function contentOf({ title, body, data, badge }: Notifications.NotificationContent): NotificationContent {
  return { title: title ?? '', body: body ?? '', data: data ?? {}, badge: badge ?? undefined };
}

function shownOf({ request, date }: Notifications.Notification): ShownNotification {
  return { identifier: request.identifier, content: contentOf(request.content), deliveredAt: date || null };
}

/** The phone answers with other fields than it takes. */
function triggerOf(trigger: unknown): NotificationTrigger {
  const { type, value, seconds, repeats, weekday, hour, minute } = (trigger ?? {}) as Record<string, number | string>;
  if (type === 'date') return { type, at: Number(value) };
  if (type === 'timeInterval') return { type: 'interval', seconds: Number(seconds), repeats: Boolean(repeats) };
  if (type === 'weekly') return { type, weekday: Number(weekday), hour: Number(hour), minute: Number(minute) };
  return { type: 'now' };
}

function createService(library: Library): NotificationService {
  const types = library.SchedulableTriggerInputTypes;
  const nativeTrigger = ({ trigger, channelId }: NotificationRequest): Notifications.NotificationTriggerInput => {
    switch (trigger.type) {
      case 'now':
        return channelId ? { channelId } : null;
      case 'date':
        return { type: types.DATE, date: trigger.at, channelId };
      case 'interval':
        return { type: types.TIME_INTERVAL, seconds: trigger.seconds, repeats: trigger.repeats, channelId };
      case 'weekly':
        return {
          type: types.WEEKLY,
          weekday: trigger.weekday,
          hour: trigger.hour,
          minute: trigger.minute,
          channelId,
        };
    }
  };
  const tapOf = (response: Notifications.NotificationResponse): NotificationTap => ({
    notification: shownOf(response.notification),
    actionIdentifier:
      response.actionIdentifier === library.DEFAULT_ACTION_IDENTIFIER ? 'default' : response.actionIdentifier,
  });

  return {
    pushToken: async (projectId) => (await library.getExpoPushTokenAsync({ projectId })).data || null,
    async giveUpPushToken() {
      // Otherwise the library tells the push service of the phone's next address by itself.
      await library.setAutoServerRegistrationEnabledAsync(false);
      await library.unregisterForNotificationsAsync();
    },
    post: (request) =>
      library.scheduleNotificationAsync({
        identifier: request.identifier,
        content: request.content,
        trigger: nativeTrigger(request),
      }),
    scheduled: async () =>
      (await library.getAllScheduledNotificationsAsync()).map(({ identifier, content, trigger }) => ({
        identifier,
        content: contentOf(content),
        trigger: triggerOf(trigger),
      })),
    shown: async () => (await library.getPresentedNotificationsAsync()).map(shownOf),
    cancel: (identifier) => library.cancelScheduledNotificationAsync(identifier),
    dismiss: (identifier) => library.dismissNotificationAsync(identifier),
    async setChannel(id, { isPrivate, ...channel }) {
      await library.setNotificationChannelAsync(id, {
        ...channel,
        importance: library.AndroidImportance.HIGH,
        ...(isPrivate && { lockscreenVisibility: library.AndroidNotificationVisibility.PRIVATE }),
      });
    },
    async setCategory(id, buttons) {
      await library.setNotificationCategoryAsync(
        id,
        buttons.map(({ identifier, title, isDestructive, isAuthenticationRequired, opensApp }) => ({
          identifier,
          buttonTitle: title,
          options: { isDestructive, isAuthenticationRequired, opensAppToForeground: opensApp },
        })),
      );
    },
    async setBadge(count) {
      await library.setBadgeCountAsync(count);
    },
    setForegroundRule(rule) {
      library.setNotificationHandler({
        async handleNotification(notification) {
          const { banner, list, sound, badge } = await rule(shownOf(notification));
          return { shouldShowBanner: banner, shouldShowList: list, shouldPlaySound: sound, shouldSetBadge: badge };
        },
      });
    },
    onReceived(listener) {
      const subscription = library.addNotificationReceivedListener((received) => listener(shownOf(received)));
      return () => subscription.remove();
    },
    onTapped(listener) {
      const subscription = library.addNotificationResponseReceivedListener((response) => listener(tapOf(response)));
      return () => subscription.remove();
    },
    async launchTap() {
      const response = await library.getLastNotificationResponseAsync();
      return response && tapOf(response);
    },
    forgetLaunchTap: () => library.clearLastNotificationResponseAsync(),
  };
}

let service: NotificationService | null | undefined;

export const notifications: NotificationsPort = {
  service() {
    if (service === undefined) {
      try {
        service = createService(require('expo-notifications') as Library);
      } catch {
        service = null;
      }
    }
    return service;
  },
};
