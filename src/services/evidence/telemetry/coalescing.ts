/*
 * Decides whether a runtime health snapshot needs uploading again by comparing it with the last
 * one recorded as uploaded. A snapshot is reduced to a sorted list of reasons, a severity drawn
 * from that list and a signature that contains both. The stored record keeps time, signature and
 * severity under one key, so it describes a single upload. The record has to be written after the
 * upload has succeeded: written earlier, it would hold back the next try of a snapshot that never
 * arrived.
 */
import { keyValue } from '#platform/keyValue';
import { isWaitOver, phoneTime } from '@/utils/time';
import { asRecord, finite, parseRecord } from '../values';
import type { ReportedRuntimeHealth } from './types';

const KEY = '@runtime_health_coalesce_v1';
/**
 * A healthy repeat is held back for 6 hours, a bad one for 15 minutes.
 */
const QUIET_FOR_MS = { healthy: 21_600_000, bad: 900_000 };
const STALE_LOCATION_MS = 900_000;
const CAPPED_BACKLOG = 200;

export function runtimeHealthReasons(snapshot: ReportedRuntimeHealth): string[] {
  const { permissions, providerRuntime: provider, nativeProjection, sync } = snapshot;
  // Any state other than the sound one gives a reason, so a value unknown here counts as bad; a
  // missing or empty state gives none.
  const unless = (prefix: string, state: unknown, sound?: string) =>
    typeof state === 'string' && state !== '' && state !== sound && `${prefix}${state}`;
  const reasons = [
    permissions?.foregroundGranted === false && 'foreground_permission_missing',
    permissions?.backgroundGranted === false && 'background_permission_missing',
    permissions?.preciseGranted === false && 'precise_permission_missing',
    permissions?.trackingConsentAccepted === false && 'tracking_consent_missing',
    snapshot.servicesEnabled === false && 'location_services_disabled',
    provider?.batteryRestricted === true && 'battery_restricted',
    provider?.batteryOptimizationRisk === true && 'battery_optimization_risk',
    unless('allowlist_', provider?.allowlistState, 'allowlisted'),
    unless('background_', provider?.backgroundRestrictionState, 'not_restricted'),
    provider?.degradedOfflineModeActive === true && 'degraded_offline',
    unless('native_blocked_', nativeProjection?.blockingReasonCode),
    snapshot.foregroundServiceStartFailed === true && 'foreground_service_failed',
    (sync?.failedItems ?? 0) > 0 && 'sync_failed_items',
    sync?.nativeOutboxStale === true && 'native_outbox_stale',
    (sync?.pendingAttendanceOutboxDepth ?? 0) > 0 && 'attendance_outbox_pending',
    (sync?.pendingDecisionEvidenceDepth ?? 0) >= CAPPED_BACKLOG && 'decision_evidence_backlog_capped',
  ];
  // Sorting keeps the signature independent of the order of the checks above.
  return [...new Set(reasons.filter((reason) => reason !== false))].sort();
}

export function runtimeHealthSeverity(snapshot: ReportedRuntimeHealth): 'bad' | 'healthy' {
  return runtimeHealthReasons(snapshot).length > 0 ? 'bad' : 'healthy';
}

function bucketOf(value: unknown, bounds: readonly number[]): string {
  const count = finite(value);
  if (count === undefined) return 'unknown';
  // The bounds must ascend, since the first one above the count wins. With [1, 5, 20], 0 gives
  // '<1', 4 gives '<5', 5 gives '<20' and 20 gives '>=20'.
  const bound = bounds.find((one) => count < one);
  return bound === undefined ? `>=${bounds.at(-1)}` : `<${bound}`;
}

/** Equal for two snapshots that tell the same; JSON writes what is missing as null. */
export function buildRuntimeHealthCoalesceSignature(snapshot: ReportedRuntimeHealth): string {
  const { providerRuntime: provider, sync } = snapshot;
  const locationAge = finite(provider?.lastLocationAgeMs);
  // Age and depths enter as coarse classes, so that a slowly growing number alone does not cause
  // an upload: ages of 1000 and 800_000 are both 'fresh', 900_000 is 'stale'.
  return JSON.stringify([
    runtimeHealthSeverity(snapshot),
    runtimeHealthReasons(snapshot),
    snapshot.summaryHash,
    snapshot.foregroundServiceStartFailed,
    provider?.degradedOfflineModeActive,
    provider?.allowlistState,
    provider?.backgroundRestrictionState,
    locationAge === undefined ? null : locationAge >= STALE_LOCATION_MS ? 'stale' : 'fresh',
    bucketOf(sync?.pendingDecisionEvidenceDepth, [1, 50, 200]),
    bucketOf(sync?.pendingDiagnosticsDepth, [1, 25, 200]),
    bucketOf(sync?.failedItems, [1, 5, 20]),
    snapshot.sloEligibility?.eligible,
    asRecord(snapshot.decisionDeadlineWake)?.missedCount,
    asRecord(snapshot.rebootRecovery)?.status,
  ]);
}

/** Never rejects: in doubt the snapshot goes. */
export async function shouldCoalesceRuntimeHealthUpload(snapshot: ReportedRuntimeHealth): Promise<boolean> {
  // A failed read counts as no record, which makes the result false.
  const last = parseRecord(await keyValue.getItem(KEY).catch(() => null));
  const severity = runtimeHealthSeverity(snapshot);
  // The wait is chosen by the severity of the present snapshot, not by that of the recorded one.
  return (
    typeof last?.ts === 'number' &&
    !isWaitOver({ since: last.ts, lengthMs: QUIET_FOR_MS[severity] }) &&
    last.sig === buildRuntimeHealthCoalesceSignature(snapshot) &&
    !(last.severity === 'bad' && severity === 'healthy')
  );
}

/** Never rejects. */
export async function recordRuntimeHealthUpload(snapshot: ReportedRuntimeHealth): Promise<void> {
  const sig = buildRuntimeHealthCoalesceSignature(snapshot);
  const record = { ts: phoneTime.now(), sig, severity: runtimeHealthSeverity(snapshot) };
  // After a failed write the next snapshot may be compared with an older record; the upload itself
  // has already been made.
  await keyValue.setItem(KEY, JSON.stringify(record)).catch(() => undefined);
}
