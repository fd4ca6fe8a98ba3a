import { permissions } from '#platform/permissions';
import { getAutoCheckinRolloutGateSnapshotSeed } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { reliabilityRolloutGateService } from '@/services/foundation/reliabilityRolloutGateService';
import { pushNotificationService } from '@/services/notifications/pushNotificationService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { createChain } from '@/utils/async';
import { type TimerHandle, timers } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import { canRetainNativeRuntimeDuringHydration } from '../seamlessRuntimeConfig';
import { type SeamlessTrackingCallbacks, seamlessTracking } from '../seamlessTimeTracking';
import { type Evaluation, evaluate, nativeRuntimeConfigSignature } from './evaluation';
import { isAutomatic, type NativeRuntime } from './nativeConfig';
import { describeNativeRuntime } from './nativeRuntime';
import { isSameTrackingOwner, readTrackingOwner } from './owner';
import { type CoreAnswer, tellCore } from './tellCore';
import { CORE_TIMING, geofenceCandidatePolicy } from './timing';
import { toldToCore } from './toldToCore';
import type { SeamlessScopeState } from './types';

export interface InitialiserHost {
  /** As of now. */
  evaluation(): Evaluation;
  createCallbacks(evaluation: Evaluation): SeamlessTrackingCallbacks;
  initialised(): void;
  updateScope(change: Partial<SeamlessScopeState>): void;
}

const RETRY_MS = 5000;
/** A visit that the core still has to see to its end may last all day. */
const VISIT_RETRY_MS = 60_000;
const NATIVE_LIMIT_MS = 10_000;
export const NOT_LOADED = 'Configurarea nu s-a încărcat';
const NO_SITES = 'Nu ai locații pentru Orvanta. Anunță administratorul.';

/** There is one native core: whoever tracks in this process configures it in turn. */
const inTurn = createChain();

const liveInitialisers = new Set<TrackingInitialiser>();

/** Whether something in this process keeps the native core configured. */
export function isCoreLookedAfter(): boolean {
  return liveInitialisers.size > 0;
}

/** Has the native core told everything anew, where something else has changed what it goes by. */
export function configureNativeCoreAgain(): void {
  for (const initialiser of liveInitialisers) initialiser.repeat();
}

/** What the present run is about has changed under it. */
class Outdated extends Error {}

/** The native core has not taken over everything. */
class Incomplete extends Error {
  constructor(readonly retryMs: number) {
    super();
  }
}

/** Configures the native core, one run at a time: what changes during a run is taken up by one more run after it. */
export class TrackingInitialiser {
  private liveRun: object | null = null;
  private isQueued = false;
  private retry: TimerHandle | null = null;
  private lastPushWorker: string | null = null;

  constructor(private readonly host: InitialiserHost) {}

  /** Answers the stop: a run under way then goes no further than its next step. */
  start(): () => void {
    const run = {};
    this.liveRun = run;
    liveInitialisers.add(this);
    this.queue();
    return () => {
      if (this.liveRun === run) {
        this.liveRun = null;
        liveInitialisers.delete(this);
      }
      timers.clearTimeout(this.retry);
    };
  }

  repeat(): void {
    this.queue();
  }

  private queue(): void {
    timers.clearTimeout(this.retry);
    if (this.isQueued) return;
    this.isQueued = true;
    void inTurn(async () => {
      this.isQueued = false;
      const run = this.liveRun;
      if (run) await this.run(() => this.liveRun === run);
    });
  }

  private async run(isLive: () => boolean): Promise<void> {
    try {
      await new Run(this.host, isLive, (workerId) => this.prepareServices(workerId)).complete();
    } catch (error) {
      if (!isLive()) return;
      if (error instanceof Outdated) {
        // Another worker comes with a start of his own; other settings of the same one may not.
        if (isSameTrackingOwner(this.host.evaluation().owner, readTrackingOwner())) this.queue();
        return;
      }
      if (!(error instanceof Incomplete)) {
        const lastError = (error instanceof Error && error.message) || 'Initialization failed';
        this.host.updateScope({ assignmentScopeStatus: 'error', lastError });
      }
      const retryMs = error instanceof Incomplete ? error.retryMs : RETRY_MS;
      this.retry = timers.setTimeout(() => this.queue(), retryMs);
    }
  }

  private async prepareServices(workerId: string): Promise<void> {
    // Answers at once while it serves this session; a sign-in or a closed tab group may have ended that.
    await pontajModeService.initialize(workerId);
    if (workerId === this.lastPushWorker) return;
    await pushNotificationService
      .initialize(() => offlineSyncService.forceSync())
      .catch((error) => console.error('[useSeamlessTracking] push init failed:', error));
    this.lastPushWorker = workerId;
  }
}

class Run {
  private evaluation: Evaluation;
  private serviceSignature = '';

  constructor(
    private readonly host: InitialiserHost,
    private readonly isLive: () => boolean,
    private readonly prepareServices: (workerId: string) => Promise<void>,
  ) {
    this.evaluation = host.evaluation();
  }

