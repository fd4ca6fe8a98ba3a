/**
 * Records that pass between the application and the native attendance core.
 * Cores of several versions write them, so a field that is not declared as present may be missing or null.
 */

export type MaterializationState = 'clean' | 'pending' | 'stalled' | 'done' | 'failed_terminal';
export type AttendanceAction = 'checkin' | 'checkout' | 'session_interrupted';
export type AttendanceMode = 'full_auto' | 'scheduled_auto' | 'semi_auto' | 'manual';

export type WorkSiteRole = 'worksite' | 'boundary_start' | 'boundary_end' | 'parking_anchor';

export interface GeoPoint {
  lat: number;
  lng: number;
}

/** One geofence that the core watches for the worker. */
export interface WorkSite {
  /** The project id, or the candidate id for a site of the runtime site snapshot. */
  id: string;
  name: string;
  candidateId?: string | null;
  candidateName?: string | null;
  runtimeCandidateKey?: string | null;
  role?: WorkSiteRole | null;
  sourceType?: string | null;
  /** The project that attendance at this site is booked to. */
  targetProjectId?: string | null;
  targetProjectName?: string | null;
  latitude: number;
  longitude: number;
  radius?: number | null;
  geofenceType?: string | null;
  polygon?: GeoPoint[] | null;
  wakeCircle?: (GeoPoint & { radius: number }) | null;
  assignedPriority?: number | null;
}

export interface AttendancePrivacyInterval {
  id: string;
  dutyId?: string;
  projectId: string;
  startTsUtc: number;
  endTsUtc: number;
  source: 'published_schedule' | 'authorized_extension';
  continuationOperationId?: string;
}

/** The company's permission to go on with a duty past its scheduled end. */
export interface AttendanceContinuationRule {
  ruleReceiptId: string;
  ruleRevision: string;
  dutyId: string;
  projectId: string;
  baseIntervalId: string;
  baseEndTsUtc: number;
  earliestConfirmationTsUtc: number;
  maxEndTsUtc: number;
}

export interface AttendancePrivacyPolicy {
  version: 1;
  purpose: 'attendance_only';
  companyId: string;
  workerId: string;
  revision: string;
  issuedAt: number;
  validUntil: number;
  /** Made by the phone itself from a native confirmation: allows nothing but keeping data on the phone. */
  localOnly?: true;
  intervals: AttendancePrivacyInterval[];
  continuationRules?: AttendanceContinuationRule[];
}

export interface AttendancePrivacyDutyStop {
  companyId: string;
  workerId: string;
  dutyId: string | null;
  stoppedAt: number;
}

/** The core's own decision whether the worker may be sensed now. */
export interface PrivacySensingPermission {
  companyId?: string | null;
  workerId?: string | null;
  allowed?: boolean;
  /** Why not; "no_active_session" while the core only waits for an arrival. */
  reason?: string | null;
  projectId?: string | null;
  policyRevision?: string | null;
  /** Begins with company, "|", worker, "|", session generation, "|". */
  generation?: string | null;
  startTsUtc?: number | null;
  endTsUtc?: number | null;
  cutoffAt?: number | null;
  evaluatedAt?: number | null;
  /** Orders permissions; their arrival does not. */
  evaluatedElapsedMs?: number | null;
  source?: string | null;
  intervalId?: string | null;
  dutyId?: string | null;
  continuationOperationId?: string | null;
  ruleReceiptId?: string | null;
  ruleRevision?: string | null;
}

export interface AttendanceAutomationLifecycle {
  kind?: string | null;
  startRuntimeCandidateKeys?: string[] | null;
  [field: string]: unknown;
}

export interface NativeTimingProfile {
  checkInDwellMs?: number | null;
  outsideConsecutiveThreshold?: number | null;
  outsideMinDurationMs?: number | null;
  siteSwitchCooldownMs?: number | null;
  postCheckoutConfirmationMs?: number | null;
}

/**
 * What the application tells the core. It is sent in several steps:
 * a field that is absent keeps the value which the core already holds.
 */
