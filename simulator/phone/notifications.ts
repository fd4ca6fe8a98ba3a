/*
 * Plays the phone's notification tray. A request is delivered at once or kept with a due time, and
 * a single alarm stands for the earliest of those; `deliverDue` sends out what is due, moves
 * repeats on and sets the alarm anew, at the start, when the wall clock is changed and when the
 * schedule is added to or cancelled from. Delivery checks the permission, then asks the
 * application's own rule if it is in front, and records the outcome in tray and badge. A tap
 * leaves the tray, is kept as the launch tap and is told to a screen that is there.
 */
import type {
  ForegroundPresentation,
  NotificationRequest,
  NotificationService,
  NotificationTap,
  NotificationTrigger,
  ShownNotification,
} from '@/platform/notifications/notifications.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaWallTime } from '@/utils/romaniaDay';
import type { ApplicationHost } from './applicationHost';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import type { SimulatedTime } from './time';

type Channel = Parameters<NotificationService['setChannel']>[1];
type Buttons = Parameters<NotificationService['setCategory']>[1];

export interface TrayNotification extends ShownNotification {
  channelId?: string;
}

interface Scheduled extends NotificationRequest {
  identifier: string;
  /** By the phone's wall clock. */
  dueAt: number;
}

interface TrayState {
  shown: TrayNotification[];
  scheduled: Scheduled[];
  channels: Record<string, Channel>;
  categories: Record<string, Buttons>;
  badge: number;
  launchTap: NotificationTap | null;
  /** No JavaScript was there to hear it: each that starts in the same process finds it, until one has it forgotten. */
  isTapWaiting?: boolean;
  isPushGivenUp: boolean;
}

const NOT_PRESENTED: ForegroundPresentation = { banner: false, list: false, sound: false, badge: false };
/** The phone does not wait longer for the application's own rule. */
const RULE_LIMIT_MS = 3_000;

/**
 * The result is a wall clock instant. A 'date' is handed back even if it has passed, and the
 * caller decides what becomes of it; a weekly one always lies after `after`.
 */
function nextDueAt(trigger: NotificationTrigger, after: number): number {
  if (trigger.type === 'now') return after;
  if (trigger.type === 'date') return trigger.at;
  if (trigger.type === 'interval') return after + trigger.seconds * 1_000;
  // The simulated phone is set to Romania's time.
  const { dateKey, weekday } = toRomaniaWallTime(after);
  // Built from a calendar day and an hour, not by adding spans of 24 hours, so the notice keeps
  // its hour when summer time begins or ends.
  const dueIn = (days: number) => romaniaWallTimeToInstant(addDaysToKey(dateKey, days), trigger.hour, trigger.minute);
  // The trigger counts weekdays from 1 and `weekday` from 0. With a trigger of 2 on a day numbered
  // 3, (2 - 1 - 3 + 7) % 7 gives 5 days ahead; 0 means today.
  const days = (trigger.weekday - 1 - weekday + 7) % 7;
  // Today's hour counts as passed even at the very instant. Otherwise a repeat that fired exactly
  // on time would be due again at once.
  return dueIn(days) > after ? dueIn(days) : dueIn(days + 7);
}

const repeats = (trigger: NotificationTrigger) =>
  trigger.type === 'weekly' || (trigger.type === 'interval' && trigger.repeats);

