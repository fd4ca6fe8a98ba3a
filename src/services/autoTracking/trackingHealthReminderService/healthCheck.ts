/*
 * Judges from the last findings whether automatic attendance can work and turns the answer into
 * issue codes. `describeTrackingHealth` merges the core's live report with stored diagnostics into
 * a flat snapshot; `getIssueCodes` runs that through an ordered table, and `canAttemptSelfHeal`
 * needs both the codes and the snapshot they came from. It is pure reckoning: nothing is read from
 * the phone or changed here.
 */
import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { toCount, trimmedOrNull } from '@/utils/plainData';
import type { TrackingDiagnosticSnapshotV2 } from '../trackingDiagnosticSnapshotService';

/** What was found when somebody last looked; each part is null where nothing could be read. */
export interface HealthFindings {
  /** The native core decides attendance on this phone. */
  isNative: boolean;
  health: AttendanceCoreHealthSnapshot | null;
  projection: AttendanceCoreUiProjection | null;
  diagnostics: (Partial<TrackingDiagnosticSnapshotV2> & { reasonCodes?: unknown; servicesEnabled?: unknown }) | null;
}

/**
 * A stored truth counts only if it is on this list; any other text is ignored and the truth is
 * derived anew.
 */
const SCOPE_TRUTHS = [
  'confirmed_empty',
  'loading_with_local_scope',
  'loading_without_local_scope',
  'hydrated_ready',
  'mismatch_native_vs_js',
] as const;

const PERMISSION_CODES = [
  'permission_foreground_missing',
  'permission_background_missing',
  'permission_precise_missing',
];
/**
 * Wider than the permission codes: missing consent is drift as well, but does not by itself mean
 * that a permission is missing.
 */
const DRIFT_CODES = [...PERMISSION_CODES, 'permission_drift', 'consent_missing'];
const ACTIVE_LANES: unknown[] = ['pending_checkin', 'pending_exit', 'active_session'];

/** What was stored counts only while the core cannot be read: the worker may have put it right since. */
function readReasonCodes({ health, diagnostics }: HealthFindings): string[] {
  // The first list wins even when it is empty, so a core that reports no reasons silences the
  // stored ones. The lists are not merged.
  const lists = [health?.reasonCodes, diagnostics?.reasonCodes, diagnostics?.trackingHealthReasons];
  return (lists.find(Array.isArray) ?? []).filter((code) => typeof code === 'string');
}

/**
 * Taken from the return value, so a field added there is at once known to the issue table.
 */
export type TrackingHealthCheckSnapshot = ReturnType<typeof describeTrackingHealth>;

