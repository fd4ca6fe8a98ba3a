/*
 * Ties the phone's notices to the life of the application and to the session. The foreground
 * handler and the push wake take no account of who is signed in. Push registration, the tray and
 * the planned shift notices return without doing anything while their session is not ready. Where
 * an effect returns a function, calling it ends the subscriptions that the effect has made.
 */
import { appState } from '#platform/appState';
import { forgetPlan, renewPlannedNotices } from '@/services/autoTracking/scheduleAlarms';
import { defaultMobileAgentWake } from '@/services/notifications/attendanceWakeHandler';
import { ensurePushRegistration } from '@/services/notifications/pushRegistration';
import { installForegroundNotificationHandler, installPushWake } from '@/services/notifications/pushWake';
import { keepTrayTrue } from '@/services/notifications/tray';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { onSessionOwnerChange } from '@/store/authStore';
import { captureSession, workerPrivateSessionKey } from '@/store/signedIn';
import type { StartupEffect } from './runner';

export const presentNotices: StartupEffect = {
  name: 'foreground_notices',
  start() {
    installForegroundNotificationHandler();
    return undefined;
  },
};

export const wakeByPush: StartupEffect = {
  name: 'push_wake',
  start: () =>
    installPushWake((type) =>
      type === 'mobile_command_available' ? defaultMobileAgentWake({ reason: type }) : offlineSyncService.sync(),
    ),
};

export const registerForPush: StartupEffect = {
  name: 'push_registration',
  watches: ({ session }) => [workerPrivateSessionKey(session)],
  start({ session }) {
    if (!workerPrivateSessionKey(session)) return undefined;
    let registeredWith: string | null = null;
    const register = async () => {
      const token = captureSession().token();
      // The token is noted after a successful registration, so a refused one is tried again when
      // the application next becomes active. A token already noted asks for nothing. As the token
      // is read anew at each call, a renewed one is registered, too.
      if (token !== registeredWith && (await ensurePushRegistration())) registeredWith = token;
    };
    void register();
    // Whoever allows notifications later does so in front of the application, on a page or in a question of the phone's.
    return appState.subscribe((state) => state === 'active' && void register());
  },
};

export const followTray: StartupEffect = {
  name: 'tray',
  watches: ({ session }) => [session.isLoading, session.workerId, workerPrivateSessionKey(session)],
  start: ({ session }) => (session.isLoading ? undefined : keepTrayTrue()),
};

/** What is planned for a shift is for the worker who is signed in, and by whether he is at work. */
export const followShiftNotices: StartupEffect = {
  name: 'shift_notices',
  watches: ({ session }) => [session.isLoading, session.trackingConsentAccepted],
  start({ session }) {
    if (session.isLoading) return undefined;
    let wasAtWork: boolean | undefined;
    const stops = [
      timeTrackingService.subscribe((visit) => {
        // The first report renews the plan even when it is null, because undefined differs from
        // both true and false. After that, going from one visit straight to another changes
        // nothing, while a check-in or a check-out renews again.
        if (wasAtWork !== (visit !== null)) void renewPlannedNotices();
        wasAtWork = visit !== null;
      }),
      onSessionOwnerChange((_, before) => {
        // Without an owner before, this is a sign-in, and there is no earlier worker's plan to
        // forget.
        if (before) void forgetPlan();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  },
};
