/*
 * Turns a health report of the native core into the one state that describes automatic attendance.
 * The mapping first reduces the report to a few signs: cleaned reason codes, the reported state
 * and whether the core tracks. An ordered table of rules picks the effective state from those
 * signs, and the provider details are then built from the same signs and that state. What the
 * caller knows about its work sites takes precedence over what the report implies. Without a
 * report a fixed blocked state is returned, and an incomplete one throws.
 */
import type { AttendanceCoreHealthSnapshot, WorkSite } from '#platform/attendanceCore';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** How the caller came by the work sites that it passes on; every value is the caller's own. */
export interface WorkSiteScope {
  /**
   * Null and undefined both mean that the caller does not say. The value then follows from the
   * number of loaded sites: "hydrated_ready" above zero, otherwise "loading_without_local_scope".
   */
  scopeTruth?: string | null;
  scopeSource?: string | null;
  scopeMismatch?: boolean | null;
  /**
   * The caller's counts are taken as they are, without the rounding that the core's counts get.
   */
  localGeofencedScopeCount?: number | null;
  /**
   * Falls back to the number of loaded sites, and the armed count below to the core's own.
   */
  nativeSiteCacheCount?: number | null;
  nativeArmedGeofenceCount?: number | null;
  confirmedEmptySource?: string | null;
  projectsMissingGeometryCount?: number | null;
}

/**
 * "inactive" has no rule of its own: it is what remains when none of the rules holds.
 */
export type TrackingEffectiveState = 'ready' | 'degraded' | 'blocked' | 'inactive';

/** The health of automatic attendance. What the core leaves out of its report stays undefined here. */
export interface TrackingHealthStateV2 {
  permissions: {
    foregroundGranted: boolean | undefined;
    backgroundGranted: boolean | undefined;
    preciseGranted: boolean | undefined;
    consentAccepted: boolean | undefined;
  };
  servicesEnabled: boolean | undefined;
  providerRuntime: TrackingProviderRuntime;
  /**
   * Registered means that at least one geofence is armed, running that the core tracks. With two
   * geofences armed and sensing forbidden, the first is true and the second false.
   */
  taskRuntime: { geofenceTaskRegistered: boolean; geofenceRunning: boolean };
  /**
   * The core's own count, or the number of sites passed in when it reports none. The runtime count
   * further down is always the number passed in, so the two can differ.
   */
  worksitesLoaded: number;
  scopeTruth: string;
  scopeSource: string;
  scopeMismatch: boolean;
  localGeofencedScopeCount: number;
  runtimeWorksitesCount: number;
  nativeSiteCacheCount: number;
  nativeArmedGeofenceCount: number;
  confirmedEmptySource: string | null;
  projectsMissingGeometryCount: number;
  sloEligibility: {
    isEligible: boolean | undefined;
    exclusionClass: string | null | undefined;
    exclusionReasonCodes: string[];
  };
  effectiveState: TrackingEffectiveState;
  /** As the native core reports them, in its order. */
  reasonCodes: string[];
  /**
   * The same reading of the clock from which the time of the last provider signal is reckoned.
   */
  refreshedAt: number;
}

/**
 * Derived from the mapping, so a field added there becomes required in the default state too. That
 * is why the default spells out even the fields that are undefined.
 */
export type TrackingProviderRuntime = ReturnType<typeof mapProviderRuntime>;
const UNAVAILABLE = 'attendance_core_unavailable';