/** The notification tray, with what is scheduled for it; both outlive the application. */
export function createNotifications(
  keep: Keep,
  time: SimulatedTime,
  permissions: Permissions,
  host: ApplicationHost,
  application: { isInFront: boolean; bringToFront(): void },
  isConnected: () => boolean,
) {
  const kept = keep<TrayState>('notifications', {
    shown: [],
    scheduled: [],
    channels: {},
    categories: {},
    badge: 0,
    launchTap: null,
    isPushGivenUp: false,
  });
  let alarm: object | null = null;
  let lastIdentifier = 0;
  const heard: TrayNotification[] = [];

  // Behind other applications everything is presented. In front the application decides, and an
  // answer that fails, or is late by simulated time, counts as presenting nothing.
  const presentation = async (notification: ShownNotification): Promise<ForegroundPresentation> => {
    if (!application.isInFront) return { banner: true, list: true, sound: true, badge: true };
    let limit: object | null = null;
    const late = new Promise<ForegroundPresentation>((answer) => {
      limit = time.setTimeout(() => answer(NOT_PRESENTED), RULE_LIMIT_MS);
    });
    const asked = host.ask('presentNotification', notification).catch(() => NOT_PRESENTED);
    return Promise.race([asked, late]).finally(() => time.clearTimeout(limit));
  };
  const deliver = async ({ identifier, content, channelId }: NotificationRequest & { identifier: string }) => {
    // Without the permission the notice vanishes without a trace, not even in `heard`. A repeating
    // entry still goes on, since `deliverDue` has moved it before this is called.
    if (permissions.read('notifications').status !== 'granted') return;
    const notification: TrayNotification = { identifier, content, deliveredAt: time.wallClock(), channelId };
    const { banner, list, sound, badge } = await presentation(notification);
    if (banner || sound) heard.push(notification);
    // Read after the wait for the application's rule, so that notices which came or were dismissed
    // meanwhile are neither lost nor revived. One with the same identifier is replaced and moves
    // to the end.
    const others = kept.value.shown.filter((shown) => shown.identifier !== identifier);
    if (banner || list) kept.change({ shown: [...others, notification] });
    if (badge && content.badge !== undefined) kept.change({ badge: content.badge });
    if (application.isInFront) host.emit('notificationReceived', notification);
  };
  const deliverDue = () => {
    time.clearTimeout(alarm);
    const now = time.wallClock();
    const due = kept.value.scheduled.filter((entry) => entry.dueAt <= now);
    if (due.length > 0) {
      // The schedule is changed before anything is delivered. A second call, while a delivery
      // still waits for its answer, then no longer finds the same entries due.
      kept.change({
        scheduled: kept.value.scheduled.flatMap((entry) => {
          if (entry.dueAt > now) return [entry];
          // Counted from now and not from the missed date, so turns that were missed are not made
          // up for one by one: an hourly entry due at 10:00 but found at 13:20 is delivered once
          // and comes next at 14:20.
          return repeats(entry.trigger) ? [{ ...entry, dueAt: nextDueAt(entry.trigger, now) }] : [];
        }),
      });
    }
    for (const entry of due) void deliver(entry);
    // The minimum of an empty schedule is Infinity, and then no alarm is set.
    const next = Math.min(...kept.value.scheduled.map((entry) => entry.dueAt));
    alarm = Number.isFinite(next) ? time.setTimeout(deliverDue, next - now) : null;
  };
  time.onWallClockChange(deliverDue);
  // Catches up with kept entries that fell due before this start, and sets the first alarm.
  deliverDue();

  const service: PhoneServices['notifications'] = {
    async pushToken() {
      kept.change({ isPushGivenUp: false });
      return 'ExponentPushToken[simulated-phone]';
    },
    async giveUpPushToken() {
      if (!isConnected()) throw new Error('Unregistering for notifications failed: SERVICE_NOT_AVAILABLE');
      kept.change({ isPushGivenUp: true });
    },
    async post(request) {
      lastIdentifier += 1;
      // The counter starts from zero with each new tray while the schedule is kept, so the time in
      // the name tells the identifiers of different starts apart.
      const identifier = request.identifier ?? `notification-${time.now()}-${lastIdentifier}`;
      // Reusing an identifier replaces the scheduled entry, also when the new request is shown at
      // once.
      const scheduled = kept.value.scheduled.filter((entry) => entry.identifier !== identifier);
      if (request.trigger.type === 'now') {
        kept.change({ scheduled });
        await deliver({ ...request, identifier });
      } else {
        const now = time.wallClock();
        const dueAt = nextDueAt(request.trigger, now);
        // Android drops what could only have been shown in the past.
        kept.change({ scheduled: dueAt < now ? scheduled : [...scheduled, { ...request, identifier, dueAt }] });
        deliverDue();
      }
      return identifier;
    },
    scheduled: async () =>
      kept.value.scheduled.map(({ identifier, content, trigger }) => ({ identifier, content, trigger })),
    shown: async () => kept.value.shown,
    async cancel(identifier) {
      kept.change({ scheduled: kept.value.scheduled.filter((entry) => entry.identifier !== identifier) });
      deliverDue();
    },
    async dismiss(identifier) {
      kept.change({ shown: kept.value.shown.filter((entry) => entry.identifier !== identifier) });
    },
    async setChannel(id, channel) {
      kept.change({ channels: { ...kept.value.channels, [id]: channel } });
    },
    async setCategory(id, buttons) {
      kept.change({ categories: { ...kept.value.categories, [id]: buttons } });
    },
    async setBadge(badge) {
      kept.change({ badge });
    },
    launchTap: async () => kept.value.launchTap,
    async forgetLaunchTap() {
      kept.change({ launchTap: null });
    },
  };

  return {
    service,
    screenEnded(isProcessOver: boolean) {
      const { launchTap, isTapWaiting } = kept.value;
      // A tap that a screen was there to hear goes with that screen; a waiting one is dropped here
      // only when the process is over.
      if (launchTap && (isProcessOver || !isTapWaiting)) kept.change({ launchTap: null });
    },
    switchOff: () => time.clearTimeout(alarm),
    deliver,
    control: {
      state: () => kept.value,
      /** What its worker could not miss since it was switched on, whatever became of it. */
      heard: () => [...heard],
      /** Taps a notice in the tray, or one of its buttons. */
      tap(identifier: string, actionIdentifier = 'default') {
        const notification = kept.value.shown.find((entry) => entry.identifier === identifier);
        if (!notification) throw new Error(`No notification "${identifier}" in the tray`);
        const tap: NotificationTap = { notification, actionIdentifier };
        const buttons = kept.value.categories[notification.content.categoryIdentifier ?? ''] ?? [];
        // An action that is not among the category's buttons, such as the default tap on the
        // notice itself, opens the application, and so does a button that does not say.
        const opensApp = buttons.find(({ identifier: name }) => name === actionIdentifier)?.opensApp ?? true;
        kept.change({
          shown: kept.value.shown.filter((entry) => entry !== notification),
          // The phone keeps the latest tap, also one that the application was there to hear.
          launchTap: tap,
          isTapWaiting: !host.hasScreen,
        });
        if (host.hasScreen) host.emit('notificationTapped', tap);
        if (opensApp) application.bringToFront();
      },
      dismiss: service.dismiss,
    },
  };
}
