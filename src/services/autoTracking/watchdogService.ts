/*
 * Looks at start, on each change of application state to active and on a timer whether automatic
 * attendance can still do its work. A run passes through runChecks(), which lets no two overlap,
 * into check(). With an open visit that looks at location permissions and motion sensors side by
 * side, then at the length of the shift, and in the end at background sync; without one only the
 * sync is looked at. The permission verdict is remembered and pushed to subscribers. Checks
 * compare a stop counter after their waits, so stop() may be called while one is still running.
 */
import { appState } from '#platform/appState';
import type { AttendanceCoreHealthSnapshot } from '#platform/attendanceCore';
import { device } from '#platform/device';
import { offlineDb } from '@/database/asyncStorageDb';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { isHealthUnknown } from '@/services/attendanceCore/blockedState';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { toastService } from '@/services/feedback/toastService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { reportFailure } from '@/services/offlineSync/reporting';
import { longestShiftMs } from '@/services/sessionAuthority/forgottenVisit';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { readKiosk } from '@/store/openKiosk';
import { readSignedInWorker } from '@/store/signedIn';
import { PartnerRegistry } from '@/utils/partners';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { seamlessTracking } from './seamlessTimeTracking';

/** The motion sensors that follow an open visit. */
export interface WatchedSensing {
  masterTrackingService: {
    /**
     * The checkInTime here is the last resort for measuring a shift, after the session and the
     * tracking engine.
     */
    getState(): { isCheckedIn: boolean; checkInTime?: number | null; sensorFusionActive: boolean };
    isSensorFusionActive(): boolean;
  };
  activityCollectionService: { isSensorFusionActive(): boolean };
  sensorFusionService: { start(): Promise<unknown> };
}

type GpsPermissionListener = (isLost: boolean) => void;
type Permission = 'granted' | 'blocked';

/**
 * Five minutes. A return to the front triggers a check sooner.
 */
const CHECK_PERIOD_MS = 300_000;
const TOAST_MS = 10_000;

/** Handed over at the start of the application; a phone that senses nothing has none. */
const sensing = new PartnerRegistry<WatchedSensing>();

/**
 * Only the registering half leaves this module; looking partners up stays private to it.
 */
export const { register: registerWatchedSensing } = sensing;

/**
 * Looks every few minutes whether automatic attendance can still work, and tells the worker when it cannot.
 * It never checks anybody in or out.
 */
export class WatchdogService {
  private isRunning = false;
  /**
   * Cleared by the run that set it, or by stop() if that comes first.
   */
  private isChecking = false;
  /** Grows with each stop: a check that outlives it ends without a word. */
  private stops = 0;
  private intervalId: TimerHandle | null = null;
  private stopFollowingAppState: (() => void) | null = null;
  /**
   * Holds the last certain verdict. A check that learns nothing about permissions leaves it as it
   * was.
   */
  private gpsPermissionLost = false;
  /**
   * Being a set, it holds a listener that subscribes twice only once, and the first unsubscribe
   * removes it altogether.
   */
  private readonly gpsPermissionSubscribers = new Set<GpsPermissionListener>();

  isGpsPermissionLost(): boolean {
    return this.gpsPermissionLost;
  }

  /** The listener hears how it stands at once, and then after each check that finds a permission missing or back. */
  subscribeGpsPermission(listener: GpsPermissionListener): () => void {
    this.gpsPermissionSubscribers.add(listener);
    listener(this.gpsPermissionLost);
    return () => {
      this.gpsPermissionSubscribers.delete(listener);
    };
  }

  start(): void {
    // A second start would overwrite the timer handle, and the first timer could then no longer be
    // cleared.
    if (this.isRunning) return;
    this.isRunning = true;
    const checkInFront = () => {
      if (appState.current() === 'active') void this.runChecks();
    };
    this.stopFollowingAppState = appState.subscribe(checkInFront);
    this.intervalId = timers.setInterval(checkInFront, CHECK_PERIOD_MS);
    // The first check neither waits for the timer nor asks whether the application is in front.
    void this.runChecks();
  }