/** Where nothing is known of the native core. */
export function createDefaultHealthState(): TrackingHealthStateV2 {
  // Built anew on each call, so callers share no arrays or nested objects, and the refresh time is
  // that of the call.
  return {
    permissions: { foregroundGranted: false, backgroundGranted: false, preciseGranted: false, consentAccepted: false },
    servicesEnabled: false,
    providerRuntime: {
      provider: 'native_core',
      isTracking: false,
      trackingMode: 'inactive',
      networkOnline: null,
      playServicesAvailable: null,
      locationPrecision: 'unknown',
      degradedOfflineModeActive: false,
      degradedOfflineReason: 'none',
      nativeGeofenceCount: 0,
      armedGeofenceCount: 0,
      providerSignalAgeMs: null,
      lastProviderSignalSource: null,
      lastProviderSignalAt: null,
      lastLocationAgeMs: null,
      batteryOptimizationRisk: false,
      batteryRestricted: false,
      batteryOptimizationCheckedAt: null,
      allowlistState: 'unknown',
      backgroundRestrictionState: null,
      persistedTrackingExpected: false,
      trackingExpectedSinceMs: null,
      suspectedUserStoppedApp: false,
      providerRuntimeTransitionCount: 0,
      staleSignalDetectionCount: 0,
      actualFixCount: 0,
      actualEvaluationCount: 0,
      sitesEvaluatedCount: 0,
      sitesInRangeCount: 0,
      staleSignalActive: false,
      coverageDeficitActive: false,
      lastProviderRuntimeTransitionAt: null,
      previousProviderRuntime: null,
      lastWakeSource: null,
      lastWakeReason: null,
      coverageDeficitReason: null,
      expectedFixCadenceMs: null,
      armedButSilentMs: null,
      timeSinceLastFixMs: null,
      timeSinceLastEvaluationMs: null,
      coverageRatio: null,
      decisionDeadlineWake: undefined,
      rebootRecovery: undefined,
    },
    taskRuntime: { geofenceTaskRegistered: false, geofenceRunning: false },
    worksitesLoaded: 0,
    scopeTruth: 'loading_without_local_scope',
    scopeSource: 'none',
    scopeMismatch: false,
    localGeofencedScopeCount: 0,
    runtimeWorksitesCount: 0,
    nativeSiteCacheCount: 0,
    nativeArmedGeofenceCount: 0,
    confirmedEmptySource: null,
    projectsMissingGeometryCount: 0,
    sloEligibility: { isEligible: false, exclusionClass: 'configuration', exclusionReasonCodes: [UNAVAILABLE] },
    effectiveState: 'blocked',
    reasonCodes: [UNAVAILABLE],
    refreshedAt: phoneTime.now(),
  };
}

function normalizeReasonCodes(value: unknown): string[] {
  // Anything but an array counts as no codes, and entries that are not strings are dropped. Order,
  // duplicates and spaces stay: [1, 'a', 'a'] gives ['a', 'a'].
  return Array.isArray(value) ? value.filter((code) => typeof code === 'string') : [];
}

/**
 * Cuts off fractions and lifts negative numbers to zero: 2.7 gives 2 and -3 gives 0. Null stands
 * for no usable number and is kept apart from zero, so that the caller can choose its own
 * fallback.
 */
function wholeCount(value: unknown): number | null {
  const count = finiteOrNull(value);
  return count === null ? null : Math.max(0, Math.trunc(count));
}

/**
 * What the rules for the state and for the reason both look at. Passing one object to both keeps
 * them judging the same facts.
 */
interface Signs {
  codes: readonly string[];
  nativeState: string | null | undefined;
  isTracking: boolean;
}

const CLOCK_UNCERTAIN = 'provider_evidence_clock_uncertain';
/**
 * Compared with the pending lane of the report, not with its effective state, although
 * "active_session" occurs in both. The element type is unknown so that any reported value can be
 * looked up without a cast.
 */
const ACTIVE_LANES: unknown[] = ['active_session', 'pending_checkin', 'pending_exit'];
const RESTRICTED_STATES: unknown[] = ['background_restricted', 'rare_bucket', 'restricted_bucket'];

/**
 * Doubt about the clock does not count for a blocked or manual core: the first stays blocked, and
 * the second is degraded by its own rule with the reason "none". The state table and the reason
 * both ask here, so they agree on when the doubt counts.
 */
function isClockInDoubt({ codes, nativeState }: Signs): boolean {
  return nativeState !== 'blocked' && nativeState !== 'manual_only' && codes.includes(CLOCK_UNCERTAIN);
}

