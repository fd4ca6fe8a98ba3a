/*
 * Gives the rest of the app one object for talking to the native attendance core. A call normally
 * goes through askCore, which looks the core up, runs the given call and puts the supplied
 * fallback in place when the core is absent or the call yields nothing. A promise that the core
 * does return is passed on as it is, so its rejection reaches the caller, and so does a null
 * inside it. The clock and listener members use askCoreNow instead, which answers synchronously
 * and turns a throw into the fallback. Evidence queues and recovery members are spread in from
 * their own modules.
 */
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
  NativeDiagnosticsExport,
  NativeManualFallbackAnswer,
  NativeManualFallbackCommand,
  NativeOutboxAck,
  NativeOutboxAckAnswer,
  NativeOutboxClaim,
  NativeOutboxClaimRequest,
  NativeProjectionClearAnswer,
  NativeProjectionClearRequest,
  NativeRuntimeConfig,
  NativeRuntimeMetadata,
  NativeSystemPermissionStatus,
  PendingDutyContinuation,
  PrivacySensingPermission,
  WorkSite,
} from '#platform/attendanceCore';
import { finiteOrNull } from '@/utils/plainData';
import { normalizeRawRetentionClock } from '@/utils/rawRetention';
import { BLOCKED_HEALTH_SNAPSHOT, BLOCKED_PROJECTION } from './blockedState';
import { evidenceQueues, queueCursorVersions } from './evidenceQueues';
import { needsIOSLocalRecoveryHandling } from './iosLocalRecovery/selection';
import { askCore, askCoreNow, resolveAttendanceCore } from './nativeModule';
import { attendanceCorePartner } from './partners';
import { getNativeAttendanceSchemaVersion } from './platformPolicy';
import { recoveryBridge } from './recoveryBridge';

/**
 * Left open on purpose for callers: the core may add fields of its own, and only the fallbacks
 * have a shape fixed here.
 */
type Answer = Record<string, unknown>;

/**
 * Shared reason of most fallbacks. Members with a reason of their own, such as the outbox claim,
 * give that one both when the core is absent and when only the method is.
 */
const CORE_UNAVAILABLE = 'attendance_core_unavailable';
/**
 * Serves as the default and as the ceiling of a continuation listing.
 */
const MAX_LISTED_CONTINUATIONS = 32;

/**
 * A false answer is not final, because a look-up that found nothing is repeated on the next call;
 * once true it stays true for the life of the process.
 */
export function isAttendanceCoreNativeAvailable(): boolean {
  return resolveAttendanceCore() !== null;
}

/** True when a projection shows no open session and no unsettled transition. */
export function isAttendanceCoreProjectionCleared(projection: AttendanceCoreUiProjection | null | undefined): boolean {
  // A missing projection counts as not cleared: knowing nothing about a session is no proof that
  // it has ended.
  if (!projection || projection.activeSession) return false;
  const transition = projection.recentTransition;
  // The transition's own state goes before the projection's, and the closing 'clean' guarantees
  // that the search finds a string. With neither state present and no semantics the projection is
  // cleared.
  const states = [transition?.materializationState, projection.nativeMaterializationState, 'clean'];
  const state = states.find((candidate) => typeof candidate === 'string');
  const semantics = transition?.transitionSemantics;
  // A check-out has to be 'done'; 'clean' is not enough. A check-out without any recorded state
  // therefore falls to 'clean' and answers false.
  if (semantics === 'checkout') return state === 'done';
  // Any other named semantics, such as 'checkin', means not cleared even when the state is
  // 'clean'. Only absent or empty semantics can pass here.
  return !(typeof semantics === 'string' && semantics) && state === 'clean';
}

/**
 * The one door to the native attendance core. Where the core, or one of its methods, is missing, every member still
 * answers with an ordinary result; only the recovery members and owned queue pages fail instead.
 */
