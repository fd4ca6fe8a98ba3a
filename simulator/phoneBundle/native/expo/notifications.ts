/*
 * Translates between the notification calls and events that JavaScript knows and the notification
 * service of the simulated phone. Calls go through the modules to the service; arrivals and taps
 * come over the link and leave as emitted events. Whether an arriving notice is shown takes a
 * question and an answer: the handler module emits the notice with a number, and the phone's
 * request waits until JavaScript calls back with that number. The last tap and the open questions
 * live in the closure of `notificationModules`, one set for each process.
 */
import type {
  NotificationContent,
  NotificationRequest,
  NotificationTap,
  NotificationTrigger,
  ShownNotification,
} from '@/platform/notifications/notifications.types';
import type { Members, Modules, Process } from '../parts';
import { codedError } from './objects';
import { permissionAnswer } from './position';

interface NativeTrigger {
  type: 'channel' | 'date' | 'timeInterval' | 'weekly';
  channelId?: string;
  timestamp: number;
  seconds: number;
  repeats: boolean;
  weekday: number;
  hour: number;
  minute: number;
}
interface Behaviour {
  shouldShowBanner: boolean;
  shouldShowList: boolean;
  shouldPlaySound: boolean;
  shouldSetBadge: boolean;
}
type Emitter = { emit(event: string, data: unknown): void };

const DEFAULT_ACTION = 'expo.modules.notifications.actions.DEFAULT';

/**
 * Null and a trigger of type 'channel' both end in the default and mean now. The channel is not
 * lost by that, because `scheduleNotificationAsync` passes `channelId` beside the trigger.
 */
function triggerOf(trigger: NativeTrigger | null): NotificationTrigger {
  switch (trigger?.type) {
    case 'date':
      return { type: 'date', at: trigger.timestamp };
    case 'timeInterval':
      return { type: 'interval', seconds: trigger.seconds, repeats: trigger.repeats };
    case 'weekly':
      return { type: 'weekly', weekday: trigger.weekday, hour: trigger.hour, minute: trigger.minute };
    default:
      return { type: 'now' };
  }
}

/** Android answers with other fields than it takes. */
function answeredTrigger(trigger: NotificationTrigger) {
  if (trigger.type === 'now') return null;
  // A date taken in as `timestamp: 5000` is kept as `at: 5000` and answered as `value: 5000`.
  // Weekly triggers have the same shape both ways and fall through to the end.
  if (trigger.type === 'date') return { type: 'date', value: trigger.at, repeats: false };
  if (trigger.type === 'interval') return { ...trigger, type: 'timeInterval' };
  return trigger;
}
/**
 * `data` is taken out of the content and travels only as JSON text; without data that text is
 * '{}'. A missing badge becomes null, while a badge of 0 stays 0.
 */
const contentOf = ({ data = {}, ...content }: NotificationContent) => ({
  ...content,
  badge: content.badge ?? null,
  dataString: JSON.stringify(data),
});
/**
 * A notice without a delivery time gets the date 0, and the trigger is null whatever had caused
 * the notice.
 */
const noticeOf = ({ identifier, content, deliveredAt }: ShownNotification) => ({
  date: deliveredAt ?? 0,
  request: { identifier, content: contentOf(content), trigger: null },
});
/**
 * Only 'default' is translated into Expo's identifier; those of other actions pass unchanged.
 */
const responseOf = ({ notification, actionIdentifier }: NotificationTap) => ({
  notification: noticeOf(notification),
  actionIdentifier: actionIdentifier === 'default' ? DEFAULT_ACTION : actionIdentifier,
});