/** The first that holds decides: the core can call itself active or blocked while it misses fixes. */
const EFFECTIVE_STATES: readonly [holds: (signs: Signs) => boolean, state: TrackingEffectiveState][] = [
  [({ codes }) => codes.includes('coverage_deficit'), 'degraded'],
  [isClockInDoubt, 'degraded'],
  [({ nativeState }) => nativeState === 'active_session' || nativeState === 'cold_armed', 'ready'],
  [({ nativeState }) => nativeState === 'manual_only', 'degraded'],
  [({ nativeState }) => nativeState === 'blocked', 'blocked'],
  [({ isTracking }) => isTracking, 'ready'],
];

/**
 * Ordered by precedence: the first of these that the core reports becomes the reason, wherever it
 * stands in the report.
 */
const DEGRADING_CODES = [
  'coverage_deficit',
  'provider_location_sample_stale',
  'provider_signal_stale',
  'provider_inactive',
];

/**
 * Does not look at the effective state, so a ready or inactive core can carry a reason as well.
 * Codes ['provider_inactive', 'coverage_deficit'] give "coverage_deficit", and a doubtful clock is
 * named only when none of the listed codes is present.
 */
function degradedReason(signs: Signs): string {
  const code = DEGRADING_CODES.find((candidate) => signs.codes.includes(candidate));
  return code ?? (isClockInDoubt(signs) ? CLOCK_UNCERTAIN : 'none');
}

function locationPrecision(reported: unknown): 'precise' | 'approximate' | 'unknown' {
  if (reported === 'precise') return 'precise';
  // The core calls precise location "blocked" when only the approximate one is granted.
  return reported === 'blocked' ? 'approximate' : 'unknown';
}

/**
 * The return type is left to inference because the exported runtime type is taken from it.
 */
function mapProviderRuntime(
  native: AttendanceCoreHealthSnapshot,
  signs: Signs,
  effectiveState: TrackingEffectiveState,
  armedCount: number,
  now: number,
) {
  const { isTracking } = signs;
  // An age, not a time. With now at 1,000,000 and an age of 4,000 the last signal came at 996,000;
  // without a numeric age that time is null.
  const signalAgeMs = native.lastProviderEventAgeMs;
  // Missing counters become 0, missing flags false and most other gaps null. Fields copied without
  // a fallback, such as the signal age or the restriction state, stay undefined when the core
  // leaves them out.
  return {
    provider: 'native_core',
    isTracking,
    trackingMode: isTracking ? 'native' : 'inactive',
    networkOnline: null,
    playServicesAvailable: native.playServicesAvailable,
    locationPrecision: locationPrecision(native.precision),
    degradedOfflineModeActive: effectiveState === 'degraded',
    degradedOfflineReason: degradedReason(signs),
    nativeGeofenceCount: armedCount,
    armedGeofenceCount: armedCount,
    providerSignalAgeMs: signalAgeMs,
    lastProviderSignalSource: native.lastWakeSource ?? null,
    lastProviderSignalAt: typeof signalAgeMs === 'number' ? now - signalAgeMs : null,
    lastLocationAgeMs: native.lastLocationAgeMs,
    batteryOptimizationRisk: native.powerState === 'battery_optimization_active',
    batteryRestricted: RESTRICTED_STATES.includes(native.restrictedState),
    batteryOptimizationCheckedAt: native.batteryOptimizationCheckedAt ?? null,
    allowlistState: native.allowlistState ?? 'unknown',
    backgroundRestrictionState: native.restrictedState,
    persistedTrackingExpected: isTracking,
    trackingExpectedSinceMs: null,
    suspectedUserStoppedApp: Boolean(native.userStopped) || native.userForceQuitSuspected === true,
    providerRuntimeTransitionCount: native.providerRuntimeTransitionCount ?? 0,
    staleSignalDetectionCount: native.staleSignalDetectionCount ?? 0,
    actualFixCount: native.actualFixCount ?? 0,
    actualEvaluationCount: native.actualEvaluationCount ?? 0,
    sitesEvaluatedCount: native.sitesEvaluatedCount ?? 0,
    sitesInRangeCount: native.sitesInRangeCount ?? 0,
    staleSignalActive: native.staleSignalActive ?? false,
    coverageDeficitActive: native.coverageDeficitActive ?? false,
    lastProviderRuntimeTransitionAt: native.lastProviderRuntimeTransitionAt ?? null,
    previousProviderRuntime: native.previousProviderRuntime ?? null,
    lastWakeSource: native.lastWakeSource ?? null,
    lastWakeReason: native.lastWakeReason ?? null,
    coverageDeficitReason: native.coverageDeficitReason ?? null,
    expectedFixCadenceMs: native.expectedFixCadenceMs ?? null,
    armedButSilentMs: native.armedButSilentMs ?? null,
    timeSinceLastFixMs: native.timeSinceLastFixMs ?? null,
    timeSinceLastEvaluationMs: native.timeSinceLastEvaluationMs ?? null,
    coverageRatio: native.coverageRatio ?? null,
    decisionDeadlineWake: native.decisionDeadlineWake,
    rebootRecovery: native.rebootRecovery,
  };
}

