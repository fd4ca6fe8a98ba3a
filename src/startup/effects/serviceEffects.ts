/*
 * Starts the services that run beside the screens: evidence, consent, synchronisation,
 * notification channels, the mobile agent's storage and the clearing up after sessions that have
 * ended. Some effects run without regard to the session, others watch the session fields they
 * depend on. Most of the work is begun without being awaited, and many failures are caught on the
 * spot, so that a service in trouble does not hold up the start. Work that may finish late looks
 * at a flag of its own effect before it goes on.
 */
import { appState } from '#platform/appState';
import { mobileAgentV1SqliteClient, mobileAgentV1Store } from '@/database/mobileAgentV1';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { whenOnline } from '@/services/foundation/phoneOnline';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { logStartupError, logStartupStage, markStartupReady } from '@/services/foundation/startupCrashLogger';
import { release1MediaOutbox } from '@/services/mobileAgent/bridge';
import { giveUpPushRegistration } from '@/services/notifications/pushRegistration';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { endLeftSessions, useAuthStore } from '@/store/authStore';
import {
  dismissLegacyMaxShiftCheckoutNotifications,
  ensureNotificationChannels,
  setupBadgeResetOnForeground,
} from '@/utils/notifications';
import { type TimerHandle, timers } from '@/utils/time';
import type { StartupEffect } from './runner';

export const reportRootNavigator: StartupEffect = {
  name: 'root_navigator',
  start({ session: { isLoading, isAuthenticated } }) {
    logStartupStage('root_layout_nav_mounted', { isLoading, isAuthenticated });
    runContextService.ensureRuntimeSession('app_boot').catch(() => undefined);
    return undefined;
  },
};

/** Android may end the application at any moment after it has left the screen. */
export const keepEvidence: StartupEffect = {
  name: 'evidence',
  start: () =>
    appState.subscribe((state) => {
      // Each state other than active leads to a flush, not the background alone.
      if (state === 'active') return;
      void releaseRuntimeEvidenceService.flush('app_state_background');
      void runtimeDiagnosticsService.flush('app_state_background');
    }),
};

/** Whoever has left, or wants no automatic attendance, is not to be located because the core could not be reached once. */
export const finishTrackingStop: StartupEffect = {
  name: 'tracking_stop',
  start() {
    void seamlessTracking.finishDisabling();
    return appState.subscribe((state) => {
      // A stop that could not be finished at the start gets another try whenever the application
      // comes to the front.
      if (state === 'active') void seamlessTracking.finishDisabling();
    });
  },
};

export const loadConsent: StartupEffect = {
  name: 'tracking_consent',
  watches: ({ session }) => [session.isAuthenticated, session.hasTrackingConsent],
  start({ session }) {
    // Null means that the answer is not known yet. False is an answer, so it is not loaded again.
    if (session.isAuthenticated && session.hasTrackingConsent === null) {
      session.loadTrackingConsent().catch(() => undefined);
    }
    return undefined;
  },
};

/** A worker who has left is signed out at the server, too, and his messages stop, as soon as there is a network. */
export const tellWhoLeft: StartupEffect = {
  name: 'left_sessions',
  watches: ({ session }) => [session.isLoading, session.isAuthenticated, session.sessionGeneration],
  start({ session }) {
    if (session.isLoading) return undefined;
    const tell = () => {
      void endLeftSessions();
      // The condition is handed over as a function that reads the store when it is called.
      // Somebody may have signed in since this effect began, and the session captured here would
      // not show it.
      giveUpPushRegistration(() => !useAuthStore.getState().isAuthenticated).catch(() => undefined);
    };
    // The first try is made at once. The network's return and the application's coming to the
    // front each bring another.
    tell();
    const stops = [whenOnline(tell), appState.subscribe((state) => state === 'active' && tell())];
    return () => {
      for (const stop of stops) stop();
    };
  },
};

const SYNC_START_RETRY_MS = 30_000;

