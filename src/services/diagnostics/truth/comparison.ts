/*
 * Arranges the gathered sources into two views: a flat list of states that bear on what the worker
 * sees, and a nested comparison of the application's state with the native core's. Most of it
 * comes from the sources handed in, but the consent flags and the tracking state are read from
 * their live stores at the moment of the call. Where both the running and the stored configuration
 * can answer, the running one is asked first. What is not known mostly becomes null, while counts
 * become 0.
 */
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { useAuthStore } from '@/store/authStore';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull, trimmedOrNull } from '@/utils/plainData';
import type { TruthSources } from './sources';

export interface TraceHeader {
  runId: string;
  ts: number;
  source: 'truth_snapshot_builder';
}

/**
 * Follows from what the builder returns, so a member added or renamed there changes this type for
 * its users too.
 */
export type SupportSurfaceState = ReturnType<typeof buildSupportSurface>;

/**
 * Keeps "not known" apart from "no": only a real boolean passes, and a missing value becomes null,
 * not false.
 */
const booleanOrNull = (value: unknown) => (typeof value === 'boolean' ? value : null);

/**
 * Spreading null gives an empty record, so a missing configuration is as harmless here as one
 * without a lifecycle. Callers can read members of the result without a check of their own.
 */
function lifecycleOf(config: object | null): PlainRecord {
  const { automationLifecycle }: PlainRecord = { ...config };
  return isRecord(automationLifecycle) ? automationLifecycle : {};
}

/** What could stand between the worker and the sight of his attendance. */
export function buildSupportSurface(header: TraceHeader, sources: TruthSources) {
  const { trackingHealth: health, projection, automationUi, config, storedConfig } = sources;
  const { hasTrackingConsent, trackingConsentAccepted } = useAuthStore.getState();
  const { routeId, screenId, topModalId, topDialogId, bannerId } = sources.surface;
  const reasons: unknown = health.trackingHealthReasons;
  // A missing field and one that is no number both count as 0, and '3' counts as 3. A 0 in the
  // result can therefore also mean that nothing was known.
  const count = (field: string) => finiteOrNull(Number(health[field] ?? 0)) ?? 0;
  return {
    ...header,
    schemaVersion: 'support_surface_state_v1',
    ...{ routeId, screenId, topModalId, topDialogId, bannerId },
    hasTrackingConsent: booleanOrNull(hasTrackingConsent),
    trackingConsentAccepted: booleanOrNull(trackingConsentAccepted),
    trackingHealthEffectiveState: textOrNull(health.trackingHealthEffectiveState),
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
    scopeTruth: textOrNull(health.scopeTruth),
    assignmentScopeStatus: textOrNull(health.assignmentScopeStatus),
    confirmedEmptySource: textOrNull(health.confirmedEmptySource),
    localGeofencedScopeCount: count('localGeofencedScopeCount'),
    nativeSiteCacheCount: count('nativeSiteCacheCount'),
    nativeArmedGeofenceCount: count('nativeArmedGeofenceCount'),
    lastComplianceAlerts: sources.complianceAlerts,
  };
}

/** What the application thinks beside what the native core thinks. */
export function buildParity(sources: TruthSources) {
  // The target project in the key is taken from the running lifecycle, then the stored one, then
  // the local session. A missing native side leaves nativeRuntime null as a whole, whereas a
  // native side that lacks a part has null for that part alone. boundaryContextLost needs a
  // session of the kind 'boundary_roundtrip' whose runtimeCandidateKey is missing or blank;
  // without a session it is false.
  const { holder, native, config, storedConfig, localSession, authority, automationUi, workSites } = sources;
  return {
    key: {
      companyId: holder.companyId,
      workerId: holder.workerId,
      sessionGeneration: holder.sessionGeneration,
      runtimeLifecycleFingerprint: native?.configSnapshot?.runtimeLifecycleFingerprint ?? null,
      targetProjectId:
        textOrNull(lifecycleOf(config).targetProjectId) ??
        trimmedOrNull(lifecycleOf(storedConfig).targetProjectId) ??
        localSession?.projectId ??
        null,
    },
    pontajConfig: config && { ...config },
    persistedPontajConfig: storedConfig,
    jsRuntime: { trackingState: seamlessTracking.getState(), automationUi, sites: workSites },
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
}
