import type { WorkSite } from '#platform/attendanceCore';
import { crypto } from '#platform/crypto';
import { getAutoMockLocationGateOverride } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import {
  createDefaultHealthState,
  mapNativeHealthToTrackingHealth,
  type TrackingHealthStateV2,
} from '@/services/attendanceCore/trackingHealthState';
import { resolveScheduledCheckInSite, resolveWorkSiteRuntimeCandidateKey } from '@/services/attendanceCore/workSites';
import { getAppBuildFingerprint } from '@/services/foundation/buildInfo';
import type { CompleteSessionOwner } from '@/store/authStore';
import { onSessionOwnerChange, useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { classifyTrackingHealthTriage } from '@/utils/trackingHealthTriage';
import { AutomaticSwitch } from './automaticSwitch';
import type {
  LocationDecisionEnvelope,
  SeamlessRuntimeProfile,
  SeamlessTrackingCallbacks,
  SuppressedCheckInConflictInput,
  TrackingCommandResult,
  WorkSiteScopeOptions,
} from './types';
import { WorkerMemory } from './workerMemory';

export type * from './types';
export { mapNativeHealthToTrackingHealth, type TrackingHealthStateV2 };

const HOUR_MS = 3_600_000;

const BUILT_IN_PROFILE: SeamlessRuntimeProfile = {
  checkInDwellMs: 30_000,
  outsideMinDurationMs: 60_000,
  outsideConsecutiveThreshold: 2,
  siteSwitchCooldownMs: 90_000,
  postCheckoutConfirmationMs: 180_000,
  geofenceCandidatePolicy: 'ranked',
  outsideScheduleBehavior: 'flag_not_block',
};

/** The fields that never change stand for decisions that the native core takes alone. */
const INITIAL_STATE = {
  isEnabled: false,
  currentSiteId: null,
  currentSiteName: null,
  currentRuntimeCandidateKey: null,
  checkInTime: null,
  isActivityDetected: false,
  lastActivityTime: null,
  isManualCheckIn: false,
  pendingExitTimestamp: 0,
  attendanceState: 'idle',
  activeSessionSiteId: null,
  activeSessionSiteName: null,
  activeSessionRuntimeCandidateKey: null,
  liveGpsCandidateSiteId: null,
  liveGpsCandidateSiteName: null,
  liveGpsRuntimeCandidateKey: null,
  activeSessionMismatch: false,
  mismatchStartedAt: null,
  mismatchReason: null,
  mismatchDistanceMeters: null,
  lastGpsEvidenceAt: null,
  lastLocationDecisionAt: null,
  assignmentScopeStatus: null,
  pendingEntrySiteId: null,
  pendingEntrySiteName: null,
  pendingEntryOperationId: null,
  pendingEntryStartedAt: 0,
  pendingEntryDwellMs: 0,
  pendingEntryKind: null,
  pendingEntryFromSiteId: null,
  pendingEntryFromSiteName: null,
  suppressedCheckInConflict: null,
  automationLifecycleKind: 'site_exit_grace',
  boundaryPhase: 'idle',
  workerScheduleState: 'pending',
};

function buildOperationId(prefix: string): string {
  const tail = Array.from(crypto.randomBytes(6), (byte) => (byte % 36).toString(36)).join('');
  return `${prefix}_${phoneTime.now()}_${tail}`;
}

function failure(error: string): TrackingCommandResult {
  return { success: false, accepted: false, persisted: false, error };
}

export type SeamlessTrackingState = ReturnType<SeamlessTimeTrackingService['getState']>;
export type AutomationUiState = ReturnType<SeamlessTimeTrackingService['getAutomationUiState']>;

/**
 * How the rest of the application sees automatic attendance. The native core decides; this service configures it,
 * reports its health, and carries the worker's own commands to whoever puts them on record.
 */
export class SeamlessTimeTrackingService {
  private profile = { ...BUILT_IN_PROFILE };
  private lifecycle = { kind: INITIAL_STATE.automationLifecycleKind, startRuntimeCandidateKeys: [] as string[] };
  private scheduleState: 'pending' | 'configured' | 'none' = 'pending';
  private callbacks: SeamlessTrackingCallbacks = {};
  private health = createDefaultHealthState();
  private readonly worker = new WorkerMemory();
  private readonly automatic = new AutomaticSwitch();

  async initialize(): Promise<void> {
    await this.refreshTrackingHealthStateV2();
  }

  /** The native core is not switched off here. */
  setPontajMode(mode: string): void {
    if (mode === 'manual') this.automatic.isOn = false;
  }

  setAutomationLifecycle(lifecycle: { kind?: unknown; startRuntimeCandidateKeys?: unknown } | null | undefined): void {
    const { kind, startRuntimeCandidateKeys: keys } = lifecycle ?? {};
    if (typeof kind !== 'string' || !kind) return;
    const startRuntimeCandidateKeys = Array.isArray(keys)
      ? keys.filter((key) => typeof key === 'string')
      : this.lifecycle.startRuntimeCandidateKeys;
    this.lifecycle = { kind, startRuntimeCandidateKeys };
  }

  setRuntimeProfile(profile?: Partial<SeamlessRuntimeProfile> | null): void {
    this.profile = { ...this.profile, ...profile };
  }

  getRuntimeProfile(): SeamlessRuntimeProfile {
    return { ...this.profile };
  }

  /** The native core hears of its timing with its sites, so also at once where it has some. */
  async handOverRuntimeProfile(): Promise<void> {
    if (this.getSitesSnapshot().length > 0) await this.configureNativeCore();
  }

  /** The native core always keeps the time. */
  setNativeTimingAuthorityEnabled(_isEnabled: boolean): void {}

  setWorkerSchedule(schedule: unknown): void {
    this.scheduleState = schedule ? 'configured' : 'none';
  }

  setCallbacks(callbacks?: SeamlessTrackingCallbacks | null): void {
    this.callbacks = callbacks ?? {};
  }

  async setWorkSites(sites: readonly WorkSite[], options: WorkSiteScopeOptions = {}): Promise<void> {
    const held = this.worker.recall();
    const isPreserving = sites.length === 0 && options.preserveExistingOnEmpty === true;
    this.worker.remember({
      sites: isPreserving ? held.sites : [...sites],
      scope: isPreserving ? { ...held.scope, ...options } : { ...options },
      assignmentScopeStatus: options.assignmentScopeStatus ?? null,
    });
    if (options.retainAcceptedNativeRuntime !== true) await this.configureNativeCore();
    await this.refreshTrackingHealthStateV2();
  }

  /** False while no native core has taken over. */
  async enable(): Promise<boolean> {
    const isOn = await this.automatic.turnOn();
    await this.refreshTrackingHealthStateV2();
    return isOn;
  }

  async forceEnable(): Promise<boolean> {
    return this.enable();
  }

  async disable(options?: { afterVisit?: boolean }): Promise<void> {
    await this.automatic.turnOff(options);
    await this.refreshTrackingHealthStateV2();
  }

  /** Repeats a `disable` of which the native core has not heard yet. */
  finishDisabling(): Promise<void> {
    return this.automatic.finishTurningOff();
  }

  endsAfterVisit(): Promise<boolean> {
    return this.automatic.endsAfterVisit();
  }

  /** Nobody is recorded who does not have this phone any more. */
  followOwner(owner: CompleteSessionOwner | null): void {
    // Who only has to sign in again is still at work.
    if (!owner && useAuthStore.getState().needsReLogin) return;
    void (owner ? this.automatic.reserveFor(captureSession()) : this.automatic.turnOff({ afterVisit: true }));
  }

  /** Tells whether everything needed is granted; it asks the worker for nothing. */
  async requestPermissions(): Promise<boolean> {
    const snapshot = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
    const { foreground, background, precise } = snapshot?.permissions ?? {};
    return Boolean(foreground && background && precise);
  }

  async hasPermissions(): Promise<boolean> {
    return this.requestPermissions();
  }

  async refreshTrackingHealthStateV2(): Promise<TrackingHealthStateV2> {
    const snapshot = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
    const { sites, scope } = this.worker.recall();
    this.health = mapNativeHealthToTrackingHealth(snapshot, sites, scope);
    return this.health;
  }

  /** Shared: not to be changed. */
  getTrackingHealthStateV2(): TrackingHealthStateV2 {
    return this.health;
  }

  getSitesSnapshot(): WorkSite[] {
    return this.worker.recall().sites.map((site) => ({ ...site }));
  }

  getTrackingInactiveFalsePositiveRate() {
    return { rate: null, sampleCount: 0, mismatchCount: 0 };
  }

  getDecisionLatencySummary() {
    return { p50Ms: null, p95Ms: null, sampleCount: 0 };
  }

  getLastLocationDecisionEnvelope(): LocationDecisionEnvelope | null {
    const { lastDecision } = this.worker.recall();
    return lastDecision && { ...lastDecision };
  }

  getState() {
    const { checkIn, assignmentScopeStatus, suppressedConflict } = this.worker.recall();
    const siteId = checkIn?.siteId ?? null;
    const siteName = checkIn?.siteName ?? null;
    const runtimeCandidateKey = checkIn?.runtimeCandidateKey ?? null;
    return {
      ...INITIAL_STATE,
      isEnabled: this.automatic.isOn,
      currentSiteId: siteId,
      currentSiteName: siteName,
      currentRuntimeCandidateKey: runtimeCandidateKey,
      checkInTime: checkIn?.at ?? null,
      isManualCheckIn: checkIn?.isManual ?? false,
      attendanceState: checkIn ? 'checked_in' : 'idle',
      activeSessionSiteId: siteId,
      activeSessionSiteName: siteName,
      activeSessionRuntimeCandidateKey: runtimeCandidateKey,
      assignmentScopeStatus,
      suppressedCheckInConflict: suppressedConflict,
      automationLifecycleKind: this.lifecycle.kind,
      workerScheduleState: this.scheduleState,
    };
  }

  /** What the attendance screens show of automatic attendance. */
  getAutomationUiState() {
    const state = this.getState();
    const { health } = this;
    const reason = health.reasonCodes[0] ?? null;
    const triage = classifyTrackingHealthTriage(health.reasonCodes);
    const siteKeys = this.worker.recall().sites.map((site) => resolveWorkSiteRuntimeCandidateKey(site) ?? site.id);

    return {
      mode: 'full_auto',
      automationLifecycleKind: state.automationLifecycleKind,
      boundaryPhase: state.boundaryPhase,
      trackingEnabled: state.isEnabled && ['ready', 'degraded'].includes(health.effectiveState),
      blockingReasonCode: reason,
      blockingReasonMessage: reason,
      triageClass: triage.triageClass,
      triageSeverity: triage.severity,
      triageSummary: triage.summary,
      triageConfidence: triage.confidence,
      health,
      isCheckedIn: state.checkInTime !== null,
      currentSiteId: state.currentSiteId,
      currentSiteName: state.currentSiteName,
      activeSessionSiteId: state.activeSessionSiteId,
      activeSessionSiteName: state.activeSessionSiteName,
      liveGpsCandidateSiteId: state.liveGpsCandidateSiteId,
      liveGpsCandidateSiteName: state.liveGpsCandidateSiteName,
      activeSessionMismatch: state.activeSessionMismatch,
      mismatchStartedAt: state.mismatchStartedAt,
      mismatchDurationMs: null,
      mismatchReason: state.mismatchReason,
      mismatchDistanceMeters: state.mismatchDistanceMeters,
      assignmentScopeStatus: state.assignmentScopeStatus,
      scopeTruth: health.scopeTruth,
      scopeSource: health.scopeSource,
      scopeMismatch: health.scopeMismatch,
      // The same for the same set of sites, whatever their order.
      siteSetFingerprint: siteKeys.sort().join('|'),
      runtimeVersionLabel: getAppBuildFingerprint(),
      decisionRuntime: 'native_core',
      pendingCheckIn: null,
      pendingCheckOut: null,
      pendingCheckoutVerification: null,
    };
  }

  getCurrentSite(): WorkSite | null {
    const { sites, checkIn } = this.worker.recall();
    return (checkIn && sites.find(({ id }) => id === checkIn.siteId)) ?? null;
  }

  getCurrentSessionHours(): number {
    const { checkIn } = this.worker.recall();
    return checkIn ? Math.max(0, (phoneTime.now() - checkIn.at) / HOUR_MS) : 0;
  }

  isPersistenceConfirmed(answer: unknown, isInstalled: boolean): boolean {
    if (!isInstalled || answer === true) return true;
    return isRecord(answer) && [answer.success, answer.accepted, answer.persisted].includes(true);
  }

  /** At the site or project named, else at the first site. */
  async manualCheckIn(siteOrProjectId?: string | null): Promise<TrackingCommandResult> {
    const site = siteOrProjectId ? this.getSiteById(siteOrProjectId) : this.worker.recall().sites[0];
    if (!site) return failure('site_not_found');
    const context = { operationId: buildOperationId('manual_checkin') };
    const { onManualCheckIn } = this.callbacks;
    const put = onManualCheckIn && (() => onManualCheckIn(site, context));
    return this.command(put, 'manual_checkin_not_persisted', () => this.checkedIn(site, true));
  }

  async manualCheckOut(): Promise<TrackingCommandResult> {
    const site = this.getCurrentSite();
    if (!site) return failure('no_current_site');
    const context = { operationId: buildOperationId('manual_checkout'), triggerReason: 'manual_checkout' };
    const { onAutoCheckOut } = this.callbacks;
    const put = onAutoCheckOut && (() => onAutoCheckOut(site, this.getCurrentSessionHours(), context));
    return this.command(put, 'manual_checkout_not_persisted', () => this.worker.remember({ checkIn: null }));
  }

  async triggerScheduledCheckIn(site: WorkSite): Promise<TrackingCommandResult> {
    const context = { operationId: buildOperationId('scheduled_checkin'), triggerReason: 'scheduled_checkin' };
    const { onAutoCheckIn } = this.callbacks;
    const put = onAutoCheckIn && (() => onAutoCheckIn(site, context));
    return this.command(put, 'scheduled_checkin_not_persisted', () => {
      // Else the native core has recorded his arrival itself, or will when he comes.
      if (!isMobileNativeAttendanceAuthorityActive()) {
        this.checkedIn(site, this.worker.recall().checkIn?.isManual ?? false);
      }
    });
  }

  /** The end of a schedule counts as the worker's own finish. */
  async triggerScheduledCheckOut(): Promise<TrackingCommandResult> {
    return this.manualCheckOut();
  }

  getSiteById(siteOrProjectId: string): WorkSite | null {
    const { sites } = this.worker.recall();
    return sites.find((site) => site.id === siteOrProjectId || site.targetProjectId === siteOrProjectId) ?? null;
  }

  resolveScheduledCheckInSite(projectId: string): WorkSite | null {
    const { sites } = this.worker.recall();
    return resolveScheduledCheckInSite({ projectId, sites, automationLifecycle: this.lifecycle });
  }

  /** Where the native core last saw the worker. */
  async checkCurrentLocation() {
    const owner = this.worker.currentOwner();
    const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
    const isCurrent = owner === this.worker.currentOwner();
    const siteId = projection?.liveGpsCandidateSiteId ?? projection?.activeSession?.siteId;
    const site = isCurrent && siteId ? this.getSiteById(String(siteId)) : null;
    const state = site ? 'inside' : 'unknown';
    const siteCandidates = this.worker.recall().sites.map(({ id }) => id);
    const topologies = ['unknown', 'single_site', 'multi_nearby'] as const;
    this.worker.remember({
      lastDecision: {
        operationId: buildOperationId('native_location_decision'),
        workerId: null,
        siteCandidates,
        selectedSiteId: site?.id ?? null,
        reasonCode: state,
        topologyKind: topologies[Math.min(siteCandidates.length, 2)]!,
        ambiguityAction: 'auto_resolve',
        ambiguityReason: 'clear',
        provider: 'native_core',
        latencyMs: 0,
        fallbackStep: null,
      },
    });
    return { state, site, accuracy: null, location: null, nearbySites: [] };
  }

  async noteSuppressedCheckInConflict(input: SuppressedCheckInConflictInput): Promise<void> {
    const reported = isRecord(input.conflictInfo) ? input.conflictInfo.kind : null;
    const kind = input.kind || (reported === 'same_project' ? reported : 'other_project');
    const key = input.key || `${kind}:${input.attemptedSiteId}`;
    this.worker.remember({ suppressedConflict: { ...input, kind, key, suppressedAt: phoneTime.now() } });
  }

  async clearSuppressedCheckInConflict(): Promise<void> {
    this.worker.remember({ suppressedConflict: null });
  }

  getAttendanceAuditTrail(): never[] {
    return [];
  }

  getAttendanceState() {
    return this.getState().attendanceState;
  }

  getSiteRankingDiagnostics(): never[] {
    return [];
  }

  private async configureNativeCore(): Promise<void> {
    const gate = getAutoMockLocationGateOverride();
    try {
      await attendanceCoreModule.configure(
        {
          mode: 'native',
          runtimeProfile: { ...this.profile },
          automationLifecycle: { ...this.lifecycle },
          ...(gate === null ? {} : { autoMockLocationGateEnabled: gate }),
        },
        this.getSitesSnapshot(),
      );
    } catch (error) {
      console.error('[SeamlessTracking] Native worksite configure failed:', error);
      await this.refreshTrackingHealthStateV2().catch(() => undefined);
      throw error;
    }
  }

  /** Nothing changes here before the command is on record, nor for a worker who has signed out meanwhile. */
  private async command(
    put: (() => unknown) | undefined,
    errorCode: string,
    onRecord: () => void,
  ): Promise<TrackingCommandResult> {
    const owner = this.worker.currentOwner();
    const answer = await put?.();
    if (!this.isPersistenceConfirmed(answer, put !== undefined)) {
      return failure((isRecord(answer) && typeof answer.error === 'string' && answer.error) || errorCode);
    }
    if (owner === this.worker.currentOwner()) onRecord();
    return { success: true, accepted: true, persisted: true };
  }

  private checkedIn(site: WorkSite, isManual: boolean): void {
    this.automatic.isOn = true;
    const runtimeCandidateKey = resolveWorkSiteRuntimeCandidateKey(site);
    const checkIn = { siteId: site.id, siteName: site.name, runtimeCandidateKey, at: phoneTime.now(), isManual };
    this.worker.remember({ checkIn });
  }
}

export const seamlessTracking = new SeamlessTimeTrackingService();

onSessionOwnerChange((owner) => seamlessTracking.followOwner(owner));