export function notificationModules({ link, launch }: Process): Modules {
  const { notifications, permissions, application } = link.services;
  // Open questions by their number, each with the function that settles its promise. An entry
  // stays until `handleNotificationAsync` takes it out.
  const asked = new Map<string, (behaviour: Behaviour) => void>();
  // Begins with the tap that launched the application, which no listener can have heard; every
  // later tap replaces it.
  let lastTap = launch.tap;
  let lastQuestion = 0;

  const ExpoNotificationsEmitter: Members = {
    getLastNotificationResponse: () => lastTap && responseOf(lastTap),
    clearLastNotificationResponse() {
      lastTap = null;
      void notifications.forgetLaunchTap();
    },
    // Runs when the registry prepares the module, so the link is followed only after JavaScript
    // has first asked for it. Arrow functions keep `this` on the module that emits.
    created(this: Emitter) {
      link.on('notificationReceived', (notice) => this.emit('onDidReceiveNotification', noticeOf(notice)));
      link.on('notificationTapped', (tap) => {
        // Stored before the event goes out, so that a listener asking for the last response
        // already gets this tap.
        lastTap = tap;
        this.emit('onDidReceiveNotificationResponse', responseOf(tap));
      });
    },
  };
  const ExpoNotificationsHandlerModule: Members = {
    created(this: Emitter) {
      link.answer('presentNotification', async (notice) => {
        lastQuestion += 1;
        const id = String(lastQuestion);
        // A promise runs its function at once, so the entry exists before the event below. `emit`
        // calls its listeners synchronously, and one that answers straight away must find its
        // question.
        const behaviour = new Promise<Behaviour>((decide) => asked.set(id, decide));
        this.emit('onHandleNotification', { id, notification: noticeOf(notice) });
        const { shouldShowBanner, shouldShowList, shouldPlaySound, shouldSetBadge } = await behaviour;
        return { banner: shouldShowBanner, list: shouldShowList, sound: shouldPlaySound, badge: shouldSetBadge };
      });
    },
    async handleNotificationAsync(id: string, behaviour: Behaviour) {
      const decide = asked.get(id);
      // The first answer removes the question, so a second one with the same id is refused like an
      // unknown id.
      asked.delete(id);
      if (!decide) throw codedError('ERR_NOTIFICATION_HANDLED', `Failed to handle notification ${id}`);
      decide(behaviour);
    },
  };

  return {
    ExpoNotificationsEmitter,
    ExpoNotificationsHandlerModule,
    ExpoNotificationPermissionsModule: {
      async getPermissionsAsync() {
        const answer = await permissions.get('notifications');
        // The library asks whether notices would be shown, also before the worker has been asked.
        return permissionAnswer(answer.status === 'undetermined' ? { ...answer, status: 'denied' } : answer);
      },
      requestPermissionsAsync: async () => permissionAnswer(await permissions.request('notifications')),
    },
    ExpoNotificationPresenter: {
      getPresentedNotificationsAsync: async () => (await notifications.shown()).map(noticeOf),
      dismissNotificationAsync: (identifier: string) => notifications.dismiss(identifier),
    },
    ExpoNotificationScheduler: {
      getAllScheduledNotificationsAsync: async () =>
        (await notifications.scheduled()).map(({ identifier, content, trigger }) => ({
          identifier,
          content: contentOf(content),
          trigger: answeredTrigger(trigger),
        })),
      scheduleNotificationAsync(identifier: string, content: NotificationContent, trigger: NativeTrigger | null) {
        const request: NotificationRequest = { identifier, content, trigger: triggerOf(trigger) };
        return notifications.post({ ...request, channelId: trigger?.channelId });
      },
      cancelScheduledNotificationAsync: (identifier: string) => notifications.cancel(identifier),
    },
    ExpoNotificationChannelManager: {
      setNotificationChannelAsync: (id: string, channel: { name: string }) => notifications.setChannel(id, channel),
    },
    ExpoNotificationCategoriesModule: {
      // `buttonTitle` becomes `title`. An action without options passes `opensApp` as undefined,
      // not as false.
      setNotificationCategoryAsync: (
        id: string,
        actions: { identifier: string; buttonTitle: string; options?: { opensAppToForeground?: boolean } }[],
      ) =>
        notifications.setCategory(
          id,
          actions.map(({ identifier, buttonTitle, options }) => ({
            identifier,
            title: buttonTitle,
            opensApp: options?.opensAppToForeground,
          })),
        ),
    },
    ExpoNotificationChannelGroupManager: {},
    ExpoBadgeModule: { setBadgeCountAsync: (count: number) => notifications.setBadge(count) },
    ExpoBackgroundNotificationTasksModule: {
      registerTaskAsync: (name: string) => application.registerPushTask(name),
    },
    ExpoTopicSubscriptionModule: {},
    ExpoPushTokenManager: {
      getDevicePushTokenAsync: () => notifications.pushToken(),
      unregisterForNotificationsAsync: () => notifications.giveUpPushToken(),
    },
    NotificationsServerRegistrationModule: {
      getInstallationIdAsync: async () => 'simulated-phone',
      // No registration is kept: the answer stays null whatever `setRegistrationInfoAsync` was
      // given.
      getRegistrationInfoAsync: async () => null,
      setRegistrationInfoAsync: async () => undefined,
    },
  };
}
