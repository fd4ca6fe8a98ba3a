/*
 * Holds the state of the attendance screen in a store and carries out the worker's check-in and
 * check-out. While the screen is shown, the session service, the sync service, the native core,
 * the application state and the change of day each bring news, which reaches the store through one
 * method that ignores it once the view is closed. A tap goes to the native core where that has
 * authority over attendance, and otherwise to the functions in withoutCore. The core's projection
 * is not stored here: it makes the service look again at its session, and the service's
 * subscription brings the result back. The function that show returns ends the subscriptions, and
 * close ends the writing.
 */
import { createStore } from 'zustand/vanilla';
import { appState } from '#platform/appState';
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { isAttendanceCoreProjectionCleared } from '@/services/attendanceCore/module';
import {
  type IosAutoAttendanceRollout,
  isNativeAttendanceCutoverEligible,
} from '@/services/attendanceCore/platformPolicy';
import {
  type AttendanceCoreSnapshot,
  attendanceCoreSnapshotCoordinator,
} from '@/services/attendanceCore/snapshotCoordinator';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { buildSyncStatusRenderSignature } from '@/services/offlineSync/syncStatusSignature';
import { consentOwner, type SessionOwner, useAuthStore } from '@/store/authStore';
import { onDayChange } from '@/utils/dayChange';
import { isWaitOver, leftOfWait, phoneTime, startWait, type TimerHandle, timers, type Wait } from '@/utils/time';
import { resolveNativeCheckInResult, resolveNativeCheckOutResult } from '../nativeAttendanceResults';
import { timeTrackingService } from '../timeTrackingService';
import type {
  ActiveSession,
  AuthoritySnapshot,
  CheckInOptions,
  CheckInResult,
  CheckOutResult,
  ServerOpenEntry,
  TimeEntry,
} from '../timeTrackingService/types';
import { type ActingView, runNativeManualCommand, warn } from './nativeManualCommand';
import { authoritySignature, sessionSignature } from './signatures';
import * as withoutCore from './withoutCore';

export interface TimeTrackingViewState {
  /** As the service holds it, whoever is signed in. */
  session: ActiveSession | null;
  /**
   * Read again whenever the service reports a session, even if the session itself is unchanged.
   */
  authority: AuthoritySnapshot;
  syncStatus: SyncStatus | null;
  todayEntries: TimeEntry[];
  weekEntries: TimeEntry[];
  /**
   * True from the start until the first initialization has run through, whether or not its steps
   * succeeded; nothing in the view sets it back.
   */
  isLoading: boolean;
  /** The held session is known. */
  hasHydratedSession: boolean;
}

export type ManualCheckInOptions = Omit<CheckInOptions, 'manualSource'> & {
  manualSource?: 'manual_no_gps' | 'mobile' | null;
};

const REFRESH_REASON = 'time_tracking_request';
/**
 * The shortest time between two settlements with the server from one view.
 */
const SERVER_RECONCILE_INTERVAL_MS = 10_000;

/**
 * Gives each view a subscriber name of its own, such as useTimeTracking:1 and useTimeTracking:2,
 * so that two open screens are told apart.
 */
let viewsMade = 0;

/** What the attendance screen shows of the worker's visit, and what he does there by hand. */
export class TimeTrackingView implements ActingView {
  readonly store = createStore<TimeTrackingViewState>(() => ({
    session: null,
    authority: timeTrackingService.getAuthoritySnapshot(),
    syncStatus: null,
    todayEntries: [],
    weekEntries: [],
    isLoading: true,
    hasHydratedSession: false,
  }));
  /**
   * Stays as it was at construction until setOwner is called. A native command compares it with
   * whoever is signed in, and refuses a tap on a screen drawn for somebody else.
   */
  owner: SessionOwner = consentOwner(useAuthStore.getState());

