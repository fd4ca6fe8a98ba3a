/*
 * Builds one flat diagnostic record out of what the tracking, its health, the sync, the session
 * authority and the native core each report. syncTruthOf is worked out first and passed to
 * describeDiagnostics, which merges the sources where they overlap. describePublished then lays a
 * published snapshot over that record, so its settled values replace the merged ones. The
 * functions keep no state and change none of their inputs.
 */
import type { TrackingHealthStateV2 } from '@/services/attendanceCore/trackingHealthState';
import {
  type ActivityDegradedState,
  deriveActivityDegradedState,
} from '@/services/foundation/reliability/activityDegradation';
import type { SyncTruthState } from '@/services/foundation/reliability/syncTruth';
import type { SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { deriveSyncTruth } from '@/services/timeTracking/syncTruth';
import { findActivitySensing } from '@/services/timeTracking/timeTrackingService/partners';
import type { AuthoritySnapshot } from '@/services/timeTracking/timeTrackingService/types';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import type { TrackingDiagnosticSnapshotV2 } from '../trackingDiagnosticSnapshotService';
import { type NativeWatch, readNativeOutbox } from './nativeWatch';
import type { SeamlessScopeState } from './types';

/** What the tracking knows of itself and its neighbours at one moment. */
export interface DiagnosticFacts {
  scope: SeamlessScopeState;
  health: TrackingHealthStateV2;
  syncStatus: SyncStatus;
  authority: AuthoritySnapshot;
  /**
   * Just the two parts that are read here, so a caller can supply them without a whole
   * NativeWatch.
   */
  native: Pick<NativeWatch, 'shadow' | 'isHealthUnavailable'>;
  hasLocalSession: boolean;
  todayEntry: ServerTimeEntry | null | undefined;
}

/**
 * The server counts as having an active entry when today's entry exists and has no checkOut; a
 * null or undefined entry counts as none.
 */
export function syncTruthOf({ authority, syncStatus, hasLocalSession, todayEntry }: DiagnosticFacts): SyncTruthState {
  return deriveSyncTruth(authority, {
    hasLocalActiveSession: hasLocalSession,
    hasServerActiveEntry: Boolean(todayEntry) && !todayEntry?.checkOut,
    syncStatus,
  });
}

function deriveDegradedState(syncTruthCode: string, syncStatus: SyncStatus): ActivityDegradedState {
  // Without activity sensing both services are undefined and the readings below come out
  // undefined. Each reading has its own attempt, so one that throws does not cost the others.
  const { activityCollectionService: collection, sensorFusionService: fusion } = findActivitySensing() ?? {};
  return deriveActivityDegradedState({
    syncTruthCode,
    syncStatus,
    gpsHealth: attempt(() => collection?.getGpsHealth?.()),
    sensorAvailability: attempt(() => fusion?.getActiveSensors?.()),
    sensorFusionActive: attempt(() => collection?.isSensorFusionActive?.()),
  });
}

/** The picture that the parts of the application give, where they disagree the one that knows of more sites. */
export function describeDiagnostics(facts: DiagnosticFacts, syncTruth: SyncTruthState) {
  const { scope, health, syncStatus, authority, native } = facts;
  const { health: core, projection } = native.shadow;
  const degraded = deriveDegradedState(syncTruth.code, syncStatus);
  // A missing core counts as zero sites, which cannot raise the maximum taken for sitesCount
  // below.
  const coreSites = core?.worksitesLoaded?.count ?? 0;
  const coreGeofences = core?.armedGeofenceCount ?? 0;
  const outbox = readNativeOutbox(core);
  // Health overrules the scope on these two findings alone; with other values scopeTruth stays as
  // the scope has it.
  const isTruthOfHealth = ['mismatch_native_vs_js', 'loading_with_local_scope'].includes(health.scopeTruth);
  // The larger count wins, so a source that has not caught up does not hide sites: 3 in the scope
  // and 5 in health give 5. For sitesCount an assignment known to be empty comes before this and
  // gives 0. The native counts differ: with a core present its own number stands, even if it is
  // lower, so 2 from the core beats 3 and 5.
  const localGeofencedScopeCount = Math.max(scope.localGeofencedScopeCount, health.localGeofencedScopeCount);
  return {
    ...scope,
    sitesCount: scope.assignmentScopeEmpty
      ? 0
      : Math.max(scope.sitesCount, health.worksitesLoaded, health.localGeofencedScopeCount, coreSites),
    localGeofencedScopeCount,
    nativeSiteCacheCount: core ? coreSites : Math.max(scope.nativeSiteCacheCount, health.nativeSiteCacheCount),
    nativeArmedGeofenceCount: core
      ? coreGeofences
      : Math.max(scope.nativeArmedGeofenceCount, health.nativeArmedGeofenceCount),
    scopeTruth: isTruthOfHealth ? health.scopeTruth : scope.scopeTruth,
    scopeSource: health.scopeSource === 'none' ? scope.scopeSource : health.scopeSource,
    scopeMismatch: health.scopeMismatch || scope.scopeMismatch,
    confirmedEmptySource: health.confirmedEmptySource ?? scope.confirmedEmptySource,
    projectsMissingGeometryCount: Math.max(scope.projectsMissingGeometryCount, health.projectsMissingGeometryCount),

    trackingHealthEffectiveState: health.effectiveState,
    trackingHealthReasons: health.reasonCodes,
    trackingHealthProvider: health.providerRuntime.provider,
    trackingHealthWorksitesLoaded: health.worksitesLoaded,
    trackingHealthRefreshedAt: health.refreshedAt,

    syncTruthCode: syncTruth.code,
    syncTruthLabel: syncTruth.label,
    syncTruthReason: syncTruth.reason,
    syncTruthSeverity: syncTruth.severity,
    authoritySource: authority.source,
    authorityConflicts: authority.conflicts,
    authorityBootstrappedFromServer: authority.bootstrappedFromServer,
    authorityBootstrapDecision: authority.bootstrapDecision,
    authorityDegradedState: authority.degradedState,
    degradedMode: degraded.mode,
    degradedSeverity: degraded.severity,
    degradedLabel: degraded.label,
    degradedReason: degraded.reason,
    minimalTrackingEnabled: degraded.minimalTrackingEnabled,
    heartbeatIntervalSeconds: syncStatus.heartbeatIntervalSeconds ?? null,
    heartbeatReason: syncStatus.heartbeatReason ?? null,
    offlineV2DeadLetterCount: syncStatus.offlineV2DeadLetterCount,
    offlineV2NeedsReviewCount: syncStatus.offlineV2NeedsReviewCount,

    nativeShadowAvailable: core !== null && projection !== null,
    nativeShadowMode: projection?.mode ?? null,
    nativeShadowTrackingEnabled: projection?.trackingEnabled ?? false,
    nativeShadowSiteName: projection?.siteName ?? null,
    nativeShadowProviderRuntime: core?.providerRuntime ?? null,
    nativeShadowWorksitesLoadedCount: coreSites,
    nativeShadowArmedGeofenceCount: coreGeofences,
    nativeShadowReasonCodes: core?.reasonCodes ?? [],
    nativeShadowLastProviderEventAgeMs: core?.lastProviderEventAgeMs ?? null,
    nativeShadowLastLocationAgeMs: core?.lastLocationAgeMs ?? null,
    nativeOutboxDepth: outbox.depth,
    nativeOldestOutboxAgeMs: outbox.oldestAgeMs,
    nativeOutboxStale: outbox.isStale,
    nativeHealthSnapshotUnavailable: native.isHealthUnavailable,
    nativeHealthSnapshotErrorCode: native.isHealthUnavailable ? 'native_health_snapshot_unavailable' : null,
  };
}

/**
 * Derived from the function's result, so a field added to the record appears in the type without a
 * second declaration.
 */
export type SeamlessDiagnosticRecord = ReturnType<typeof describeDiagnostics>;

/** The record as screens show it: settled where the published snapshot has settled it. */
export function describePublished(
  record: SeamlessDiagnosticRecord,
  published: TrackingDiagnosticSnapshotV2,
  { health }: NativeWatch['shadow'],
) {
  // A null or undefined published value leaves the merged one in place. The worksite counts below
  // have no such fallback and are taken from the published snapshot as they are.
  const assignmentScopeStatus = published.assignmentScopeStatus ?? record.assignmentScopeStatus;
  // Worked out again from the settled status, so the flag and sitesCount agree with it: status
  // 'empty' gives true and 0 even if worksitesLoaded is 4, while another status gives false and 4.
  const isEmpty = assignmentScopeStatus === 'empty';
  const { worksitesLoaded } = published;
  return {
    ...record,
    assignmentScopeStatus,
    scopeTruth: published.scopeTruth ?? record.scopeTruth,
    scopeSource: published.scopeSource ?? record.scopeSource,
    confirmedEmptySource: published.confirmedEmptySource ?? record.confirmedEmptySource,
    assignmentScopeEmpty: isEmpty,
    runtimeWorksitesCount: worksitesLoaded,
    worksitesLoaded,
    sitesCount: isEmpty ? 0 : worksitesLoaded,
    scopeMismatch: published.scopeMismatch,
    localGeofencedScopeCount: published.localGeofencedScopeCount,
    nativeSiteCacheCount: published.nativeSiteCacheCount,
    nativeArmedGeofenceCount: published.nativeArmedGeofenceCount,
    worksitesLoadedState: published.worksitesLoadedState,
    isProvisional: published.isProvisional,
    nativeShadowMonitorState: health?.monitorState ?? null,
    nativeShadowEligibilityState: health?.eligibilityState ?? null,
    nativeShadowLaunchCause: health?.launchCause ?? null,
    nativeShadowAccuracyAuthorization: health?.accuracyAuthorization ?? null,
    nativeShadowBackgroundAppRefreshEnabled: health?.backgroundAppRefreshEnabled ?? null,
    diagnosticAuthoritySource: 'derived_snapshot' as const,
  };
}

/**
 * The shape after the published snapshot has been laid over the record; it holds the merged fields
 * together with those added here.
 */
export type SeamlessDiagnosticState = ReturnType<typeof describePublished>;
