import { clock } from '#platform/clock';
import { device } from '#platform/device';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { safeJsonParse } from '@/services/attendanceMode/mobileConfigService';
import { getScopedPontajStorageKey, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord, type PlainRecord, recordsOf, textOrNull, trimmedOrNull } from '@/utils/plainData';
import { type DiagnosticsSnapshotDigest, QA_TRUTH_SNAPSHOT_SCHEMA_VERSION } from '../schemas';
import { ask } from './ask';
import { digestOfGeneralSnapshot, digestOfTruthSnapshot, toGeneralSnapshot } from './digest';
import { type DiagnosticsOwner, withoutForeignRecords } from './owner';
import { ownOperationTimelines } from './ownOperations';
import { readPhoneHolder } from './phoneHolder';
import { buildTraces, countByTable } from './traces';
import { readTrackingDiagnostics } from './trackingHealth';
import type { DeviceContext, DiagnosticsSnapshot, ParityRecord, QaTruthSnapshot, SupportSurfaceState } from './types';

const SHOWN_FAILED_ITEMS = 20;

const booleanOrNull = (value: unknown) => (typeof value === 'boolean' ? value : null);
const lifecycleOf = (config: unknown) =>
  isRecord(config) && isRecord(config.automationLifecycle) ? config.automationLifecycle : {};

async function readStoredConfig(owner: DiagnosticsOwner): Promise<unknown> {
  const text = await keyValue.getItem(getScopedPontajStorageKey('@pontaj_config', owner.workerId)).catch(() => null);
  return trimmedOrNull(text) && safeJsonParse<unknown>(text, null, 'truthSnapshotBuilder.persistedPontajConfig');
}

async function readComplianceAlerts({ workerId }: DiagnosticsOwner): Promise<PlainRecord[]> {
  const text = workerId && (await keyValue.getItem(`@ssm_checkin_alerts_${workerId}`).catch(() => null));
  return recordsOf(attempt(() => JSON.parse(text || 'null')) as unknown);
}

function readDevice(): DeviceContext {
  const hardware = attempt(() => device.hardware());
  const os = attempt(() => device.os());
  return {
    buildInfo: getAppBuildInfo(),
    isDevice: attempt(() => device.isPhysical()) ?? null,
    manufacturer: hardware?.manufacturer ?? null,
    modelName: hardware?.modelName ?? null,
    osName: os?.name ?? null,
    osVersion: os?.version ?? null,
  };
}