  private readonly subscriberId: string;
  /** Answers that arrive after the screen was closed change nothing. */
  private isAlive = true;
  private isVisible = false;
  /**
   * Kept so that showing the view again does not initialize it a second time.
   */
  private initialization: Promise<void> | null = null;
  private lastServerReconcile: { key: string; pause: Wait } | null = null;
  private nextServerReconcile: TimerHandle | undefined;

  constructor() {
    viewsMade += 1;
    this.subscriberId = `useTimeTracking:${viewsMade}`;
  }

  /** The screen is in front. Answers the end of that. */
  show(): () => void {
    this.isAlive = true;
    this.isVisible = true;
    // Visibility must be set before this, or the projection would not be refreshed. The
    // initialization pauses at its first await, so the subscriptions below are in place before it
    // asks the core for anything.
    this.initialization ??= this.initialize();
    const stops = [
      listen('Subscribe session failed', () => timeTrackingService.subscribe(this.applySession)),
      listen('Subscribe sync failed', () => offlineSyncService.subscribe(this.applySyncStatus)),
      listen('Subscribe native failed', () => this.followNativeCore()),
      listen('Subscribe application state failed', () =>
        appState.subscribe((state) => {
          if (state === 'active') this.catchUp();
        }),
      ),
      onDayChange(() => void this.refreshEntries().catch(warn('Failed to load entries'))),
    ];
    // Answers still under way may change the store after this, until close is called. The timer
    // has to go too, or a hidden screen would settle with the server later.
    return () => {
      this.isVisible = false;
      timers.clearTimeout(this.nextServerReconcile);
      for (const stop of stops) stop();
    };
  }

  close(): void {
    this.isAlive = false;
  }

  /** Whom the screen shows from now on. */
  setOwner(owner: SessionOwner): void {
    // Set before the refresh, because applying the projection reads the worker from here.
    this.owner = owner;
    void this.refreshNativeProjection().catch(() => undefined);
  }

  readonly checkIn = async (
    projectId: string,
    projectName: string,
    options: ManualCheckInOptions = {},
    serverEntry?: ServerOpenEntry | null,
  ): Promise<CheckInResult> => {
    // The worker who is signed in, who need not be the one the screen shows; the native command
    // checks that the two agree.
    const { workerId } = consentOwner(useAuthStore.getState());
    if (!workerId) return { success: false, error: 'No worker ID available' };
    if (!hasNativeAuthority()) {
      const wish = { projectId, projectName, workerId };
      return withoutCore.checkIn(this, wish, options as CheckInOptions, serverEntry);
    }
    const { manualSource: source, locationUnavailableReason } = options;
    // A check-in without GPS and without a stated reason gets the message "Manual no-GPS check-in
    // confirmed in native authority mode". A stated reason takes its place unless it is empty.
    const isWithoutGps = source === 'manual_no_gps';
    const answer = await runNativeManualCommand(
      'checkin',
      {
        ...options,
        projectId,
        projectName,
        source,
        reasonCode: isWithoutGps ? 'manual_no_gps' : 'manual_checkin_native_authority',
        reasonMessage:
          locationUnavailableReason ||
          `Manual ${isWithoutGps ? 'no-GPS ' : ''}check-in confirmed in native authority mode`,
      },
      this,
    );
    return resolveNativeCheckInResult(answer);
  };

  /** The session is the one that the worker sees. */
  readonly checkOut = async (reason?: string, session: ActiveSession | null = null): Promise<CheckOutResult> => {
    if (!hasNativeAuthority()) return withoutCore.checkOut(this, reason);
    // Works without a session as well: the site is then undefined, the command leaves it out, and
    // the core is asked to end the visit all the same.
    const answer = await runNativeManualCommand(
      'checkout',
      {
        projectId: session?.projectId,
        projectName: session?.projectName,
        reasonCode: 'manual_checkout_native_authority',
        reasonMessage: reason || 'Manual check-out confirmed in native authority mode',
      },
      this,
    );
    // The session and the present phone time are handed over for the hours: 90 minutes after the
    // check-in the result says 1.5.
    return resolveNativeCheckOutResult(answer, session, phoneTime.now());
  };