/** Whether automatic attendance can work, and why not. */
export function describeTrackingHealth(findings: HealthFindings) {
  const { isNative, projection, diagnostics } = findings;
  // Where the core does not decide, its report is set aside. Tracking then counts as inactive and
  // permissions are judged by the reason codes.
  const health = isNative ? findings.health : null;
  const reasonCodes = readReasonCodes(findings);
  const has = (...codes: string[]) => codes.some((code) => reasonCodes.includes(code));

  // Native counts take the higher of the stored and the live number: 2 stored and 3 armed now give
  // 3. The runtime count falls back to `worksitesLoaded` only where it is null or absent, so a
  // stored 0 stays 0.
  const counts = {
    runtimeWorksitesCount: toCount(diagnostics?.runtimeWorksitesCount ?? diagnostics?.worksitesLoaded),
    localGeofencedScopeCount: toCount(diagnostics?.localGeofencedScopeCount),
    nativeSiteCacheCount: Math.max(toCount(diagnostics?.nativeSiteCacheCount), toCount(health?.worksitesLoaded?.count)),
    nativeArmedGeofenceCount: Math.max(
      toCount(diagnostics?.nativeArmedGeofenceCount),
      toCount(health?.armedGeofenceCount),
    ),
  };
  // Any one sign is enough, even a site name in the projection while the counts are 0.
  const isScopeSeenByCore =
    isNative &&
    (projection?.trackingEnabled === true ||
      counts.nativeArmedGeofenceCount > 0 ||
      counts.nativeSiteCacheCount > 0 ||
      trimmedOrNull(projection?.siteName) !== null);
  // Wider than the line above, as sites known to the app alone count too. It keeps an old
  // 'no_worksites' code from being reported while sites are in sight.
  const isScopeSeen = isScopeSeenByCore || Object.values(counts).some((count) => count > 0);

  const deriveScopeTruth = () => {
    const { runtimeWorksitesCount, localGeofencedScopeCount } = counts;
    // Sites in sight come before the reason code, so 'no_worksites' confirms an empty scope only
    // when no site is seen.
    if (isScopeSeenByCore || runtimeWorksitesCount > 0 || localGeofencedScopeCount > 0) return 'hydrated_ready';
    return has('no_worksites') ? 'confirmed_empty' : 'loading_without_local_scope';
  };
  const scopeTruth = SCOPE_TRUTHS.find((truth) => truth === diagnostics?.scopeTruth) ?? deriveScopeTruth();
  const hasConfirmedNonEmptyScope = scopeTruth === 'hydrated_ready';

  const { foreground, background, precise } = health?.permissions ?? {};
  // Picks the first real boolean, so a live `false` is kept and not passed over for a stored
  // `true`.
  const servicesEnabled = [health?.servicesEnabled, diagnostics?.servicesEnabled].find(
    (value) => typeof value === 'boolean',
  );
  // Without a health report `trackingActive` is false, even if the projection says that tracking
  // is on. With one, a single sign of life is enough, such as an open session lane or a healthy
  // provider.
  return {
    hasPermissions: health ? Boolean(foreground && background && precise) : !has(...PERMISSION_CODES),
    permissionSource: 'native_core',
    hasPermissionDrift: has(...DRIFT_CODES),
    hasNoWorksites: has('no_worksites') && !isScopeSeen,
    hasConfirmedNonEmptyScope,
    // Nobody is sent to the phone's settings for a switch that could not be read.
    servicesEnabled: servicesEnabled !== false,
    trackingActive:
      health !== null &&
      (projection?.trackingEnabled === true ||
        ACTIVE_LANES.includes(health.pendingLane) ||
        health.providerHealthy === true ||
        isScopeSeenByCore),
    provider: 'native_core',
    reasonCodes,
    hasUserStoppedApp: has('user_stopped_app_suspected', 'user_stopped_app'),
    hasBatteryOptimizationRisk: has('battery_optimization_risk', 'background_restricted'),
    hasProviderSignalStale: has('provider_signal_stale') && hasConfirmedNonEmptyScope,
    scopeTruth,
    scopeMismatch: diagnostics?.scopeMismatch === true,
    ...counts,
    confirmedEmptySource: trimmedOrNull(diagnostics?.confirmedEmptySource),
  };
}

type Issue = readonly [code: string, applies: (snapshot: TrackingHealthCheckSnapshot) => boolean];

/** The first that applies names the whole set in reports. */
const ISSUES: readonly Issue[] = [
  ['permissions_missing', (snapshot) => !snapshot.hasPermissions],
  ['permission_drift', (snapshot) => snapshot.hasPermissionDrift],
  ['no_worksites', (snapshot) => snapshot.hasNoWorksites],
  ['user_stopped_app', (snapshot) => snapshot.hasUserStoppedApp],
  ['battery_optimization_risk', (snapshot) => snapshot.hasBatteryOptimizationRisk],
  ['provider_signal_stale', (snapshot) => snapshot.hasProviderSignalStale],
  ['location_services_disabled', (snapshot) => !snapshot.servicesEnabled],
  ['background_tracking_inactive', (snapshot) => !snapshot.trackingActive],
  ['provider_inactive', (snapshot) => !snapshot.trackingActive && snapshot.hasConfirmedNonEmptyScope],
];

export function getIssueCodes(snapshot: TrackingHealthCheckSnapshot): string[] {
  // Keeps the order of the table, on which the leading issue depends. An inactive runtime with a
  // confirmed scope yields both 'background_tracking_inactive' and 'provider_inactive'; without
  // that scope it yields just the first.
  return ISSUES.filter(([, applies]) => applies(snapshot)).map(([code]) => code);
}

/** The same for the same set of issues. */
export function issueSignature(issues: readonly string[]): string {
  // Sorts a copy, because the order of the caller's list still tells which issue leads.
  return [...issues].sort().join('|');
}

/**
 * One of these is enough to rule out an attempt, whatever else is in the list.
 */
const BEYOND_SELF_HEALING = ['permission_drift', 'no_worksites', 'user_stopped_app', 'battery_optimization_risk'];

/** Only a runtime that sleeps although nothing keeps it from working may come back by itself. */
export function canAttemptSelfHeal(issues: readonly string[], snapshot: TrackingHealthCheckSnapshot): boolean {
  // Requiring 'provider_inactive' also requires a confirmed scope, since that issue does not arise
  // without one. A stale provider signal does not stand in the way, as it is not on the list
  // above.
  return (
    snapshot.hasPermissions &&
    snapshot.servicesEnabled &&
    !issues.some((issue) => BEYOND_SELF_HEALING.includes(issue)) &&
    issues.includes('background_tracking_inactive') &&
    issues.includes('provider_inactive')
  );
}
