import type {
  AttendanceCoreHealthSnapshot,
  AttendanceCoreUiProjection,
  BackgroundSyncRunReport,
  CanonicalSessionReconcileAnswer,
  CanonicalSessionReconcileCommand,
  DutyContinuationAck,
  DutyContinuationAnswer,
  DutyContinuationRequest,
  DutyContinuationState,
  NativeAdoptionPayload,
  NativeAttendanceOutboxRow,
  NativeCloseGuardDecision,
  NativeDeviceIdentity,
  NativeDiagnosticsExport,
  NativeManualFallbackAnswer,
  NativeManualFallbackCommand,
  NativeOutboxAck,
  NativeOutboxAckAnswer,
  NativeOutboxClaim,
  NativeOutboxClaimRequest,
  NativeProjectionClearAnswer,
  NativeProjectionClearRequest,
  NativeQueueAckAnswer,
  NativeQueueCursorArguments,
  NativeQueuePage,
  NativeRuntimeConfig,
  NativeRuntimeMetadata,
  NativeSystemPermissionStatus,
  PendingDutyContinuation,
  PrivacySensingPermission,
  RestoreHoldOutcome,
  RestoreHoldScope,
  WorkSite,
} from './attendanceCoreRecords.types';

export type * from './attendanceCoreRecords.types';

export interface AttendanceCorePort {
  /** The native module "AttendanceCoreModule", or null where the phone has none. */
  module(): AttendanceCoreNativeModule | null;
}

export type AttendanceCoreEventName = 'onAttendancePrivacyChanged';

type Answer = Record<string, unknown>;

/** Every core that calls itself complete offers these. */
export interface AttendanceCoreRequiredMembers {
  configure(config: NativeRuntimeConfig, sites: WorkSite[]): Promise<Answer>;
  enableAuto(): Promise<AttendanceCoreUiProjection>;
  disableAuto(): Promise<AttendanceCoreUiProjection>;
  refreshProviderRuntime(request: { reason: string; metadataJson?: string; metadata?: unknown }): Promise<Answer>;

  getHealthSnapshot(): Promise<AttendanceCoreHealthSnapshot>;
  getUiProjection(): Promise<AttendanceCoreUiProjection>;
  forceRecoveryScan(): Promise<AttendanceCoreHealthSnapshot>;
  resolveCloseGuard(decision: NativeCloseGuardDecision): Promise<Answer>;

  adoptLocalSession(adoption: NativeAdoptionPayload): Promise<Answer>;
  clearStaleProjection(request: NativeProjectionClearRequest): Promise<NativeProjectionClearAnswer>;
  submitManualFallback(command: NativeManualFallbackCommand): Promise<NativeManualFallbackAnswer>;

  listPendingAttendanceOutbox(limit: number): Promise<NativeAttendanceOutboxRow[]>;
  listUnresolvedAttendanceOutbox(limit: number, workerId: string | null): Promise<NativeAttendanceOutboxRow[]>;
  ackAttendanceOutboxResult(ack: NativeOutboxAck): Promise<NativeOutboxAckAnswer>;

  getDecisionEvidence(query: unknown): Promise<Answer[]>;
  getRecentDiagnostics(first?: unknown, second?: unknown): Promise<Answer[]>;
  getAppIntentDiagnostics(first?: unknown, second?: unknown): Promise<Answer[]>;
  exportDiagnostics(): Promise<NativeDiagnosticsExport>;
  setDiagnosticsRunContext(context: Record<string, unknown>): Promise<Answer>;
  getDiagnosticsRunContext(): Promise<Answer>;
  clearDiagnosticsRunContext(): Promise<Answer>;
  debugProbeMigrationGuard(probe: 'active_projection' | 'pending_outbox'): Promise<Answer>;

  registerBackgroundSync(options?: unknown): Promise<Answer>;
  unregisterBackgroundSync(): Promise<Answer>;
  isBackgroundSyncRegistered(): Promise<unknown>;
  requestImmediateBackgroundSync(reason: string | null): Promise<Answer>;
  completeBackgroundSyncRun(report: BackgroundSyncRunReport): Promise<Answer>;
}

/** Answered at once, on the caller's own turn. Everything else answers later. */
export interface AttendanceCoreSynchronousMembers {
  readonly decisionEvidenceQueueCursorVersion: number;
  readonly diagnosticQueueCursorVersion: number;
  readonly locationProofCursorVersion: number;
  /** Above 0 when this build's core can live with an encrypted attendance ledger. */
  readonly offlineV2EncryptionMigrationEpoch: number;
  /** 0 when the core keeps a privacy clock but has no trusted time now. */
  getPrivacyClockNow(): number;
  getRawRetentionClock(): unknown;
  getElapsedRealtimeMs(): number;
  setServerTimeAnchor(serverWallMs: number, elapsedRealtimeMs: number): void;
  addListener(
    eventName: AttendanceCoreEventName,
    listener: (permission: PrivacySensingPermission) => void,
  ): { remove(): void };
}