export interface NativeRuntimeConfig extends NativeTimingProfile {
  version?: string | null;
  runtimeLifecycleFingerprint?: string | null;
  workerId?: string | null;
  currentWorkerId?: string | null;
  companyId?: string | null;
  sessionGeneration?: number | null;
  autoEnabled?: boolean;
  consentEnabled?: boolean;
  trackingConsent?: boolean;
  nativeAuthorityEnabled?: boolean;
  nativeMaxShiftEnabled?: boolean;
  maxShiftDurationMs?: number | null;
  autoMockLocationGateEnabled?: boolean;
  /** The attendance mode, or "native" in the reduced configuration of the tracking engine. */
  mode?: AttendanceMode | 'native' | null;
  canSelfClock?: boolean;
  requiresSupervisorApproval?: boolean;
  lunchReturnGraceMinutes?: number | null;
  sameSiteBreakGraceMs?: number | null;
  automationLifecycle?: AttendanceAutomationLifecycle | null;
  runtimeProfile?: (NativeTimingProfile & Record<string, unknown>) | null;
  privacyPolicy?: AttendancePrivacyPolicy | null;
  /** An invalid stop still stops everything. */
  privacyDutyStop?: AttendancePrivacyDutyStop | { invalid: true } | null;
  preserveSiteCache?: boolean;
  [field: string]: unknown;
}

export interface NativeCaptureScope {
  version: number;
  status: string;
  companyId: string;
  workerId: string;
  sessionGeneration: number;
  workerContextEpoch: number;
  configRevision: number;
  qualifiedHealthFields: string[];
  qualifiedProjectionFields: string[];
}

export interface AttendanceCoreHealthSnapshot {
  permissions?: { foreground?: boolean; background?: boolean; precise?: boolean; consent?: boolean };
  precision?: string | null;
  backgroundLocation?: string | null;
  servicesEnabled?: boolean;
  playServicesAvailable?: boolean | null;
  providerRuntime?: string | null;
  providerHealthy?: boolean;
  decisionRuntime?: string | null;
  /** "idle", "pending_checkin", "active_session" or "pending_exit". */
  pendingLane?: string | null;
  pendingCheckInDeadlineAt?: number | null;
  pendingExitDeadlineAt?: number | null;
  activeSessionState?: string | null;
  taskRuntime?: string | null;
  powerState?: string | null;
  restrictedState?: string | null;
  allowlistState?: string | null;
  batteryOptimizationCheckedAt?: number | null;
  userStopped?: boolean;
  userForceQuitSuspected?: boolean;
  armedGeofenceCount?: number;
  armedConditionCount?: number;
  worksitesLoaded?: { count?: number; loaded?: boolean };
  configVersion?: string | null;
  lastProviderEventAgeMs?: number | null;
  lastLocationAgeMs?: number | null;
  providerRuntimeTransitionCount?: number;
  lastProviderRuntimeTransitionAt?: number | null;
  previousProviderRuntime?: string | null;
  lastWakeSource?: string | null;
  lastWakeReason?: string | null;
  staleSignalDetectionCount?: number;
  staleSignalActive?: boolean;
  decisionDeadlineWake?: {
    expectedCount?: number;
    missedCount?: number;
    delayedCount?: number;
    recoveredByFallbackCount?: number;
    pending?: boolean;
    lastScheduledAt?: number | null;
    lastDeadlineAt?: number | null;
    lastTriggeredAt?: number | null;
    lastReason?: string | null;
  };
  rebootRecovery?: {
    status?: string | null;
    lastAction?: string | null;
    lastActionAt?: number | null;
    lastReason?: string | null;
  };
  outboxDepth?: number;
  oldestOutboxAgeMs?: number | null;
  backgroundAppRefreshEnabled?: boolean;
  accuracyAuthorization?: string | null;
  monitorState?: string | null;
  eligibilityState?: string | null;
  degradedMode?: string | null;
  degradedSeverity?: string | null;
  degradedClass?: string | null;
  degradedLabel?: string | null;
  degradedReason?: string | null;
  minimalTrackingEnabled?: boolean;
  automationAllowed?: boolean;
  launchCause?: string | null;
  lastMonitorEventAgeMs?: number | null;
  rawLaunchContext?: Record<string, unknown>;
  effectiveState?: string | null;
  reasonCodes?: string[];
  sloEligibility?: { eligible?: boolean; exclusionClass?: string | null; exclusionReasonCodes?: string[] };

  /** False means that the privacy window forbids sensing; absent counts as permitted. */
  sensingPermitted?: boolean;
  /** Whose capture the core runs: the proof that lets others trust this snapshot. */
  captureScope?: NativeCaptureScope | null;