  stop(): void {
    this.stops += 1;
    this.isRunning = false;
    // Released here because the interrupted run will not do it. A start() right after this can
    // then check at once.
    this.isChecking = false;
    timers.clearInterval(this.intervalId);
    this.stopFollowingAppState?.();
    this.stopFollowingAppState = null;
    // Subscriptions do not survive a stop. Unsubscribing later is still allowed and does nothing.
    this.gpsPermissionSubscribers.clear();
  }

  /** Never rejects. While one runs, another is not begun. */
  async runChecks(): Promise<void> {
    if (this.isChecking) return;
    this.isChecking = true;
    // The number is copied before the first wait. A check that begins at 0 and wakes after one
    // stop() compares 0 with 1 and knows it is outdated.
    const { stops } = this;
    const isStopped = () => stops !== this.stops;
    try {
      await this.check(isStopped);
    } catch (error) {
      reportFailure(error, 'watchdogService.runChecks');
    } finally {
      // An outdated run must leave the flag alone: after a stop() and a new start() it may belong
      // to a newer check, and clearing it would let a third one run beside that.
      if (!isStopped()) this.isChecking = false;
    }
  }

  private async check(isStopped: () => boolean): Promise<void> {
    const master = sensing.find('masterTrackingService')?.getState();
    const engine = seamlessTracking.getState();
    const session = timeTrackingService.getActiveSession();
    // One source is enough. With no session and no master registered, a checkInTime in the engine
    // alone still counts as an open visit.
    const isCheckedIn = master?.isCheckedIn === true || session !== null || engine.checkInTime !== null;
    if (isCheckedIn) {
      await Promise.all([this.checkPermissions(isStopped), this.checkSensorFusion()]);
      if (isStopped()) return;
      // An existing session decides alone, even if it yields no time. Without one the engine's
      // time goes first, and the master's is used only when that is null.
      await this.checkMaxShift(session ? cameAtOf(session) : (engine.checkInTime ?? master?.checkInTime));
      if (isStopped()) return;
    }
    // Also reached without an open visit, since critical rows may still be waiting to be sent.
    await this.checkBackgroundSync(isCheckedIn);
  }

  private async checkPermissions(isStopped: () => boolean): Promise<void> {
    const health = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
    // This has to come before classify, which turns a missing answer into blocked: a failed or
    // unknown snapshot would otherwise be announced as a lost permission.
    if (isStopped() || !health || isHealthUnknown(health)) return;
    const classify = (isGranted: boolean | undefined): Permission => (isGranted === true ? 'granted' : 'blocked');
    const foreground = classify(health.permissions?.foreground);
    const background = classify(health.permissions?.background);
    if (foreground === 'granted' && background === 'granted') {
      // Good news is told only on the change from lost to granted, not with each healthy check.
      if (this.gpsPermissionLost) this.notifyGpsPermissionSubscribers(false);
      return;
    }
    // Bad news is repeated with each check, and it goes out before the exits below, so subscribers
    // hear it even where telemetry or the toast is held back.
    this.notifyGpsPermissionSubscribers(true);
    // Who checks in by hand needs none.
    if (checksInByHand()) return;
    // Not awaited, so the toast does not wait for storage. The rejection therefore has to be
    // caught here, out of reach of runChecks().
    recordPermissionLoss(foreground, background, health).catch((error) => {
      console.warn('[Watchdog] Failed to log permission telemetry:', error);
    });
    // Somebody else stands before it.
    if (readKiosk()) return;
    // The text depends on the background permission alone: blocked foreground with granted
    // background gives the first description, and both blocked gives the second.
    toastService.show({
      type: 'error',
      message: 'Permisiune GPS lipsă',
      description:
        background === 'granted'
          ? 'Permisiunea de locație a fost revocată. Pontajul GPS nu funcționează.'
          : 'Permisiunea de locație în fundal a fost revocată. Pontajul GPS nu funcționează corect.',
      duration: TOAST_MS,
    });
  }

  private notifyGpsPermissionSubscribers(isLost: boolean): void {
    // Stored before anyone is called, so a listener that asks isGpsPermissionLost() gets the new
    // answer. The loop runs over a copy, so subscribing or unsubscribing inside a listener does
    // not change the current round.
    this.gpsPermissionLost = isLost;
    for (const listener of [...this.gpsPermissionSubscribers]) listener(isLost);
  }

