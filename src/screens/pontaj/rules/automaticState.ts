/*
 * Turns the raw readings on automatic attendance into what the screen needs: whether it runs, the
 * one code that blocks it, the words for that code and the cures to offer. `resolveAutomaticState`
 * takes the native core's reading when both its parts are there and the app's own `automation`
 * state otherwise. `isBackedUp` answers a separate question for 'semi_auto' mode from the same
 * cleaned list of codes. All functions are pure, so equal facts give equal results.
 */
import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import type { AutomationUiState } from '@/services/autoTracking/seamlessTimeTracking';
import { getTrackingRunbookUrlForCode } from '@/utils/trackingHealthHelp';
import {
  getWorkerFacingTrackingReasonMessage,
  normalizeTrackingReasonCodes,
  pickPrimaryTrackingReasonCode,
} from './trackingReasons';

export interface AutomaticFacts {
  mode: string;
  health: AttendanceCoreHealthSnapshot | null;
  projection: AttendanceCoreUiProjection | null;
  automation: AutomationUiState;
  isConsentMissing: boolean;
}

/** They pass by themselves once the worker's sites have arrived. */
const SCOPE_CODES = [
  'no_worksites',
  'provider_inactive',
  'geofence_task_inactive',
  'assignment_scope_loading_with_local_scope',
];
/**
 * The lists overlap on purpose of the offers: 'battery_optimization_risk' is in this one and in
 * `BATTERY_CODES`, so it offers both cures, while 'background_restricted' offers the battery
 * settings alone.
 */
const PERMISSION_CODES = [
  'permission_foreground_missing',
  'permission_background_missing',
  'permission_precise_missing',
  'location_services_disabled',
  'provider_inactive',
  'geofence_task_inactive',
  'provider_signal_stale',
  'user_stopped_app_suspected',
  'battery_optimization_risk',
];
/** With one of them the core stays on, and sees nobody arrive. */
const BLINDING_CODES = ['permission_background_missing', 'permission_precise_missing', 'no_worksites'];
const BATTERY_CODES = ['battery_optimization_risk', 'background_restricted'];

/**
 * Takes an unsettled state and at least one site known somewhere. Counts of 0, null, 2 and 0 are
 * enough; with nothing above 0 there is no sign of sites on their way, and the obstacle stands.
 */
function isScopeLoading({ scopeTruth, health }: AutomationUiState): boolean {
  const { runtimeWorksitesCount, localGeofencedScopeCount, nativeSiteCacheCount, nativeArmedGeofenceCount } = health;
  const counts = [runtimeWorksitesCount, localGeofencedScopeCount, nativeSiteCacheCount, nativeArmedGeofenceCount];
  const isUnsettled = scopeTruth === 'loading_with_local_scope' || scopeTruth === 'mismatch_native_vs_js';
  return isUnsettled && counts.some((count) => Number(count) > 0);
}

function reasonCodesOf({ health, projection, isConsentMissing }: AutomaticFacts): string[] {
  const codes = normalizeTrackingReasonCodes([projection?.blockingReasonCode, ...(health?.reasonCodes ?? [])]);
  // For seconds after his first start the core knows nobody, and so of no consent either.
  const isUntold = !isConsentMissing && codes.includes('worker_scope_missing');
  // With consent given, 'worker_scope_missing' and 'consent_missing' shrink to the first alone;
  // with consent really missing, both stay.
  return isUntold ? codes.filter((code) => code !== 'consent_missing') : codes;
}

/** The worker presses the button, and the core records him also when he forgets to. */
export function isBackedUp(facts: AutomaticFacts): boolean {
  // Looks through all codes, not just the most important one, because a blinding code may stand
  // behind another.
  const isBlind = reasonCodesOf(facts).some((code) => BLINDING_CODES.includes(code));
  return facts.mode === 'semi_auto' && facts.projection?.trackingEnabled === true && !isBlind;
}

/** The words go by the code: what the core says itself is in whatever language it likes. */
function findObstacle(facts: AutomaticFacts) {
  const { health, projection, automation } = facts;
  // The ranking needs both native parts; if either is null, the code comes from `automation` as it
  // is.
  const code =
    health && projection ? pickPrimaryTrackingReasonCode(reasonCodesOf(facts)) : automation.blockingReasonCode;
  // The core's own message is the fallback for a code without words here, and it may be absent
  // too.
  return { code, message: getWorkerFacingTrackingReasonMessage(code) ?? projection?.blockingReasonMessage };
}

export type AutomaticState = ReturnType<typeof resolveAutomaticState>;

/** Whether automatic attendance runs, what keeps it from running, and what would cure that. */
export function resolveAutomaticState(facts: AutomaticFacts) {
  const { mode, health, projection, automation, isConsentMissing } = facts;
  const isAutoMode = mode === 'full_auto' || mode === 'scheduled_auto';
  const hasNativeReading = isAutoMode && health !== null && projection !== null;
  const obstacle = isAutoMode ? findObstacle(facts) : null;
  const isPassing = isScopeLoading(automation) && SCOPE_CODES.includes(obstacle?.code ?? '');
  // A passing obstacle is cleared completely: 'no_worksites' during loading becomes null, so it
  // offers no cure, shows the general advice and no longer counts as blinding below.
  const blockingReasonCode = (!isPassing && obstacle?.code) || null;
  const generalAdvice = isConsentMissing
    ? 'Consimțământul pentru Orvanta este dezactivat pe cont. Reconfirmă din ecranul de consimțământ.'
    : 'Activează locația în fundal și accesul „tot timpul" din setările telefonului.';
  // Example: 'permission_background_missing' with `trackingEnabled` true gives `isTrackingEnabled`
  // false, `offersPermissions` true and `offersBattery` false.
  return {
    isAutoMode,
    hasNativeReading,
    doesNativeDecide: hasNativeReading && health.decisionRuntime === 'native_core',
    isTrackingEnabled:
      (hasNativeReading ? projection : automation).trackingEnabled === true &&
      !BLINDING_CODES.includes(blockingReasonCode ?? ''),
    blockingReasonCode,
    noticeBody: (blockingReasonCode && obstacle?.message) || generalAdvice,
    offersConsent: isConsentMissing || blockingReasonCode === 'consent_missing',
    offersPermissions: PERMISSION_CODES.includes(blockingReasonCode ?? ''),
    offersBattery: BATTERY_CODES.includes(blockingReasonCode ?? ''),
    guideUrl: getTrackingRunbookUrlForCode(blockingReasonCode),
  };
}
