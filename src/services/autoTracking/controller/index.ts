import { isOfflineV2Enabled } from '@/config/featureFlags';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { findActivitySensing } from '@/services/timeTracking/timeTrackingService/partners';
import { attempt } from '@/utils/attempt';
import { type Effect, Effects } from '@/utils/effects';
import { errorText } from '@/utils/errorText';
import { timers } from '@/utils/time';
import { compactAttendanceAsyncStorage } from '../attendanceStorageCompaction';
import { seamlessTracking } from '../seamlessTimeTracking';
import { type CallbackHost, createSeamlessCallbacks } from './callbacks';
import { ClassificationForwarding } from './classificationForwarding';
import { configurationTriggers, type Evaluation, evaluate } from './evaluation';
import { NOT_LOADED, TrackingInitialiser } from './initialise';
import { TrackingStatus } from './status';
import type { TrackingInputs } from './types';

export { followOfficeWhenClosed } from './closedApplication';
export { configureNativeCoreAgain } from './initialise';
export { readTrackingOwner } from './owner';
export type { SeamlessTrackingView } from './status';
export type * from './types';

const HEALTH_REFRESH_MS = 20_000;

let controllers = 0;

/**
 * Runs while a worker is signed in: keeps the native core configured with his sites, hours and settings, takes its
 * decisions into the ledger, and tells how well all of it works. It records no attendance by itself.
 */
export class SeamlessTrackingController {
  private evaluation: Evaluation | null = null;
  private readonly forwarding = new ClassificationForwarding();
  private readonly status: TrackingStatus;
  private readonly initialiser: TrackingInitialiser;
  private readonly steps: Effects<Evaluation>;

  constructor() {
    controllers += 1;
    const status = new TrackingStatus(`useSeamlessTracking:${controllers}`);
    const host: CallbackHost = {
      todayEntry: () => this.evaluation?.bootstrap.todayEntry,
      refreshSeamlessState: status.refresh,
      showError: (lastError) => status.updateScope({ lastError }),
      startClassificationForwarding: this.forwarding.start,
      stopClassificationForwarding: this.forwarding.stop,
      hasLocalCheckIn: false,
      isCheckInSubmitting: false,
      isCheckOutSubmitting: false,
    };
    this.status = status;
    this.initialiser = new TrackingInitialiser({
      evaluation: () => this.evaluation!,
      createCallbacks: (evaluation) => createSeamlessCallbacks({ evaluation, host }),
      initialised: () => {
        status.isInitialized = true;
        status.refresh();
      },
      updateScope: (change) => status.updateScope(change),
    });
    this.steps = new Effects(this.listSteps(), (step, error) =>
      console.error(`[useSeamlessTracking] "${step}" failed:`, error),
    );
  }

  /** To be told of everything new that is known of the signed-in worker; the first call starts the tracking. */
  show(inputs: TrackingInputs): void {
    this.evaluation = evaluate(inputs, pontajModeService.getConfig());
    this.status.start();
    this.status.takeTodayEntry(inputs.bootstrap.todayEntry);
    this.steps.show(this.evaluation);
  }

  /** The native core goes on with what it knows. */
  stop(): void {
    this.steps.stop();
    this.status.stop();
  }

  get subscribe() {
    return this.status.subscribe;
  }

  get getView() {
    return this.status.getView;
  }

  readonly manualCheckIn = async (siteId: string): Promise<void> => {
    await seamlessTracking.manualCheckIn(siteId);
    this.status.refresh();
  };

  readonly manualCheckOut = async (): Promise<void> => {
    await seamlessTracking.manualCheckOut();
    this.status.refresh();
  };

  readonly enableTracking = async (): Promise<boolean> => {
    const isEnabled = await seamlessTracking.enable();
    this.status.refresh();
    return isEnabled;
  };

  readonly disableTracking = async (): Promise<void> => {
    await seamlessTracking.disable();
    this.status.refresh();
  };

  readonly checkLocation = () => seamlessTracking.checkCurrentLocation();

  readonly retryConfigLoad = async (): Promise<void> => {
    const { status } = this;
    try {
      await pontajModeService.refreshConfig();
      const { assignment, config } = this.evaluation ?? {};
      status.updateScope({
        configLoaded: true,
        pontajMode: pontajModeService.getConfig().mode,
        lastError: null,
        assignmentScopeStatus: assignment?.status ?? 'loading',
        assignmentScopeEmpty: config?.assignmentScopeEmpty ?? status.scope.assignmentScopeEmpty,
        assignmentScopeCount: config?.assignmentScopeCount ?? status.scope.assignmentScopeCount,
      });
    } catch (error) {
      status.updateScope({ assignmentScopeStatus: 'error', lastError: errorText(error) || NOT_LOADED });
    }
  };

  private listSteps(): Effect<Evaluation>[] {
    const { status } = this;
    return [
      { name: 'sync_status', start: () => offlineSyncService.subscribe(status.takeSyncStatus) },
      { name: 'held_session', start: () => timeTrackingService.subscribe(status.refresh) },
      {
        name: 'stored_session',
        watches: ({ owner }) => [owner.sessionGeneration, owner.workerId],
        start: () => this.takeUpStoredSession(),
      },
      { name: 'health', start: () => this.refreshHealth() },
      {
        name: 'configuration_status',
        watches: ({ assignment, runtime, config }) => [
          assignment.status,
          runtime.mode,
          config?.assignmentScopeCount,
          config?.assignmentScopeEmpty,
          config?.runtimeConfigHydration,
        ],
        start: (evaluation) => this.reflectConfiguration(evaluation),
      },
      { name: 'native_configuration', watches: configurationTriggers, start: () => this.configure() },
      { name: 'native_watch', start: () => status.native.start() },
    ];
  }

  private takeUpStoredSession(): undefined {
    if (!isOfflineV2Enabled()) return;
    compactAttendanceAsyncStorage('seamless_tracking_active_session_hydration')
      .then(() => timeTrackingService.refreshActiveSessionFromStorage())
      .then(this.status.refresh)
      .catch(() => undefined);
  }

  private refreshHealth(): () => void {
    const refresh = () => {
      seamlessTracking
        .refreshTrackingHealthStateV2()
        .then(this.status.refresh)
        .catch(() => undefined);
    };
    const interval = timers.setInterval(refresh, HEALTH_REFRESH_MS);
    return () => timers.clearInterval(interval);
  }

  private reflectConfiguration({ assignment, runtime, config }: Evaluation): undefined {
    const { scope } = this.status;
    const hydration = config?.runtimeConfigHydration;
    this.status.updateScope({
      configLoaded: hydration !== 'unavailable' && hydration !== 'unresolved',
      pontajMode: runtime.mode ?? pontajModeService.getConfig().mode,
      assignmentScopeStatus: assignment.status,
      assignmentScopeEmpty: config?.assignmentScopeEmpty ?? scope.assignmentScopeEmpty,
      assignmentScopeCount: config?.assignmentScopeCount ?? scope.assignmentScopeCount,
      lastError: scope.lastError === NOT_LOADED ? null : scope.lastError,
    });
  }

  private configure(): () => void {
    const stop = this.initialiser.start();
    return () => {
      stop();
      this.forwarding.stop();
      // An open visit goes on being sensed, whatever is configured meanwhile.
      if (!timeTrackingService.isCheckedIn()) attempt(() => findActivitySensing()?.sensorFusionService.stop());
    };
  }
}