/** Puts what the phone believes about the worker's attendance side by side. Keeps nothing. */
export class TruthSnapshotBuilder {
  /** What can be missing is null, 0 or empty. Rows of whoever used the phone before are counted, not shown. */
  async build(runId: string): Promise<QaTruthSnapshot> {
    const header = { runId, ts: clock.now(), source: 'truth_snapshot_builder' } as const;
    const { hasTrackingConsent, trackingConsentAccepted } = useAuthStore.getState();
    const owner = await readPhoneHolder();
    const [exported, queue, failedItems, startup, scan] = await Promise.all([
      ask(() => attendanceCoreModule.exportDiagnostics(), null),
      ask(() => offlineSyncService.debugGetQueue(), []),
      ask(() => offlineSyncService.getFailedItems(), []),
      ask(getStartupTraceSnapshot, null),
      ask(() => startupIntegrityScannerService.getLastScanResult(), null),
    ]);
    await criticalOperationTelemetryService.initialize().catch(() => undefined);

    const heldSession = timeTrackingService.getActiveSession();
    const localSession = heldSession && { ...heldSession };
    const authority = timeTrackingService.getAuthoritySnapshot();
    const visibleSurface = routeVisibilityService.getSnapshot();
    const status = offlineSyncService.getStatus();
    const config = pontajModeService.getConfig() ?? null;
    const automationUi = seamlessTracking.getAutomationUiState();
    const storedConfig = await readStoredConfig(owner);
    const trackingHealth: PlainRecord = {
      ...(await readTrackingDiagnostics(owner, {
        sitesCount: seamlessTracking.getSitesSnapshot().length,
        authoritySource: authority.source,
        authorityConflicts: authority.conflicts,
        authorityBootstrappedFromServer: authority.bootstrappedFromServer,
        authorityBootstrapDecision: authority.bootstrapDecision,
        authorityDegradedState: authority.degradedState,
      })),
    };
    const lastComplianceAlerts = await readComplianceAlerts(owner);

    const allPending = Array.isArray(exported?.pendingAttendanceOutbox) ? exported.pendingAttendanceOutbox : [];
    const native = withoutForeignRecords(exported, owner);
    const projection: PlainRecord | null = isRecord(native?.projection) ? { ...native.projection } : null;
    const pendingAttendanceOutbox = native?.pendingAttendanceOutbox ?? [];
    const lastScan = scan && scan.scannedAt >= owner.heldSince ? withoutForeignRecords(scan, owner) : null;

    const { timestamp: _shownAt, ...surfaceIds } = visibleSurface;
    const count = (field: string) => finiteOrNull(Number(trackingHealth[field] ?? 0)) ?? 0;
    const reasons = trackingHealth.trackingHealthReasons;
    const supportSurface: SupportSurfaceState = {
      ...header,
      schemaVersion: 'support_surface_state_v1',
      ...surfaceIds,
      hasTrackingConsent: booleanOrNull(hasTrackingConsent),
      trackingConsentAccepted: booleanOrNull(trackingConsentAccepted),
      trackingHealthEffectiveState: textOrNull(trackingHealth.trackingHealthEffectiveState),
      trackingHealthReasonCodes: Array.isArray(reasons) ? reasons.filter((code) => trimmedOrNull(code) !== null) : [],
      automationUiEffectiveState: textOrNull(automationUi.health.effectiveState),
      automationUiBlockingReasonCode: textOrNull(automationUi.blockingReasonCode),
      automationLifecycleKind:
        trimmedOrNull(lifecycleOf(config).kind) ??
        trimmedOrNull(lifecycleOf(storedConfig).kind) ??
        textOrNull(projection?.automationLifecycleKind),
      nativeProjectionMode: textOrNull(projection?.mode),
      nativeProjectionState: textOrNull(projection?.activeSessionState),
      nativeProjectionTrackingEnabled: booleanOrNull(projection?.trackingEnabled),
      nativeProjectionBlockingReasonCode: textOrNull(projection?.blockingReasonCode),
      scopeTruth: textOrNull(trackingHealth.scopeTruth),
      assignmentScopeStatus: textOrNull(trackingHealth.assignmentScopeStatus),
      confirmedEmptySource: textOrNull(trackingHealth.confirmedEmptySource),
      localGeofencedScopeCount: count('localGeofencedScopeCount'),
      nativeSiteCacheCount: count('nativeSiteCacheCount'),
      nativeArmedGeofenceCount: count('nativeArmedGeofenceCount'),
      lastComplianceAlerts,
    };
    const persistedSession = stateRecoveryService.getCurrentSession();
    const traces = buildTraces({
      header,
      surface: supportSurface,
      trackingHealth,
      localSession,
      authority,
      status,
      queue,
      failedCount: failedItems.length,
      pendingOutboxDepth: allPending.length,
      timelines: ownOperationTimelines(owner, { operationLimit: 10, perOperationLimit: 20 }),
      startup,
      lastScan,
      recoverySessionStatus: stateRecoveryService.hasActiveSession() ? (persistedSession?.status ?? null) : null,
    });

    const parity: ParityRecord = {
      key: {
        companyId: owner.companyId,
        workerId: owner.workerId,
        sessionGeneration: owner.sessionGeneration,
        runtimeLifecycleFingerprint: native?.configSnapshot?.runtimeLifecycleFingerprint ?? null,
        targetProjectId:
          textOrNull(lifecycleOf(config).targetProjectId) ??
          trimmedOrNull(lifecycleOf(storedConfig).targetProjectId) ??
          localSession?.projectId ??
          null,
      },
      pontajConfig: config && { ...config },
      persistedPontajConfig: storedConfig,
      jsRuntime: {
        trackingState: seamlessTracking.getState(),
        automationUi,
        sites: seamlessTracking.getSitesSnapshot(),
      },
      nativeRuntime: native && {
        configSnapshot: native.configSnapshot ?? null,
        projection: native.projection ?? null,
        siteCache: native.siteCache ?? null,
        monitoredSites: native.sites ?? null,
        pendingAttendanceOutbox: native.pendingAttendanceOutbox ?? null,
      },
      offlineV2: {
        localSession,
        authoritySnapshot: { ...authority },
        boundaryContextLost:
          localSession?.automationLifecycleKind === 'boundary_roundtrip' &&
          trimmedOrNull(localSession.runtimeCandidateKey) === null,
      },
    };

    return {
      ...header,
      schemaVersion: QA_TRUTH_SNAPSHOT_SCHEMA_VERSION,
      localSession,
      authoritySnapshot: authority,
      nativeProjection: projection,
      trackingHealth,
      parity,
      supportSurface,
      recoveryState: {
        persistedSession: withoutForeignRecords(persistedSession && { ...persistedSession }, owner),
        lastScan,
        startupTraceSummary: startup && {
          currentRunId: startup.currentRunId,
          latestRun: startup.latestRun,
          previousUncleanRun: startup.previousUncleanRun,
        },
      },
      outboxSummary: {
        queueDepth: queue.length,
        pendingAttendanceOutboxDepth: allPending.length,
        pendingAttendanceOutbox,
      },
      syncSummary: {
        ...status,
        failedItems: withoutForeignRecords(failedItems, owner).slice(0, SHOWN_FAILED_ITEMS),
        queueTableBreakdown: countByTable(queue),
      },
      complianceState: {
        lastComplianceAlerts,
        blockingReason: visibleSurface.topDialogId === 'session_expired' ? 'session_expired' : null,
      },
      visibleSurface,
      deviceContext: readDevice(),
      traces,
    };
  }

  readonly toGeneralSnapshot = toGeneralSnapshot;
  readonly toSnapshotDigest = digestOfTruthSnapshot;

  async buildGeneralSnapshot(runId: string): Promise<DiagnosticsSnapshot> {
    return toGeneralSnapshot(await this.build(runId));
  }

  /** Of the given snapshot of either kind, else of the phone as it is now. */
  async buildSnapshotDigest(runId: string, snapshot?: unknown): Promise<DiagnosticsSnapshotDigest> {
    if (!isRecord(snapshot)) return digestOfTruthSnapshot(await this.build(runId));
    return snapshot.schemaVersion === QA_TRUTH_SNAPSHOT_SCHEMA_VERSION
      ? digestOfTruthSnapshot(snapshot as unknown as QaTruthSnapshot)
      : digestOfGeneralSnapshot(snapshot);
  }
}

export const truthSnapshotBuilder = new TruthSnapshotBuilder();