  coverageDeficitActive?: boolean;
  coverageDeficitReason?: string | null;
  expectedFixCadenceMs?: number | null;
  armedButSilentMs?: number | null;
  timeSinceLastFixMs?: number | null;
  timeSinceLastEvaluationMs?: number | null;
  actualFixCount?: number | null;
  actualEvaluationCount?: number | null;
  sitesEvaluatedCount?: number | null;
  sitesInRangeCount?: number | null;
  coverageRatio?: number | null;

  rankingSource?: string | null;
  topRankedSiteIds?: string[];
  omittedCandidateCount?: number | null;
  geofenceOverflow?: boolean | number | null;
  geofenceAddFailureCount?: number | null;
  geofenceRemoveFailureCount?: number | null;
  activeSessionMonitorLastScheduledAt?: number | null;
  activeSessionMonitorLastScheduleFailedAt?: number | null;
  activeSessionMonitorScheduleFailureCount?: number | null;
  activeSessionMonitorLastDelayMs?: number | null;
  activeSessionMonitorLastDecisionEpoch?: number | null;
  currentModuleConditions?: {
    directBootStatus?: string | null;
    chainMetadataStatus?: string | null;
    reliabilityEligible?: boolean;
  };
  storage?: {
    availableBytes?: number | null;
    reserveBytes?: number | null;
    reservePresent?: boolean;
    pressureLevel?: string | null;
  };
  timeTrust?: { status?: string | null; bootCount?: number | null; serverAnchorAgeMs?: number | null };
  weakHold?: { openedCount?: number; confirmedCount?: number; abandonedCount?: number };
  dozeHeartbeat?: {
    firedCount?: number;
    burstCount?: number;
    missedWakeCount?: number;
    dozeStretchEpisodeCount?: number;
  };
  zeroFixBurstCount?: number | null;
  rearmFloorAlarmFiredCount?: number | null;
  clockSkewStampCorrectedCount?: number | null;
  nativeRuntimeCounterObservation?: Record<string, unknown> | null;
  foregroundServiceStartFailed?: boolean;
}

export interface NativeSiteGeometry {
  type?: string | null;
  latitude?: number | null;
  longitude?: number | null;
  radius?: number | null;
  polygon?: { lat?: number; lng?: number; latitude?: number; longitude?: number }[] | null;
  centroidLatitude?: number | null;
  centroidLongitude?: number | null;
}

/** The identity of the work site at which a session began. */
export interface NativeCandidateContext {
  runtimeCandidateKey?: string | null;
  candidateId?: string | null;
  candidateRole?: string | null;
  automationLifecycleKind?: string | null;
  boundaryPhase?: string | null;
}

/** How a native session is tied to the phone's own attendance records. */
export interface NativeLocalLinks {
  localEntryId?: string | null;
  offlineV2SessionId?: string | null;
  offlineV2EntryId?: string | null;
}

export interface NativeActiveSession extends NativeCandidateContext, NativeLocalLinks {
  state?: string | null;
  operationalState?: string | null;
  workerId?: string | null;
  companyId?: string | null;
  sessionGeneration?: number | null;
  siteId?: string | null;
  siteName?: string | null;
  runtimeSiteName?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  /** The check-in time: readers take the first number of `startedAt`, `checkInTs`, `checkInTime`. */
  startedAt?: number | null;
  checkInTs?: number | null;
  checkInTime?: number | null;
  checkOutTs?: number | null;
  dateKey?: string | null;
  operationId?: string | null;
  sessionId?: string | null;
  transitionSemantics?: string | null;
  triggerReason?: string | null;
  materializationState?: string | null;
  startedSiteGeometry?: {
    siteName?: string | null;
    finalGeometry?: NativeSiteGeometry | null;
    outerWakeCircle?: NativeSiteGeometry | null;
  } | null;
}

export interface NativeAttendanceTransition extends NativeLocalLinks {
  transitionSemantics?: string | null;
  materializationState?: string | null;
  nativeTransitionId?: string | null;
  operationId?: string | null;
  transitionId?: string | null;
  eventType?: string | null;
  workerId?: string | null;
  companyId?: string | null;
  siteId?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  checkInTs?: number | null;
  /** Absent for a check-in. */
  checkOutTs?: number | null;
}

