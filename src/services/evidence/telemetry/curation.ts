/*
 * Reduces the core's diagnostic entries to what may be uploaded. One function accepts or rejects
 * an entry by its code, the other rebuilds its payload from known members, treating each as text,
 * number or list according to the set that names it. The sets are allowlists, so a new code or
 * member is held back until it is added here. Nothing is kept between calls.
 */
import { isRecord, type PlainRecord, toToken } from '@/utils/plainData';
import { finite, unlessEmpty } from '../values';

// The core's log may hold positions and free text. Only what is listed here leaves the phone.

const CODES = new Set([
  'attendance_auto_checkin_blocked_mock',
  'decision_deadline_finalize_dropped_stale_epoch',
  'attendance_bootstrap_probe_outside_last_location_deferred',
  'attendance_location_service_start_failed',
  'attendance_location_service_start_recovered',
  'attendance_location_burst_timeout_fallback_snapshot',
  'attendance_location_burst_timeout_fallback_rejected',
  'attendance_location_burst_timeout_zero_updates',
  'attendance_location_burst_requested',
  'attendance_location_burst_extended_for_checkin_dwell',
  'attendance_location_burst_started',
  'attendance_location_burst_finished',
  'attendance_coverage_deficit_started',
  'attendance_coverage_deficit_escalated',
  'attendance_coverage_deficit_resolved',
  'attendance_field_search_evaluation_completed',
  'attendance_field_search_no_candidate',
  'attendance_geofence_wake_outcome',
  'attendance_geofence_registration_failed',
  'attendance_geofence_arm_error',
  'attendance_geofence_arm_security_error',
  'attendance_geofence_remove_failed',
  'attendance_active_session_monitor_scheduled',
  'attendance_active_session_monitor_schedule_failed',
  'attendance_provider_trigger',
  'foreground_service_start_failed',
  'attendance_force_checkout_committed',
  'force_recovery_scan',
  'attendance_native_authority_outbox_skipped',
  'attendance_native_authority_outbox_skipped_flag_off',
  'attendance_runtime_lifecycle_fingerprint_changed',
  'manual_fallback_submitted',
  'max_shift_skew_skipped',
]);

/**
 * A key belongs in one of the three sets: sanitizeMember tries text first, then numbers, then
 * lists, so a key named twice would follow the earlier set.
 */
const TEXT_KEYS = new Set([
  'operationId',
  'sessionId',
  'timeEntryId',
  'action',
  'reason',
  'reasonCode',
  'triggerReason',
  'selectedSiteHint',
  'originalSelectedSiteHint',
  'wakeOperationId',
  'parentOperationId',
  'correlationId',
  'motionState',
  'rejectionReason',
  'locationSource',
  'locationProvider',
  'activeSiteId',
  'activeSessionState',
  'bootstrapBranch',
  'geofenceOperationStage',
  'operationStage',
]);

/**
 * The value must be an array; a single id given as a plain string under one of these keys is
 * dropped.
 */
const LIST_KEYS = new Set([
  'affectedSiteIds',
  'failedGeofenceSiteIds',
  'geofenceRequestIds',
  'siteIds',
  'omittedSiteIds',
  'candidateSiteIds',
  'requestIds',
]);

const NUMBER_KEYS = new Set([
  'count',
  'rowCount',
  'siteCount',
  'validSiteCount',
  'incomingSiteCount',
  'newSiteCount',
  'zoneCount',
  'armedGeofenceCount',
  'updatesReceived',
  'gapCount',
  'gapMs',
  'durationMs',
  'heldTotalMs',
  'closeGuardAgeMs',
  'closeGuardTtlMs',
  'arFreshnessMs',
  'freshEvidenceMaxAgeMs',
  'maxHoldMs',
  'requiredDwellMs',
  'remainingDwellMs',
  'deferCount',
  'deferBudget',
  'evidenceCount',
  'candidateEvidenceCount',
  'insideEvidenceCount',
  'outsideEvidenceCount',
  'pendingExitEvidenceCount',
  'requiredOutsideEvidenceCount',
  'outsideDurationMs',
  'decisionOutsideDurationMs',
  'requiredOutsideDurationMs',
  'weakHoldCount',
  'quarantineCount',
  'salvagedOutboxRows',
  'reviewRequiredRows',
  'targetRows',
  'unresolvedRowsRetained',
  'redrivenCount',
  'armedButSilentMs',
]);

/**
 * The text limit is applied to a single text and to each item of a list alike.
 */
const LONGEST_TEXT = 200;
const LONGEST_LIST = 120;

export function isCuratedDiagnosticCode(code: string): boolean {
  // Codes match exactly except for this family, which is open: 'attendance_direct_boot_started'
  // passes without being in the set.
  return CODES.has(code) || code.startsWith('attendance_direct_boot_');
}

function sanitizeMember(key: string, value: unknown): unknown {
  if (TEXT_KEYS.has(key)) return toToken(value, LONGEST_TEXT);
  if (NUMBER_KEYS.has(key)) return finite(value);
  // Catches both a key in none of the sets, such as latitude, and a list key whose value is no
  // array.
  if (!LIST_KEYS.has(key) || !Array.isArray(value)) return undefined;
  // Items that give no token vanish before the cut, so they take up none of the 120 places: ['a',
  // ' ', 3] becomes ['a'].
  const texts = value.flatMap((item) => toToken(item, LONGEST_TEXT) ?? []).slice(0, LONGEST_LIST);
  // A list with nothing usable left gives undefined, not an empty array.
  return texts.length > 0 ? texts : undefined;
}

export function sanitizeDiagnosticPayload(payload: unknown): PlainRecord | undefined {
  // A payload that is no record gives undefined, the entry's code being judged separately.
  if (!isRecord(payload)) return undefined;
  // Refused members are still present here, with undefined as their value; the result is checked
  // for emptiness after that.
  const members = Object.entries(payload).map(([key, value]) => [key, sanitizeMember(key, value)]);
  return unlessEmpty(Object.fromEntries(members));
}
