/*
 * Connects push messages that arrive while the application runs to the work they ask for. A call
 * to initialize ends the previous listening, stores the heartbeat handler, sets the rule for what
 * the worker sees, and then listens. From then on dispatch routes each received message by the
 * type in its data. Showing and dispatching are separate decisions about the same message, so one
 * that shows nothing still does its work.
 */
import type { ForegroundPresentation, NotificationService, ShownNotification } from '#platform/notifications';
import { getNotifications } from '@/utils/notifications';
import {
  defaultMobileAgentWake,
  handleAttendanceWakeMessage,
  registerAttendanceWakeTask,
} from './attendanceWakeHandler';

type SilentPushHandler = () => Promise<unknown>;

const SILENT: ForegroundPresentation = { banner: false, list: false, sound: false, badge: false };
const SHOWN: ForegroundPresentation = { banner: true, list: true, sound: true, badge: true };
const IN_TRAY: ForegroundPresentation = { ...SHOWN, banner: false, sound: false };

/** Messages that only make the application work; the worker never sees them. */
const SILENT_TYPES: readonly unknown[] = ['heartbeat_check', 'attendance_wake', 'mobile_command_available'];

/** Push messages while the application runs. */
export class PushNotificationService {
  private silentHandler: SilentPushHandler | null = null;
  private stopListening: (() => void)[] = [];

  /** Another call replaces the handler. */
  async initialize(silentPushHandler: SilentPushHandler): Promise<void> {
    // Without a service this returns before anything is changed, so an earlier handler and its
    // listeners stay as they were.
    const service = getNotifications();
    if (!service) {
      console.warn('[PushService] Notifications are not available, push initialization is not possible');
      return;
    }
    // Otherwise a second call would leave the old listeners in place and each message would be
    // dispatched twice. It also clears the handler, so the new one has to be stored after it.
    this.destroy();
    this.silentHandler = silentPushHandler;
    service.setForegroundRule(({ content: { data } }) => {
      // Tested before the tray flag: a heartbeat_check that also carries isForTray stays silent.
      if (SILENT_TYPES.includes(data?.type)) return SILENT;
      return data?.isForTray === true ? IN_TRAY : SHOWN;
    });
    this.listen(service);
    // Comes last and its failure is only logged, because the listeners above work without the
    // background task.
    await registerAttendanceWakeTask().catch((error) => {
      console.warn('[PushService] Background wake task unavailable:', error);
    });
  }

  /** The phone goes on waking the application for its background task. */
  destroy(): void {
    for (const stop of this.stopListening) stop();
    this.stopListening = [];
    this.silentHandler = null;
  }

  private listen(service: NotificationService): void {
    this.stopListening = [
      service.onReceived((notification) => void this.dispatch(notification)),
      service.onTapped(({ notification }) => {
        console.log('[PushService] Notification tapped:', notification.content.data);
      }),
    ];
  }

  private async dispatch({ content: { data } }: ShownNotification): Promise<void> {
    const { silentHandler } = this;
    if (data?.type === 'heartbeat_check' && silentHandler) {
      console.log('[PushService] Silent push received - triggering heartbeat');
      await silentHandler().catch((error) => console.error('[PushService] Silent push handler error:', error));
    } else if (data?.type === 'mobile_command_available') {
      await defaultMobileAgentWake({ reason: data.type }).catch((error) => {
        console.error('[PushService] mobile command wake handler error:', error);
      });
    } else {
      // Takes whatever the branches above did not, including messages without data and a
      // heartbeat_check for which no handler is stored.
      await handleAttendanceWakeMessage(data);
    }
  }
}

export const pushNotificationService = new PushNotificationService();