/** The mark that a close of the session at a work site began at a known time. */
export interface NativeCloseGuard {
  siteId?: string | null;
  transitionId?: string | null;
  startedAt?: number | null;
  reason?: string | null;
}

export interface AttendanceCoreUiProjection {
  trackingEnabled?: boolean;
  mode?: string | null;
  activeSession?: NativeActiveSession | null;
  activeSessionState?: string | null;
  liveGpsCandidateSiteId?: string | null;
  liveGpsCandidateSiteName?: string | null;
  activeSessionMismatch?: boolean;
  mismatchStartedAt?: number | null;
  mismatchReason?: string | null;
  mismatchDistanceMeters?: number | null;
  pendingCheckIn?: {
    siteId?: string | null;
    siteName?: string | null;
    pendingSince?: number | null;
    requiredDwellMs?: number | null;
    remainingDwellMs?: number | null;
    /** Anything but false is conclusive. */
    evidenceConclusive?: boolean;
  } | null;
  pendingCheckOut?: {
    siteId?: string | null;
    siteName?: string | null;
    pendingSince?: number | null;
    evidenceCount?: number | null;
    requiredEvidenceCount?: number | null;
    requiredOutsideDurationMs?: number | null;
    remainingMs?: number | null;
  } | null;
  recentTransition?: NativeAttendanceTransition | null;
  nativeMaterializationState?: string | null;
  blockingReasonCode?: string | null;
  blockingReasonMessage?: string | null;
  manualFallbackRequired?: boolean;
  siteName?: string | null;
  lastDecisionAt?: number | null;
  pendingExitDeadline?: number | null;
  triageClass?: string | null;

  workerId?: string | null;
  companyId?: string | null;
  /** Callers send it back as the precondition of a reconciliation. */
  workerContextEpoch?: number | null;
  /** Stands in when the active session carries no state of its own. */
  state?: string | null;
  closeGuard?: NativeCloseGuard | null;
  privacySensingPermission?: PrivacySensingPermission | null;
  automationLifecycleKind?: string | null;
  lastEvaluatedFix?: {
    latitude?: number | null;
    longitude?: number | null;
    /** Its age when the sensing permission was evaluated. */
    ageMs?: number | null;
    accuracyM?: number | null;
    speedMps?: number | null;
  } | null;
  pendingOperationCount?: number | null;
  pendingOperationIds?: string[];
}

export interface NativeAttendanceOutboxRow {
  outboxId: string;
  operationId: string;
  companyId?: string | null;
  workerId?: string | null;
  sessionGeneration?: number | null;
  idempotencyKey?: string | null;
  /** "pending" or "retrying" while unresolved. */
  state?: string | null;
  createdAt?: number | null;
  updatedAt?: number | null;
  retryCount?: number | null;
  nextRetryAt?: number | null;
  /** Written by native code of several versions: read it through the payload normaliser. */
  payload: Record<string, unknown>;

  claimOwner?: string | null;
  claimToken?: string | null;
  claimedAt?: number | null;
  claimExpiresAt?: number | null;
}

export interface NativeOutboxClaimRequest {
  outboxId: string;
  nativeTransitionId?: string | null;
  transitionSemantics?: string | null;
  claimOwner: string;
}

export interface NativeOutboxClaim {
  claimed?: boolean;
  reason?: string | null;
  claimOwner?: string | null;
  claimToken?: string | null;
  claimedAt?: number | null;
  claimExpiresAt?: number | null;
}

export interface NativeOutboxAck extends NativeCandidateContext, NativeLocalLinks {
  outboxId: string;
  operationId?: string | null;
  claimToken?: string | null;
  ackKind?: 'local_materialization';
  companyId?: string | null;
  status: 'done' | 'retrying' | 'failed';
  errorCode?: string | null;
  errorMessage?: string | null;
  nextRetryAt?: number | null;
  nativeTransitionId?: string | null;
  transitionSemantics?: string | null;
  materializationState?: 'done' | 'pending' | 'failed_terminal' | null;
  workerId?: string | null;
  projectId?: string | null;
  checkInTs?: number | null;
  checkOutTs?: number | null;
}

export interface NativeOutboxAckAnswer {
  acked?: boolean;
  reason?: string | null;
  errorCode?: string | null;
  [field: string]: unknown;
}