  readonly refreshEntries = async (): Promise<void> => {
    const { workerId } = this.owner;
    // Both lists are written in one change. If either cannot be loaded, neither is replaced and
    // the caller gets the error.
    const [todayEntries, weekEntries] = await Promise.all([
      timeTrackingService.getTodayEntries(workerId),
      timeTrackingService.getWeekEntries(workerId),
    ]);
    this.change({ todayEntries, weekEntries });
  };

  readonly forceSync = async (): Promise<void> => {
    await offlineSyncService.forceSync();
    await this.refreshEntries();
  };

  readonly forceReset = async (): Promise<void> => {
    await timeTrackingService.forceReset(true);
    await this.refreshEntries();
  };

  /** Ends only after every subscriber, this view included, has taken the new projection in. */
  readonly refreshNativeProjection = async (): Promise<void> => {
    // A hidden screen has nothing to refresh, so a command that waits for this goes on at once.
    if (!this.isVisible || !hasNativeAuthority()) return;
    const { reason } = await attendanceCoreSnapshotCoordinator.requestRefresh(REFRESH_REASON);
    // A refresh that was under way may have read the core before the worker's tap.
    if (reason !== REFRESH_REASON) await attendanceCoreSnapshotCoordinator.requestRefresh(REFRESH_REASON);
  };

  /**
   * Settles the held session with the open entry that the server shows; null when it shows none. One that had to wait for
   * another visit is settled when that has ended.
   */
  reconcileWithServer(entry: ServerOpenEntry | null): void {
    // Without the ledger nothing tells the visit that has just ended from one that goes on.
    const hasLedger = isOfflineV2Enabled();
    const hasVisit = this.store.getState().session !== null;
    const isHeldBack = hasLedger && hasVisit;
    // For an open entry e1 the key is e1_none_true while a visit is held and e1_none_false once it
    // has ended. The new key is what lets the entry be settled again after the visit that held it
    // back.
    const key = entry ? `${entry._id}_${entry.checkOut ?? 'none'}_${isHeldBack}` : 'null';
    const last = this.lastServerReconcile;
    // A newer call replaces the one that was waiting, so an outdated entry is not settled later.
    timers.clearTimeout(this.nextServerReconcile);
    // The phone may not have been allowed to take it over yet.
    const isMissing = hasLedger && !hasVisit && entry && !entry.checkOut;
    // The same entry is not settled twice, except an open one for which the phone holds no visit:
    // that is tried again on later calls, still no sooner than the pause allows.
    if (last?.key === key && !isMissing) return;
    if (last && !isWaitOver(last.pause)) {
      const again = () => this.reconcileWithServer(entry);
      // Four seconds after the last settlement this waits the remaining six. The call then starts
      // afresh, so it judges by the session held at that time.
      this.nextServerReconcile = timers.setTimeout(again, leftOfWait(last.pause));
      return;
    }
    // Noted before the service is called, so that a call arriving while it works already finds the
    // key and the pause.
    this.lastServerReconcile = { key, pause: startWait(SERVER_RECONCILE_INTERVAL_MS) };
    timeTrackingService.reconcileWithServer(entry).catch(warn('Server reconciliation failed'));
  }

  private async initialize(): Promise<void> {
    try {
      await timeTrackingService.initialize();
      // Read directly, so the screen has the held session without waiting for the service to
      // report one. The entries and the core may take longer, and hasHydratedSession does not wait
      // for them.
      this.applySession(timeTrackingService.getActiveSession());
      this.change({ hasHydratedSession: true });
    } catch (error) {
      warn('Init failed')(error);
    }
    await this.refreshEntries().catch(warn('Failed to load entries'));
    if (hasNativeAuthority()) {
      try {
        await this.refreshNativeProjection();
      } catch (error) {
        warn('Native projection init failed')(error);
      }
    }
    // Reached after failed steps too, because each of them catches its own error; otherwise the
    // screen would go on loading without end.
    this.change({ hasHydratedSession: true, isLoading: false });
  }