  async complete(): Promise<void> {
    const { owner } = this.evaluation;
    // Only then is it known whether the core still has to be switched on: the last worker may just have left it.
    await seamlessTracking.finishDisabling();
    this.noteServiceConfig();
    const seed = getAutoCheckinRolloutGateSnapshotSeed();
    if (seed) await reliabilityRolloutGateService.applyBuildSnapshotSeed(seed).catch(() => undefined);
    if (owner.workerId) {
      pontajModeService.setAutomationAuthority('seamless');
      await this.prepareServices(owner.workerId);
      if (!this.isLive()) throw new Outdated();
      this.evaluateAgain();
    }

    const health = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
    const native = await describeNativeRuntime(this.evaluation, health);
    await limited(seamlessTracking.initialize());
    this.assertCurrent();
    const answer = await this.configureCore(native);
    this.assertCurrent();
    this.setUpEngine(native);
    seamlessTracking.setCallbacks(this.host.createCallbacks(this.evaluation));
    await this.handOverSites(native, answer === null || answer === 'waits');
    if (!this.isLive()) return;

    this.host.initialised();
    await this.reportScope(native, answer === null);
    if (answer === 'waits') throw new Incomplete(VISIT_RETRY_MS);
    if (answer === 'failed') throw new Incomplete(RETRY_MS);
    if (answer) await toldToCore.note(this.evaluation);
  }

  private noteServiceConfig(): void {
    this.serviceSignature = nativeRuntimeConfigSignature(pontajModeService.getConfig());
  }

  private isCurrent(): boolean {
    return (
      this.isLive() &&
      isSameTrackingOwner(this.evaluation.owner, readTrackingOwner()) &&
      nativeRuntimeConfigSignature(pontajModeService.getConfig()) === this.serviceSignature
    );
  }

  private assertCurrent(): void {
    if (!this.isCurrent()) throw new Outdated();
  }

  /** By now the attendance mode service knows this worker; with a session token it knows more than any view. */
  private evaluateAgain(): void {
    const serviceConfig = pontajModeService.getConfig();
    const { owner, config } = this.evaluation;
    const inputs = { ...this.evaluation, config: owner.hasToken ? serviceConfig : config };
    this.evaluation = evaluate(inputs, serviceConfig);
    this.noteServiceConfig();
  }

  /** Null: the core goes on with what it had accepted, as nobody knows anything newer. */
  private async configureCore(native: NativeRuntime): Promise<CoreAnswer | null> {
    if (!isAttendanceCoreNativeAvailable()) return 'told';
    if (!this.mayRetain(native)) return tellCore(native, () => this.isCurrent());
    await attendanceCoreModule.refreshProviderRuntime({ reason: 'runtime_config_unavailable' }).catch(() => undefined);
    return null;
  }

  private mayRetain({ owner, runtime, scope, mode, health }: NativeRuntime): boolean {
    const { assignment, config } = this.evaluation;
    const isEmpty =
      assignment.isConfirmedEmpty ||
      scope.confirmedEmptySource !== null ||
      config?.assignmentScopeEmpty === true ||
      pontajModeService.getConfig().assignmentScopeEmpty;
    return canRetainNativeRuntimeDuringHydration({
      unavailableForOwner: pontajModeService.isRuntimeConfigUnavailableFor(owner),
      owner,
      captureScope: health?.captureScope,
      consentEnabled: owner.hasConsent,
      confirmedEmpty: isEmpty,
      privacyPolicy: runtime.privacyPolicy,
      privacyDutyStop: runtime.privacyDutyStop,
      mode,
    });
  }

  private setUpEngine({ mode, lifecycle, runtime }: NativeRuntime): void {
    const { schedule } = this.evaluation.bootstrap;
    const isManual = lifecycle?.kind === 'manual_only' || !isAutomatic(mode, lifecycle);
    seamlessTracking.setPontajMode(isManual ? 'manual' : mode);
    seamlessTracking.setAutomationLifecycle(lifecycle);
    const { outsideScheduleBehavior } = runtime;
    seamlessTracking.setRuntimeProfile({ ...CORE_TIMING, geofenceCandidatePolicy, outsideScheduleBehavior });
    seamlessTracking.setNativeTimingAuthorityEnabled(isMobileNativeAttendanceAuthorityActive());
    pontajModeService.setSeamlessTrackingRef(seamlessTracking);
    pontajModeService.setAutomationAuthority('seamless');
    seamlessTracking.setWorkerSchedule(schedule);
    pontajModeService.setWorkerSchedule(schedule ?? null);
  }

  private async handOverSites({ scope, assignmentScopeStatus }: NativeRuntime, isRetained: boolean): Promise<void> {
    const { sites, ...labels } = scope;
    const isLoading = assignmentScopeStatus === 'loading';
    await limited(
      seamlessTracking.setWorkSites(sites, {
        ...labels,
        retainAcceptedNativeRuntime: isRetained,
        transientLoading: isLoading,
        preserveExistingOnEmpty: isLoading,
        assignmentScopeStatus,
      }),
    );
  }

  private async reportScope({ scope, mode, assignmentScopeStatus }: NativeRuntime, isRetained: boolean): Promise<void> {
    const { sites, ...labels } = scope;
    const hasLocationPermission = await isGranted('locationForeground');
    const hasBackgroundPermission = await isGranted('locationBackground');
    if (!this.isLive()) return;
    const isEmpty = assignmentScopeStatus === 'empty';
    this.host.updateScope({
      ...labels,
      hasLocationPermission,
      hasBackgroundPermission,
      configLoaded: !isRetained,
      sitesCount: sites.length,
      runtimeWorksitesCount: sites.length,
      pontajMode: mode,
      assignmentScopeStatus,
      assignmentScopeEmpty: isEmpty,
      assignmentScopeCount: this.evaluation.assignment.count,
      lastError: isRetained ? NOT_LOADED : isEmpty ? NO_SITES : null,
    });
  }
}

/** A core that never answers must not keep the next worker waiting. */
function limited<T>(work: Promise<T>): Promise<T> {
  return withTimeLimit(work, NATIVE_LIMIT_MS, 'attendance_core_silent');
}

async function isGranted(name: 'locationForeground' | 'locationBackground'): Promise<boolean> {
  const answer = await permissions.get(name).catch(() => null);
  return answer === null || answer.status === 'granted';
}