export interface NativeManualFallbackCommand {
  action: 'checkin' | 'checkout' | 'resume_sensing';
  siteId?: string | null;
  siteName?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  runtimeCandidateKey?: string | null;
  workerId?: string | null;
  companyId?: string | null;
  sessionGeneration?: number | null;
  /** The core keeps it as the transition's operation id and records it once. */
  operationId?: string;
  reasonCode?: string | null;
  reasonMessage?: string | null;
  manualUserAction?: boolean;
  /** Of a check-in: the worker has taken his picture since. It counts from the press. */
  pressedAgoMs?: number;
  latitude?: number;
  longitude?: number;
  canSelfClock?: boolean;
  requiresSupervisorApproval?: boolean;
  source?: string;
  manualOverride?: boolean;
  missingGps?: boolean;
  manualPhotoUri?: string | null;
  gpsAccuracyAtCheckin?: number | null;
  locationUnavailableReason?: string | null;
  expectedSessionId?: string | null;
  expectedCheckInTs?: number | null;
}

export interface NativeManualFallbackAnswer {
  /** Only true means that the core recorded the command. */
  accepted?: boolean;
  reason?: string | null;
  progress?: string | null;
  progressState?: string | null;
  operationId?: string | null;
  outboxId?: string | null;
  projection?: AttendanceCoreUiProjection | null;
  localMaterializationState?: string | null;
  canonicalEntry?: {
    entryId?: string | null;
    sessionId?: string | null;
    workerId?: string | null;
    projectId?: string | null;
    projectName?: string | null;
    checkInTs?: number | null;
    checkOutTs?: number | null;
  } | null;
}

export interface NativeProviderState {
  providerRuntime?: string | null;
  effectiveState?: string | null;
}

export interface NativeAdoptionPayload extends NativeCandidateContext, NativeLocalLinks {
  workerId: string;
  projectId: string;
  projectName: string;
  siteId?: string | null;
  siteName?: string | null;
  runtimeSiteName?: string | null;
  checkInTs: number;
  startedAt?: number;
  dateKey?: string | null;
  /** Only identity links are to be filled in. */
  preserveExistingState?: boolean;
}

export interface NativeProjectionClearRequest extends NativeLocalLinks {
  reason: string;
  workerId?: string | null;
  siteId?: string | null;
  projectId?: string | null;
  checkInTs?: number | null;
  allowRecoverableCheckoutClear?: boolean;
}

export interface CanonicalSessionReconcileCommand {
  command: 'adopt' | 'clear';
  session: NativeAdoptionPayload | NativeProjectionClearRequest;
  reason: string;
  idempotencyKey: string;
  preconditions: {
    expectedWorkerContextEpoch?: number | null;
    expectedProjectionAbsent?: boolean;
    expectedProjectionState?: string | null;
    expectedProjectionCheckInTs?: number | null;
  };
}

export interface CanonicalSessionReconcileAnswer {
  applied?: boolean;
  dedupe?: boolean;
  rejected?: string | null;
  liveState?: string | null;
  providerState?: NativeProviderState | null;
}

export interface NativeProjectionClearAnswer {
  cleared?: boolean;
  reason?: string | null;
  providerState?: NativeProviderState | null;
}

export interface NativeCloseGuardDecision {
  transitionId: string | null;
  siteId: string;
  resolution: 'retain' | 'clear';
  reason: string;
  claimKey: string | null;
  closeGuardAgeMs: number;
  closeGuardTtlMs: number;
}

export interface DutyContinuationConfirmation extends AttendanceContinuationRule {
  companyId: string;
  workerId: string;
  confirmedAt: number;
  operationId: string;
  idempotencyKey: string;
  episodeId: string;
  endedAt?: number | null;
}

export interface DutyContinuationState {
  eligible: boolean;
  reason?: string | null;
  companyId?: string | null;
  workerId?: string | null;
  projectId?: string | null;
  episodeId?: string | null;
  rule?: AttendanceContinuationRule | null;
  confirmation?: DutyContinuationConfirmation | null;
  privacySensingPermission?: PrivacySensingPermission | null;
}

export interface DutyContinuationRequest {
  companyId: string;
  workerId: string;
  projectId: string;
  episodeId: string;
  ruleReceiptId: string;
  ruleRevision: string;
  dutyId: string;
  operationId: string;
  idempotencyKey: string;
}