  private followNativeCore(): () => void {
    // Decided when the screen is shown: if the core gains authority later, the view follows it
    // from the next show on.
    if (!hasNativeAuthority()) return () => undefined;
    // The promise lasts until the projection has been applied, which is what lets a refresh end
    // only when the view is up to date. Errors are logged here and do not reach the coordinator.
    const onSnapshot = async ({ projection, projectionError }: AttendanceCoreSnapshot) => {
      if (!this.isAlive) return;
      if (projectionError) warn('Native projection refresh failed')(projectionError);
      else await this.applyProjection(projection).catch(warn('Native projection apply failed'));
    };
    return attendanceCoreSnapshotCoordinator.subscribe({ subscriberId: this.subscriberId, onSnapshot });
  }

  /** The core knows of a change first. The service finds out what it means for the held session. */
  private async applyProjection(projection: AttendanceCoreUiProjection | null): Promise<void> {
    if (!projection) return;
    if (projection.activeSession) {
      await timeTrackingService.refreshActiveSessionFromStorage();
    } else {
      // No active session can mean an ended visit or a projection that was merely cleared, so the
      // service is told which. A null projection has already been passed over, as it says nothing
      // about the visit.
      await timeTrackingService.reconcileAfterNativeAuthorityCheckout({
        workerId: this.owner.workerId,
        nativeProjectionCleared: isAttendanceCoreProjectionCleared(projection),
      });
    }
  }

  /** Much may have happened while the application was away. */
  private catchUp(): void {
    const ignore = () => undefined;
    timeTrackingService.refreshActiveSessionFromStorage().catch(ignore);
    this.refreshEntries().catch(ignore);
    // What the core recorded meanwhile has to be in the ledger before the sync runs. If bringing
    // it over fails, the sync is left out this time.
    offlineSyncService
      .materializeAttendanceCoreOutboxToLocal(25, {
        attemptPhase: 'generic_early',
        claimOwner: 'foreground_resume',
        deferToStartupRecovery: false,
      })
      .then(() => offlineSyncService.sync())
      .catch(ignore);
    this.refreshNativeProjection().catch(ignore);
  }

  private readonly applySession = (session: ActiveSession | null): void => {
    const shown = this.store.getState();
    // Compared by signature and not by identity, so a new object with the same content does not
    // make the screen draw again.
    if (sessionSignature(session) !== sessionSignature(shown.session)) this.change({ session });
    const authority = timeTrackingService.getAuthoritySnapshot();
    if (authoritySignature(authority) !== authoritySignature(shown.authority)) this.change({ authority });
  };

  private readonly applySyncStatus = (syncStatus: SyncStatus): void => {
    const shown = this.store.getState().syncStatus;
    if (buildSyncStatusRenderSignature(syncStatus) !== buildSyncStatusRenderSignature(shown)) {
      this.change({ syncStatus });
    }
  };

  private change(state: Partial<TimeTrackingViewState>): void {
    // The one place where the view writes to its store after construction, and so the one place
    // that has to ask whether it is closed.
    if (this.isAlive) this.store.setState(state);
  }
}

/** The native core decides attendance on this phone. */
function hasNativeAuthority(): boolean {
  // Read from the configuration at each call, so a changed rollout takes effect with the next tap.
  const rollout = pontajModeService.getConfig().iosAutoAttendance as IosAutoAttendanceRollout | null;
  return isMobileNativeAttendanceAuthorityActive() && isNativeAttendanceCutoverEligible(rollout);
}

function listen(failure: string, subscribe: () => () => void): () => void {
  try {
    return subscribe();
  } catch (error) {
    warn(failure)(error);
    // An empty ending lets the caller stop all its subscriptions alike, and a source that fails
    // does not keep the others from being followed.
    return () => undefined;
  }
}