/** Throws for a report without permissions or eligibility: whoever holds an earlier state keeps it then. */
export function mapNativeHealthToTrackingHealth(
  native: AttendanceCoreHealthSnapshot | null | undefined,
  sites: readonly WorkSite[],
  scope: WorkSiteScope = {},
): TrackingHealthStateV2 {
  // No report at all is a normal answer and yields the blocked default, unlike a report with parts
  // missing, which throws below.
  if (!native) return createDefaultHealthState();
  const { permissions, sloEligibility, effectiveState: nativeState } = native;
  if (!permissions || !sloEligibility) throw new Error('native_health_snapshot_incomplete');

  // Read once, so that the refresh time and the time of the last signal refer to the same moment.
  const now = phoneTime.now();
  const codes = normalizeReasonCodes(native.reasonCodes);
  const armedCount = wholeCount(native.armedGeofenceCount) ?? 0;
  // Zero from the core is kept, since only null or undefined falls through to the number of sites
  // passed in.
  const loadedCount = wholeCount(native.worksitesLoaded?.count) ?? sites.length;
  // Only an explicit false forbids sensing; a report that does not mention it counts as permitted.
  // After that one sign is enough: an active lane, a healthy provider or an armed geofence.
  const isTracking =
    native.sensingPermitted !== false &&
    (ACTIVE_LANES.includes(native.pendingLane) || native.providerHealthy === true || armedCount > 0);
  const signs: Signs = { codes, nativeState, isTracking };
  // The first matching rule wins. A "blocked" core with the code "coverage_deficit" is degraded,
  // because that rule comes before the blocked one. An unknown state with one armed geofence
  // reaches the last rule and is ready; without any sign of tracking it is inactive.
  const effectiveState = EFFECTIVE_STATES.find(([holds]) => holds(signs))?.[1] ?? 'inactive';

  return {
    permissions: {
      foregroundGranted: permissions.foreground,
      backgroundGranted: permissions.background,
      preciseGranted: permissions.precise,
      consentAccepted: permissions.consent,
    },
    servicesEnabled: native.servicesEnabled,
    providerRuntime: mapProviderRuntime(native, signs, effectiveState, armedCount, now),
    taskRuntime: { geofenceTaskRegistered: armedCount > 0, geofenceRunning: isTracking },
    worksitesLoaded: loadedCount,
    scopeTruth: scope.scopeTruth ?? (loadedCount > 0 ? 'hydrated_ready' : 'loading_without_local_scope'),
    scopeSource: scope.scopeSource ?? (loadedCount > 0 ? 'cached_worksites' : 'none'),
    scopeMismatch: scope.scopeMismatch === true,
    localGeofencedScopeCount: scope.localGeofencedScopeCount ?? 0,
    runtimeWorksitesCount: sites.length,
    nativeSiteCacheCount: scope.nativeSiteCacheCount ?? loadedCount,
    nativeArmedGeofenceCount: scope.nativeArmedGeofenceCount ?? armedCount,
    confirmedEmptySource: scope.confirmedEmptySource ?? null,
    projectsMissingGeometryCount: scope.projectsMissingGeometryCount ?? 0,
    sloEligibility: {
      isEligible: sloEligibility.eligible,
      exclusionClass: sloEligibility.exclusionClass,
      exclusionReasonCodes: normalizeReasonCodes(sloEligibility.exclusionReasonCodes),
    },
    effectiveState,
    reasonCodes: codes,
    refreshedAt: now,
  };
}