export interface DutyContinuationAnswer {
  accepted?: boolean;
  reason?: string | null;
  confirmation?: DutyContinuationConfirmation | null;
  privacySensingPermission?: PrivacySensingPermission | null;
  state?: DutyContinuationState | null;
}

export interface PendingDutyContinuation {
  companyId: string;
  workerId: string;
  projectId: string;
  ruleReceiptId: string;
  ruleRevision: string;
  dutyId: string;
  baseIntervalId: string;
  confirmedAt: number;
  operationId: string;
  idempotencyKey: string;
  maxEndTsUtc: number;
}

export interface DutyContinuationGrant {
  continuationOperationId: string;
  dutyId: string;
  projectId: string;
  startTsUtc: number;
  endTsUtc: number;
}

export interface DutyContinuationAck {
  companyId: string;
  workerId: string;
  operationId: string;
  receiptId: string;
  grant: DutyContinuationGrant;
}

/** Which part of an owner's queue is to be read or acknowledged. */
export interface NativeQueueCursorArguments {
  companyId: string;
  workerId: string;
  sessionGeneration?: number | null;
  resumeScan?: boolean;
  after?: NativeQueueCursor | null;
  scanCheckpoint?: NativeQueueScanCheckpoint | null;
}

export type NativeQueueCursor = { createdAt: number; rowId: string } | { recordedAt: number; sampleId: string };

export interface NativeQueueScanCheckpoint {
  version: 1;
  queueKind?: 'decision_evidence' | 'diagnostics';
  scope: { companyId: string; workerId: string; workerContextEpoch: number; sessionGeneration: number | null };
  revision: number;
  beforeCursor: NativeQueueCursor | null;
  afterCursor: NativeQueueCursor | null;
}

export interface NativeQueuePage {
  version: 1;
  queueKind?: 'decision_evidence' | 'diagnostics';
  rows: Record<string, unknown>[];
  scannedCount: number;
  hasMore: boolean;
  nextCursor: NativeQueueCursor | null;
  scanCheckpoint?: NativeQueueScanCheckpoint;
}

export interface NativeQueueAckAnswer {
  acked?: number;
  requested?: number;
  scanCommitted?: boolean;
  reason?: string | null;
}

export interface NativeDiagnosticsExport {
  health: AttendanceCoreHealthSnapshot;
  projection: AttendanceCoreUiProjection;
  configSnapshot: Record<string, unknown>;
  siteCount: number;
  siteCache?: Record<string, unknown>[];
  sites?: WorkSite[];
  pendingAttendanceOutbox: NativeAttendanceOutboxRow[];
  recentDiagnostics: Record<string, unknown>[];
  diagnosticsContext: Record<string, unknown>;
  appIntentDiagnostics: Record<string, unknown>[];
  captureScope?: NativeCaptureScope | null;
}

export interface NativeSystemPermissionStatus {
  canScheduleExactAlarms: boolean;
  isIgnoringBatteryOptimizations: boolean;
  /** 0 or less carries no level. */
  sdkInt: number;
}

export interface NativeRuntimeMetadata {
  nativeAttendanceSchemaVersion: number;
  minimumIosAutoAttendanceVersion: number | null;
  platform: string;
}

export interface BackgroundSyncRunReport {
  workId: string;
  status: 'success' | 'retry';
  errorMessage: string | null;
}

export interface RestoreHoldScope {
  companyId: string;
  workerId: string;
  installKeyId: string;
  restoreId: string;
  candidateHash: string;
}

export type RestoreHoldOutcome = 'cancelled' | 'activated';

export interface NativeRestoreHold extends RestoreHoldScope {
  version: 1;
  status: 'held' | 'released';
  acquiredAt: number;
  releasedAt?: number;
  outcome?: RestoreHoldOutcome;
}

export interface NativeDeviceIdentity {
  /** "ready" when usable. */
  status?: string | null;
  /** "sha256:" and 64 lower-case hex digits. */
  keyId?: string | null;
  recoveryRestoreControlVersion?: number;
  recoveryRestoreReadVersion?: number;
  recoveryRestoreTransferVersion?: number;
  recoveryRestoreHoldVersion?: number;
  [field: string]: unknown;
}