export interface AttendanceCoreOptionalMembers {
  configureJson(configText: string, sitesText: string): Promise<Answer>;
  setDisplayLanguage(language: 'ro' | 'en'): Promise<void>;
  getSiteCacheGeometries(): Promise<Answer[]>;
  reconcileCanonicalSession(command: CanonicalSessionReconcileCommand): Promise<CanonicalSessionReconcileAnswer>;
  claimPendingAttendanceOutbox(request: NativeOutboxClaimRequest): Promise<NativeOutboxClaim>;
  restoreNativeAttendanceSnapshot(snapshot: Record<string, unknown>): Promise<Answer>;

  listPendingDecisionEvidence(limit: number, cursor?: NativeQueueCursorArguments): Promise<Answer[] | NativeQueuePage>;
  ackDecisionEvidenceSync(ids: string[], cursor?: NativeQueueCursorArguments): Promise<NativeQueueAckAnswer>;
  listPendingLocationProofSamples(
    limit: number,
    cursor?: NativeQueueCursorArguments,
  ): Promise<Answer[] | NativeQueuePage>;
  ackLocationProofSamples(ids: string[], cursor?: NativeQueueCursorArguments): Promise<NativeQueueAckAnswer>;
  listPendingAttendanceDiagnostics(
    limit: number,
    cursor?: NativeQueueCursorArguments,
  ): Promise<Answer[] | NativeQueuePage>;
  ackAttendanceDiagnosticsSync(ids: string[], cursor?: NativeQueueCursorArguments): Promise<NativeQueueAckAnswer>;

  getRecentDiagnosticsAfter(first?: unknown, second?: unknown, third?: unknown): Promise<Answer[]>;
  exportForensicSnapshotToExternalFiles(options: { sinceMs: number | null; limit: number | null }): Promise<Answer>;
  flushAppIntentDiagnostics(): Promise<Answer>;

  getAttendanceContinuationState(): Promise<DutyContinuationState | null>;
  confirmAttendanceContinuation(request: DutyContinuationRequest): Promise<DutyContinuationAnswer>;
  listPendingAttendanceContinuations(limit: number): Promise<PendingDutyContinuation[]>;
  ackAttendanceContinuation(ack: DutyContinuationAck): Promise<{ acked?: boolean; reason?: string | null }>;

  getRuntimeMetadata(): Promise<NativeRuntimeMetadata>;
  requestAlwaysAuthorization(): Promise<Answer>;
  requestTemporaryFullAccuracyAuthorization(purposeKey: string): Promise<Answer>;
  getSystemPermissionStatus(): Promise<NativeSystemPermissionStatus>;
  requestExactAlarmAccess(): Promise<unknown>;
  requestIgnoreBatteryOptimizations(): Promise<unknown>;
}

/** Structured values pass as JSON text, except for holds and the device identity. */
export interface AttendanceCoreRecoveryMembers {
  getRecoveryRestoreHold(scope: RestoreHoldScope): Promise<unknown>;
  acquireRecoveryRestoreHold(scope: RestoreHoldScope): Promise<unknown>;
  releaseRecoveryRestoreHold(scope: RestoreHoldScope, outcome: RestoreHoldOutcome): Promise<unknown>;
  getDeviceIdentity(): Promise<NativeDeviceIdentity | null>;
  signRecoveryMessage(message: string): Promise<string>;
  configureRecoveryUpload(configText: string): Promise<unknown>;
  clearRecoveryUpload(): Promise<unknown>;
  requestRecoverySync(ownerText: string): Promise<string>;
  getRecoveryUploadCursor(requestText: string): Promise<string>;
  stageRecoveryPack(packText: string): Promise<string>;
  getRecoveryInstallPointStatus(): Promise<string>;
  exchangeRecoveryInventoryPage(pageText: string): Promise<string>;
  readRecoveryLocalCoveragePage(requestText: string): Promise<string>;
  beginRecoveryDraft(text: string): Promise<string>;
  beginVerifiedRecoveryDraft(text: string): Promise<string>;
  sealRecoveryDraft(text: string): Promise<string>;
  prepareRecoveryDraftActivation(text: string): Promise<string>;
  activateRecoveryDraft(text: string): Promise<string>;
  abandonRecoveryDraft(text: string): Promise<string>;
}

export interface AttendanceCoreBuildConstants {
  /** Only in builds that are driven by a machine, from the first screen on. */
  readonly endToEndAutomationEnabled: boolean;
}

export interface AttendanceCoreNativeModule
  extends AttendanceCoreRequiredMembers,
    Partial<AttendanceCoreBuildConstants>,
    Partial<AttendanceCoreSynchronousMembers>,
    Partial<AttendanceCoreOptionalMembers>,
    Partial<AttendanceCoreRecoveryMembers> {}
