/*
 * Declares the shapes in which the attendance evidence is passed around, and has no effect at run
 * time. A common header gives each trace, the support surface and the truth snapshot a run, a time
 * and a version literal of its own. The truth snapshot nests these parts source by source; the
 * general snapshot regroups them by theme and borrows most member types from it through Pick and
 * indexed access. A change to a part therefore shows up in both snapshots at compile time.
 */
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import type { AppBuildInfo } from '@/services/foundation/buildInfo';
import type { RouteVisibilitySnapshot } from '@/services/foundation/routeVisibilityService';
import type { StartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import type { SyncStatus } from '@/services/offlineSync/status';
import type { StartupIntegrityScanResult } from '@/services/sessionAuthority/startupIntegrityScannerService';
import type { AuthoritySnapshot } from '@/services/timeTracking/timeTrackingService';
import type { PlainRecord } from '@/utils/plainData';
import type { DIAGNOSTICS_SNAPSHOT_SCHEMA_VERSION, QA_TRUTH_SNAPSHOT_SCHEMA_VERSION } from '../schemas';

/**
 * The timestamp is left out because the support surface has its own ts from the header. Where the
 * full RouteVisibilitySnapshot is used, as in visibleSurface, the timestamp remains.
 */
type Surface = Omit<RouteVisibilitySnapshot, 'timestamp'>;

/**
 * Version is a text literal, so comparing schemaVersion is enough for the compiler to tell two of
 * these shapes apart in a union.
 */
interface TraceHeader<Version extends string> {
  runId: string;
  schemaVersion: Version;
  ts: number;
  source: 'truth_snapshot_builder';
}

/** What could stand between the worker and the sight of his attendance. */
export interface SupportSurfaceState extends TraceHeader<'support_surface_state_v1'>, Surface {
  /**
   * Three values: null means that no answer is known and must not be read as a refusal, which is
   * false.
   */
  hasTrackingConsent: boolean | null;
  trackingConsentAccepted: boolean | null;
  trackingHealthEffectiveState: string | null;
  trackingHealthReasonCodes: string[];
  automationUiEffectiveState: string | null;
  automationUiBlockingReasonCode: string | null;
  automationLifecycleKind: string | null;
  nativeProjectionMode: string | null;
  nativeProjectionState: string | null;
  nativeProjectionTrackingEnabled: boolean | null;
  nativeProjectionBlockingReasonCode: string | null;
  scopeTruth: string | null;
  assignmentScopeStatus: string | null;
  confirmedEmptySource: string | null;
  /**
   * The counts have no null. A 0 can mean that there are no sites or that the source was missing,
   * so the nullable states beside it are needed to tell the two apart.
   */
  localGeofencedScopeCount: number;
  nativeSiteCacheCount: number;
  nativeArmedGeofenceCount: number;
  lastComplianceAlerts: PlainRecord[];
}

export interface HealthTransitionTrace extends TraceHeader<'health_transition_trace_v1'> {
  effectiveState: string | null;
  reasonCodes: string[];
  scopeTruth: string | null;
  assignmentScopeStatus: string | null;
  /**
   * Nullable, unlike ts: the trace has a time even when no refresh of the tracking health is
   * known.
   */
  trackingHealthRefreshedAt: number | null;
  locationProvider: string | null;
  localGeofencedScopeCount: number;
  nativeSiteCacheCount: number;
}

export interface ConflictResolutionTrace extends TraceHeader<'conflict_resolution_trace_v1'> {
  localSessionBefore: ActiveSession | null;
  authoritySource: string | null;
  /**
   * Nothing in the type ties the chosen source to the rejected one. Either may be null by itself,
   * so check each before use.
   */
  chosenSource: string | null;
  rejectedSource: string | null;
  conflictCodes: string[];
  staleProjection: boolean;
  preservationReason: string | null;
}

/**
 * The absence of a blocker is the word none and not null, so a switch over the three words covers
 * each case.
 */
export type BlockerClass = 'current_scenario' | 'stale_backlog' | 'none';

export interface OfflineDrainTrace extends TraceHeader<'offline_drain_trace_v1'> {
  pendingItems: number;
  /**
   * A number here, while syncSummary of the truth snapshot has a list under the same name. The
   * builder cuts that list at 20, so its length can't replace this count.
   */
  failedItems: number;
  queueDepth: number;
  isOnline: boolean;
  isSyncing: boolean;
  blockerClass: BlockerClass;
  queueTableBreakdown: Record<string, number>;
}

export interface ExitPipelineTrace extends TraceHeader<'exit_pipeline_trace_v1'> {
  latestCheckoutOperationId: string | null;
  latestCheckoutOutcome: string | null;
  pendingAttendanceOutboxDepth: number;
  localHasActiveSession: boolean;
  nativeProjectionState: string | null;
  fallbackChain: string[];
}

export interface LifecycleRecoveryTrace extends TraceHeader<'lifecycle_recovery_trace_v1'> {
  startupRunId: string | null;
  startupLastStage: string | null;
  previousRunUnclean: boolean;
  convergenceStage: string | null;
  stallClass: string | null;
  issueCodes: string[];
  recoverySessionStatus: string | null;
}

export interface TruthTraces {
  healthTransition: HealthTransitionTrace;
  conflictResolution: ConflictResolutionTrace;
  offlineDrain: OfflineDrainTrace;
  exitPipeline: ExitPipelineTrace;
  lifecycleRecovery: LifecycleRecoveryTrace;
}

/** The same facts as the application and as the native core have them. */
export interface ParityRecord {
  /**
   * What identifies the compared runtime. Each part may be missing on its own, so a partly filled
   * key is valid.
   */
  key: {
    companyId: string | null;
    workerId: string | null;
    sessionGeneration: number | null;
    runtimeLifecycleFingerprint: unknown;
    targetProjectId: string | null;
  };
  pontajConfig: PlainRecord | null;
  persistedPontajConfig: unknown;
  /**
   * The members are unknown because they are carried along as found. A reader has to narrow them
   * first.
   */
  jsRuntime: { trackingState: unknown; automationUi: unknown; sites: unknown };
  /**
   * Null as a whole when there is no native side. Otherwise the five names must be present, though
   * a value under them may still be undefined.
   */
  nativeRuntime: Record<
    'configSnapshot' | 'projection' | 'siteCache' | 'monitoredSites' | 'pendingAttendanceOutbox',
    unknown
  > | null;
  offlineV2: {
    localSession: ActiveSession | null;
    authoritySnapshot: AuthoritySnapshot;
    boundaryContextLost: boolean;
  };
}

export interface DeviceContext {
  buildInfo: AppBuildInfo;
  isDevice: boolean | null;
  manufacturer: string | null;
  modelName: string | null;
  osName: string | null;
  osVersion: string | null;
}

/** Everything that the phone believes about the worker's attendance at one moment, source by source. */
export interface QaTruthSnapshot extends TraceHeader<typeof QA_TRUTH_SNAPSHOT_SCHEMA_VERSION> {
  localSession: ActiveSession | null;
  authoritySnapshot: AuthoritySnapshot;
  nativeProjection: PlainRecord | null;
  trackingHealth: PlainRecord | null;
  parity: ParityRecord;
  supportSurface: SupportSurfaceState;
  recoveryState: {
    persistedSession: PlainRecord | null;
    lastScan: StartupIntegrityScanResult | null;
    /**
     * The startup log's recentEntries stay out of the summary. The type follows
     * StartupTraceSnapshot by omission, whereas the builder names the members that it copies, so a
     * new member has to be added there by hand.
     */
    startupTraceSummary: Omit<StartupTraceSnapshot, 'recentEntries'> | null;
  };
  /**
   * The builder takes the pending depth and the pending list from separate sources. The list is
   * empty when the native side is missing, so an empty list doesn't prove a depth of 0.
   */
  outboxSummary: { queueDepth: number; pendingAttendanceOutboxDepth: number; pendingAttendanceOutbox: unknown[] };
  syncSummary: SyncStatus & { failedItems: unknown[]; queueTableBreakdown: Record<string, number> };
  /**
   * The reason is derived from the screen: it is set when the top dialog is session_expired, and
   * null for any other dialog or none.
   */
  complianceState: { lastComplianceAlerts: PlainRecord[]; blockingReason: 'session_expired' | null };
  visibleSurface: RouteVisibilitySnapshot;
  deviceContext: DeviceContext;
  traces: TruthTraces;
}

/** The truth snapshot, by theme. */
export interface DiagnosticsSnapshot {
  /**
   * The truth snapshot has neither snapshotId nor sessionId, so the conversion has to supply both.
   */
  snapshotId: string;
  sessionId: string;
  runId: string;
  schemaVersion: typeof DIAGNOSTICS_SNAPSHOT_SCHEMA_VERSION;
  /**
   * The truth snapshot calls its time ts; here the name differs, which matters to code that
   * handles both kinds.
   */
  capturedAt: number;
  source: string;
  appShell: Surface;
  visibleSurface: RouteVisibilitySnapshot;
  localSession: QaTruthSnapshot['localSession'];
  authority: AuthoritySnapshot;
  /**
   * A subset of supportSurface, which is also present in full below. The same facts thus appear
   * twice, and a producer must fill both from one surface to keep them equal.
   */
  scope: Pick<
    SupportSurfaceState,
    | 'scopeTruth'
    | 'assignmentScopeStatus'
    | 'confirmedEmptySource'
    | 'localGeofencedScopeCount'
    | 'nativeSiteCacheCount'
  >;
  /**
   * Joins the two queue summaries with the drain trace, which is found again under traces.
   */
  sync: Pick<QaTruthSnapshot, 'outboxSummary' | 'syncSummary'> & { offlineDrain: OfflineDrainTrace };
  lifecycle: { recoveryState: QaTruthSnapshot['recoveryState']; lifecycleRecovery: LifecycleRecoveryTrace };
  nativeProjection: PlainRecord | null;
  supportSurface: SupportSurfaceState;
  device: DeviceContext;
  traces: TruthTraces;
}