export const attendanceCoreModule = {
  // Configuration and automatic mode
  async configure(config: NativeRuntimeConfig, sites: WorkSite[]): Promise<Answer> {
    // The JSON form is preferred where the core has it, so config and sites must survive
    // JSON.stringify: a key holding undefined disappears on that path.
    const answer = await askCore<Answer>(
      (core) =>
        core.configureJson
          ? core.configureJson(JSON.stringify(config), JSON.stringify(sites))
          : core.configure(config, sites),
      { configured: false, reason: CORE_UNAVAILABLE },
    );
    // Must follow the configuring call, since the qualification takes the core's answer as its
    // input and its own result replaces that answer. If configuring rejects, this step is not
    // reached.
    if (!needsIOSLocalRecoveryHandling(resolveAttendanceCore())) return answer;
    return (await attendanceCorePartner('loadIOSLocalRecovery')()).qualifyIOSLocalRecoveryAfterConfiguration(answer);
  },
  /** By itself, and without sites: the core takes it from no other short call. */
  putDutyStop(privacyDutyStop: NativeRuntimeConfig['privacyDutyStop']): Promise<Answer> {
    // The empty list travels with preserveSiteCache set, which is what tells this call apart from
    // a configuration that really has no sites. Going through configure also brings the iOS
    // qualification along, and naming the module instead of using "this" lets the method be passed
    // around on its own.
    return attendanceCoreModule.configure({ mode: 'native', privacyDutyStop, preserveSiteCache: true }, []);
  },
  enableAuto: () => askCore((core) => core.enableAuto(), BLOCKED_PROJECTION),
  async disableAuto(): Promise<AttendanceCoreUiProjection> {
    // The core is asked first and its projection is kept aside, then local recovery is
    // invalidated. The caller gets the projection only after both have finished, and a rejection
    // from the second step reaches it in place of the projection.
    const projection = await askCore((core) => core.disableAuto(), BLOCKED_PROJECTION);
    if (needsIOSLocalRecoveryHandling(resolveAttendanceCore())) {
      await (await attendanceCorePartner('loadIOSLocalRecovery')()).invalidateIOSLocalRecoveryForLifecycle(
        'check_failed',
      );
    }
    return projection;
  },
  refreshProviderRuntime(request: { reason: string; metadata?: Record<string, unknown> | null }): Promise<Answer> {
    // Metadata crosses to the core as text: { reason: 'x', metadata: { a: 1 } } is sent as {
    // reason: 'x', metadataJson: '{"a":1}' }. An empty object still becomes '{}', while null or
    // absent metadata leaves the request exactly as it came.
    const { metadata, ...rest } = request;
    const sent = metadata ? { ...rest, metadataJson: JSON.stringify(metadata) } : request;
    return askCore<Answer>((core) => core.refreshProviderRuntime(sent), { refreshed: false, reason: CORE_UNAVAILABLE });
  },
  // Resolves quietly where the core has no such method, so the caller cannot learn from it whether
  // the language was taken over.
  setDisplayLanguage: (language: 'ro' | 'en'): Promise<void> =>
    askCore<void>((core) => core.setDisplayLanguage?.(language), undefined),

  // Health and display
  getHealthSnapshot: (): Promise<AttendanceCoreHealthSnapshot> =>
    askCore((core) => core.getHealthSnapshot(), BLOCKED_HEALTH_SNAPSHOT),
  getUiProjection: (): Promise<AttendanceCoreUiProjection> =>
    askCore((core) => core.getUiProjection(), BLOCKED_PROJECTION),
  // Shares its fallback with getHealthSnapshot, so a scan that could not run looks like any other
  // blocked snapshot.
  forceRecoveryScan: (): Promise<AttendanceCoreHealthSnapshot> =>
    askCore((core) => core.forceRecoveryScan(), BLOCKED_HEALTH_SNAPSHOT),
  // An empty list can also mean that the core or the method is absent; it does not prove that no
  // site is cached.
  getSiteCacheGeometries: () => askCore((core) => core.getSiteCacheGeometries?.(), []),
  resolveCloseGuard: (decision: NativeCloseGuardDecision): Promise<Answer> =>
    askCore<Answer>((core) => core.resolveCloseGuard(decision), { resolved: false, reason: CORE_UNAVAILABLE }),

  // Session reconciliation and manual commands
  adoptLocalSession: (adoption: NativeAdoptionPayload): Promise<Answer> =>
    askCore<Answer>((core) => core.adoptLocalSession(adoption), { adopted: false, reason: CORE_UNAVAILABLE }),
  // Without the core the command counts as rejected, with no live state, so the caller cannot take
  // it for applied or for a duplicate.
  reconcileCanonicalSession: (command: CanonicalSessionReconcileCommand): Promise<CanonicalSessionReconcileAnswer> =>
    askCore<CanonicalSessionReconcileAnswer>((core) => core.reconcileCanonicalSession?.(command), {
      applied: false,
      dedupe: false,
      rejected: 'unavailable',
      liveState: null,
    }),
  clearStaleProjection: (request: NativeProjectionClearRequest): Promise<NativeProjectionClearAnswer> =>
    askCore<NativeProjectionClearAnswer>((core) => core.clearStaleProjection(request), {
      cleared: false,
      reason: CORE_UNAVAILABLE,
    }),
  submitManualFallback: (command: NativeManualFallbackCommand): Promise<NativeManualFallbackAnswer> =>
    askCore<NativeManualFallbackAnswer>((core) => core.submitManualFallback(command), {
      accepted: false,
      reason: CORE_UNAVAILABLE,
    }),

  // Attendance outbox
  listPendingAttendanceOutbox: (limit: number): Promise<NativeAttendanceOutboxRow[]> =>
    askCore((core) => core.listPendingAttendanceOutbox(limit), []),
  // Without this method nothing is claimed, and there is no silent switch to the plain listing,
  // which would hand out rows without a claim on them.
  claimPendingAttendanceOutbox: (request: NativeOutboxClaimRequest): Promise<NativeOutboxClaim> =>
    askCore<NativeOutboxClaim>((core) => core.claimPendingAttendanceOutbox?.(request), {
      claimed: false,
      reason: 'attendance_core_claim_unavailable',
    }),
  // An omitted worker is sent as an explicit null, so the core receives two arguments either way.
  listUnresolvedAttendanceOutbox: (limit: number, workerId?: string | null): Promise<NativeAttendanceOutboxRow[]> =>
    askCore((core) => core.listUnresolvedAttendanceOutbox(limit, workerId ?? null), []),
  // Both counts are 0 in the fallback, so the reason is what separates it from a restore that had
  // no rows to handle.
  restoreNativeAttendanceSnapshot: (snapshot: Record<string, unknown>): Promise<Answer> =>
    askCore<Answer>((core) => core.restoreNativeAttendanceSnapshot?.(snapshot), {
      restoredRows: 0,
      skippedRows: 0,
      reason: 'attendance_core_restore_unavailable',
    }),
  ackAttendanceOutboxResult: (ack: NativeOutboxAck): Promise<NativeOutboxAckAnswer> =>
    askCore<NativeOutboxAckAnswer>((core) => core.ackAttendanceOutboxResult(ack), {
      acked: false,
      reason: CORE_UNAVAILABLE,
    }),

  // Evidence queues
  get diagnosticQueueCursorVersion(): number {
    // These three are getters so that the version is worked out at each read. Placed inside
    // evidenceQueues they would be evaluated once, when the spread below copies its values, and
    // would stay frozen at what they were at load time.
    return queueCursorVersions.diagnostics();
  },
  get decisionEvidenceQueueCursorVersion(): number {
    return queueCursorVersions.decisionEvidence();
  },
  get locationProofCursorVersion(): number {
    return queueCursorVersions.locationProof();
  },
  ...evidenceQueues,

  // Diagnostics and run context
  getRecentDiagnostics: (first?: unknown, second?: unknown) =>
    askCore((core) => core.getRecentDiagnostics(first, second), []),
  // Where the core knows only the older method, the second argument is dropped: a call with (a, b,
  // c) becomes getRecentDiagnostics(a, c). The caller may then receive entries that the second
  // argument would have ruled out.
  getRecentDiagnosticsAfter: (first?: unknown, second?: unknown, third?: unknown) =>
    askCore(
      (core) =>
        core.getRecentDiagnosticsAfter
          ? core.getRecentDiagnosticsAfter(first, second, third)
          : core.getRecentDiagnostics(first, third),
      [],
    ),
  // The fallback fills in the whole shape with blocked states and empty collections, so an export
  // can be written without checking for absent parts.
  exportDiagnostics: (): Promise<NativeDiagnosticsExport> =>
    askCore<NativeDiagnosticsExport>((core) => core.exportDiagnostics(), {
      health: BLOCKED_HEALTH_SNAPSHOT,
      projection: BLOCKED_PROJECTION,
      configSnapshot: {},
      siteCount: 0,
      pendingAttendanceOutbox: [],
      recentDiagnostics: [],
      diagnosticsContext: {},
      appIntentDiagnostics: [],
    }),
  // Testing the type and not the truth of a value keeps a 0: { sinceMs: 0 } is sent as { sinceMs:
  // 0, limit: null }. Null is what the core gets for a bound that was not given.
  exportForensicSnapshotToExternalFiles: (options?: { sinceMs?: number; limit?: number }): Promise<Answer> =>
    askCore<Answer>(
      (core) =>
        core.exportForensicSnapshotToExternalFiles?.({
          sinceMs: typeof options?.sinceMs === 'number' ? options.sinceMs : null,
          limit: typeof options?.limit === 'number' ? options.limit : null,
        }),
      { exported: false, reason: 'attendance_forensic_export_unavailable' },
    ),
  setDiagnosticsRunContext: (context: Record<string, unknown>): Promise<Answer> =>
    askCore<Answer>((core) => core.setDiagnosticsRunContext(context), { stored: false, reason: CORE_UNAVAILABLE }),
  // An empty record stands for an absent core, so it cannot be told from a context that holds
  // nothing.
  getDiagnosticsRunContext: (): Promise<Answer> => askCore<Answer>((core) => core.getDiagnosticsRunContext(), {}),
  clearDiagnosticsRunContext: (): Promise<Answer> =>
    askCore<Answer>((core) => core.clearDiagnosticsRunContext(), { cleared: false, reason: CORE_UNAVAILABLE }),
  flushAppIntentDiagnostics: (): Promise<Answer> =>
    askCore<Answer>((core) => core.flushAppIntentDiagnostics?.(), { flushed: false, reason: CORE_UNAVAILABLE }),
  // Here null is turned into undefined, the reverse of the outbox members, so the core sees an
  // argument that was not given.
  getAppIntentDiagnostics: (first?: unknown, second?: unknown) =>
    askCore((core) => core.getAppIntentDiagnostics(first ?? undefined, second ?? undefined), []),
  // The fallback says supported: false beside blocked: false, so a probe that never ran is not
  // read as a guard that let something through. The probe's name is echoed to match answer and
  // question.
  debugProbeMigrationGuard: (probe: 'active_projection' | 'pending_outbox'): Promise<Answer> =>
    askCore<Answer>((core) => core.debugProbeMigrationGuard(probe), {
      supported: false,
      blocked: false,
      reason: CORE_UNAVAILABLE,
      probe,
    }),

  // Duty continuation
  async getAttendanceContinuationState(): Promise<DutyContinuationState> {
    // The second default is needed because askCore replaces only a call that returned nothing at
    // once; a promise that resolves to null comes through as null and is caught here.
    const state = await askCore<DutyContinuationState | null>((core) => core.getAttendanceContinuationState?.(), null);
    return state ?? { eligible: false, reason: 'continuation_unavailable' };
  },
  confirmAttendanceContinuation: (request: DutyContinuationRequest): Promise<DutyContinuationAnswer> =>
    askCore<DutyContinuationAnswer>((core) => core.confirmAttendanceContinuation?.(request), {
      accepted: false,
      reason: 'continuation_unavailable',
    }),
  listPendingAttendanceContinuations(limit = MAX_LISTED_CONTINUATIONS): Promise<PendingDutyContinuation[]> {
    // Brings the limit to a whole number from 1 to 32: 2.9 becomes 2, 0 becomes 1 and 100 becomes
    // 32.
    const asked = Math.min(Math.max(Math.floor(limit), 1), MAX_LISTED_CONTINUATIONS);
    return askCore((core) => core.listPendingAttendanceContinuations?.(asked), []);
  },
  ackAttendanceContinuation: (ack: DutyContinuationAck): Promise<{ acked?: boolean; reason?: string | null }> =>
    askCore<{ acked?: boolean; reason?: string | null }>((core) => core.ackAttendanceContinuation?.(ack), {
      acked: false,
      reason: 'continuation_unavailable',
    }),

  // Clocks: answered on the caller's own turn, never failing
  getPrivacyClockNow(): number | null {
    // The reading is checked inside the call, so a throw there ends as null as well. Zero is a
    // valid time, whereas a negative one is answered as null, meaning that no clock is available.
    const now = askCoreNow((core) => finiteOrNull(core.getPrivacyClockNow?.()), null);
    return now !== null && now >= 0 ? now : null;
  },
  // The same normalizer shapes the core's answer and the fallback, so callers deal with one form
  // whether or not there is a clock.
  getRawRetentionClock: () =>
    askCoreNow((core) => normalizeRawRetentionClock(core.getRawRetentionClock?.()), normalizeRawRetentionClock(null)),
  // The caller can call remove() without a check. When the core is absent, cannot take listeners
  // or throws, it gets a subscription that does nothing, and the listener is not called.
  addPrivacyChangeListener(listener: (permission: PrivacySensingPermission) => void): { remove(): void } {
    const subscription = askCoreNow((core) => core.addListener?.('onAttendancePrivacyChanged', listener), undefined);
    return subscription ?? { remove() {} };
  },
  // Null means no usable reading. Unlike the privacy clock, a negative number is not filtered out
  // here.
  getElapsedRealtimeMs: () => askCoreNow((core) => finiteOrNull(core.getElapsedRealtimeMs?.()), null),
  // Returns nothing and swallows a failure, so a caller that has to know whether the anchor took
  // hold must find out another way.
  setServerTimeAnchor(serverWallMs: number, elapsedRealtimeMs: number): void {
    askCoreNow((core) => core.setServerTimeAnchor?.(serverWallMs, elapsedRealtimeMs), undefined);
  },
  // The three measurement members never reach the core. The literal false lets TypeScript narrow
  // on "supported", and callers must be ready to go on without a measurement.
  beginBackendTimeMeasurement: async (_request?: unknown) => ({ supported: false as const }),
  completeBackendTimeMeasurement: async (_request?: unknown) => ({ supported: false as const }),
  cancelBackendTimeMeasurement: async (_request?: unknown) => ({ supported: false as const }),

  // Background sync
  registerBackgroundSync: (options?: unknown): Promise<Answer> =>
    askCore<Answer>((core) => core.registerBackgroundSync(options), { registered: false, reason: CORE_UNAVAILABLE }),
  // Registered is false in the fallback too, so the reason is what shows that the core was never
  // asked.
  unregisterBackgroundSync: (): Promise<Answer> =>
    askCore<Answer>((core) => core.unregisterBackgroundSync(), { registered: false, reason: CORE_UNAVAILABLE }),
  // The fallback is a record and therefore truthy, so a caller must look at its "registered" field
  // and not test the answer itself.
  isBackgroundSyncRegistered: (): Promise<unknown> =>
    askCore<unknown>((core) => core.isBackgroundSyncRegistered(), { registered: false, reason: CORE_UNAVAILABLE }),
  requestImmediateBackgroundSync: (reason?: string | null): Promise<Answer> =>
    askCore<Answer>((core) => core.requestImmediateBackgroundSync(reason ?? null), {
      enqueued: false,
      reason: CORE_UNAVAILABLE,
    }),
  completeBackgroundSyncRun: (report: BackgroundSyncRunReport): Promise<Answer> =>
    askCore<Answer>((core) => core.completeBackgroundSyncRun(report), { completed: false, reason: CORE_UNAVAILABLE }),

  // Recovery copy and restore
  ...recoveryBridge,

  // Runtime metadata and system permissions
  getRuntimeMetadata: (): Promise<NativeRuntimeMetadata> =>
    askCore<NativeRuntimeMetadata>((core) => core.getRuntimeMetadata?.(), {
      nativeAttendanceSchemaVersion: getNativeAttendanceSchemaVersion(),
      minimumIosAutoAttendanceVersion: null,
      platform: 'android',
    }),
  // The core's counterpart is on the patient list, since it may open a page of the phone and wait
  // for the user.
  requestAlwaysAuthorization: (): Promise<Answer> =>
    askCore<Answer>((core) => core.requestAlwaysAuthorization?.(), { granted: false, reason: CORE_UNAVAILABLE }),
  requestTemporaryFullAccuracyAuthorization: (purposeKey: string): Promise<Answer> =>
    askCore<Answer>((core) => core.requestTemporaryFullAccuracyAuthorization?.(purposeKey), {
      granted: false,
      reason: CORE_UNAVAILABLE,
      purposeKey,
    }),
  // The fallback shows both permissions as already given, so a caller sees nothing left to
  // request. An sdkInt of 0 marks it as a fallback, because no Android API level is 0.
  getSystemPermissionStatus: (): Promise<NativeSystemPermissionStatus> =>
    askCore<NativeSystemPermissionStatus>((core) => core.getSystemPermissionStatus?.(), {
      canScheduleExactAlarms: true,
      isIgnoringBatteryOptimizations: true,
      sdkInt: 0,
    }),
  // False stands for a request that could not be made, and the core's own answer has no promised
  // type, so it needs checking before use.
  requestExactAlarmAccess: (): Promise<unknown> => askCore<unknown>((core) => core.requestExactAlarmAccess?.(), false),
  requestIgnoreBatteryOptimizations: (): Promise<unknown> =>
    askCore<unknown>((core) => core.requestIgnoreBatteryOptimizations?.(), false),
};

/**
 * Derived from the object, so a member added or changed above is reflected here without a second
 * declaration.
 */
export type AttendanceCoreModule = typeof attendanceCoreModule;