  /** Sensors that fell silent behind another application start again with the worker's next look at this one. */
  private async checkSensorFusion(): Promise<void> {
    // Where no sensing was registered, find() gives nothing and the method ends here, before get()
    // asks for a partner that has to exist.
    if (appState.current() !== 'active' || !sensing.find('activityCollectionService')?.isSensorFusionActive()) return;
    // A restart is due only when the two disagree: activity collection reports fusion as active
    // while the master reports it as not active.
    if (sensing.get('masterTrackingService').isSensorFusionActive()) return;
    await sensing
      .get('sensorFusionService')
      .start()
      .catch(() => undefined);
  }

  private async checkBackgroundSync(isCheckedIn: boolean): Promise<void> {
    const { isOnline, isSyncing, criticalPendingCount } = offlineSyncService.getStatus();
    const isPossible = isOnline && !isSyncing && offlineSyncService.hasUsableServerSession();
    // With nobody checked in, 0 critical rows ask for nothing and 1 is enough for a request. An
    // open visit asks even with an empty queue.
    if (!isPossible || !(isCheckedIn || criticalPendingCount > 0)) return;
    await attendanceCoreModule.requestImmediateBackgroundSync('watchdog_periodic_check').catch(() => undefined);
  }

  /** What follows from a shift that is too long, the native core decides. */
  private async checkMaxShift(cameAt: number | null | undefined): Promise<void> {
    const since = finiteOrNull(cameAt);
    if (since === null) return;
    const elapsedMs = phoneTime.now() - since;
    const maxShiftMs = await longestShiftMs();
    // The limit itself is still allowed: if it were 36000000 ms, a shift of exactly that length
    // ends here and one of 36000001 ms goes on.
    if (elapsedMs <= maxShiftMs || !isMobileNativeAttendanceAuthorityActive()) return;
    const reason = 'watchdog_max_shift';
    try {
      // The sync waits for the refresh. If the refresh fails, no sync is requested and the failure
      // is reported once.
      await attendanceCoreModule.refreshProviderRuntime({ reason, metadata: { elapsedMs, maxShiftMs } });
      await attendanceCoreModule.requestImmediateBackgroundSync(reason);
    } catch (error) {
      reportFailure(error, 'watchdogService.maxShiftTechnicalStop');
    }
  }
}

async function recordPermissionLoss(
  foreground: Permission,
  background: Permission,
  health: AttendanceCoreHealthSnapshot,
): Promise<void> {
  const owner = readSignedInWorker();
  if (!owner) return;
  // One reading serves the event, its details and the id of the queued row, so the three can be
  // matched.
  const timestamp = phoneTime.now();
  // Missing health fields get explicit values, because JSON.stringify would silently drop
  // undefined ones.
  const details: PlainRecord = {
    foreground,
    background,
    source: 'native_attendance_core_health',
    providerRuntime: health.providerRuntime ?? 'unavailable',
    providerHealthy: health.providerHealthy ?? false,
    servicesEnabled: health.servicesEnabled ?? false,
    timestamp,
  };
  const { brand, modelName } = device.hardware();
  const eventType = 'permission_revoked';
  await criticalOperationTelemetryService.captureEvent({
    operationType: 'tracking_health',
    mutation: 'tracking.permissions',
    stage: eventType,
    outcome: 'failure',
    errorCode: eventType,
    ...owner,
    metadata: details,
    timestamp,
  });
  // Queued only after the event was captured; a rejection above leaves no row behind.
  await offlineDb.queueSyncOperation('create', 'device_telemetry', `telemetry_${timestamp}`, {
    // A row that names no owner could never leave the queue.
    company_id: owner.companyId,
    worker_id: owner.workerId,
    deviceModel: [brand, modelName].filter(Boolean).join(' ') || 'unknown android device',
    osVersion: `android ${device.os().apiLevel}`,
    eventType,
    details: JSON.stringify(details),
  });
}

export const watchdogService = new WatchdogService();