/** Synchronises as long as somebody is signed in. */
export const synchronise: StartupEffect = {
  name: 'synchronisation',
  watches: ({ session }) => [session.isAuthenticated],
  start({ session }) {
    if (!session.isAuthenticated) {
      offlineSyncService.stopAutoSync();
      return undefined;
    }
    let isStopped = false;
    let retry: TimerHandle | null = null;
    const start = async () => {
      // In a process that the background has begun the first pass may be hours old, and the screens tell of then.
      const wasStarted = offlineSyncService.initialized;
      await offlineSyncService.initialize();
      // The worker may have signed out while the service was being initialised. Going on would
      // switch the synchronisation on again after the sign-out had stopped it.
      if (isStopped) return;
      offlineSyncService.startAutoSync();
      // wasStarted has to be read before initialize, which may itself set the flag. Only a service
      // that was running already, and is no longer up to date, gets an extra pass here.
      if (wasStarted && !(await offlineSyncService.isUpToDate())) await offlineSyncService.sync();
      // initialize can return with the service still not initialised. The whole of start is then
      // gone through again 30 seconds later, with a new look at isStopped.
      if (!offlineSyncService.initialized) retry = timers.setTimeout(start, SYNC_START_RETRY_MS);
    };
    start().catch(() => undefined);
    // This ends a start or a retry that is still under way, but not the synchronisation itself.
    // That is stopped by the next start, when it finds nobody signed in.
    return () => {
      isStopped = true;
      timers.clearTimeout(retry);
    };
  },
};

/**
 * The setup function serves as the start itself, so what it returns is what ends the effect.
 */
export const resetBadge: StartupEffect = { name: 'badge', start: setupBadgeResetOnForeground };

export const createNotificationChannels: StartupEffect = {
  name: 'notification_channels',
  start() {
    ensureNotificationChannels().catch(() => undefined);
    return undefined;
  },
};

/** Attendance does not depend on it: a failure is only noted, and the store's next use tries again. */
export const openMobileAgentStorage: StartupEffect = {
  name: 'mobile_agent_storage',
  start() {
    const open = async () => {
      await mobileAgentV1SqliteClient.initialize();
      const { dbSchemaVersion, pendingCommands, deadLetterCommands, pendingReceipts, deadLetterReceipts } =
        await mobileAgentV1Store.getHealth();
      const counts = { pendingCommands, deadLetterCommands, pendingReceipts, deadLetterReceipts };
      logStartupStage('mobile_agent_encrypted_storage_ready', { dbSchemaVersion, ...counts });
      // This comes after the storage has been opened and its health read. A failure here reaches
      // the same catch, so the log can show the storage as ready and then a failure.
      await release1MediaOutbox().finishBegunCaptures();
    };
    open().catch((error) => logStartupError('mobile_agent_encrypted_storage_failed', error));
    return undefined;
  },
};

export const dismissStaleCheckouts: StartupEffect = {
  name: 'stale_checkouts',
  start() {
    let isStopped = false;
    const dismiss = async () => {
      const projection = await attendanceCoreModule.getUiProjection();
      // With the core unavailable, the projection cannot tell whether a shift is running, so the
      // notices stay as they are.
      if (isStopped || projection?.blockingReasonCode === 'attendance_core_unavailable') return;
      // Without a projection or an active session nothing is dismissed. There is no second look,
      // as the effect watches nothing.
      if (projection?.activeSession) await dismissLegacyMaxShiftCheckoutNotifications();
    };
    dismiss().catch(() => undefined);
    return () => {
      isStopped = true;
    };
  },
};

export const markReady: StartupEffect = {
  name: 'ready',
  watches: ({ session }) => [session.isLoading],
  start({ session }) {
    // The application does not count as ready while the session is still being loaded. The end of
    // loading changes the watched value and brings the effect here again.
    if (session.isLoading) return undefined;
    logStartupStage('root_layout_ready_to_render_stack');
    markStartupReady();
    return undefined;
  },
};
