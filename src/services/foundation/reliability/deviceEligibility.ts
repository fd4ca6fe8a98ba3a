/*
 * Turns loosely typed health facts into one eligibility record, and derives short profile names
 * for sites, network and GPS. Reason codes from three lists are cleaned and joined first; flags
 * are computed from them and from the health fields; an ordered chain of rules then picks the
 * class and its cause. The tier and the state label follow from that verdict. Missing or malformed
 * facts mostly count in the phone's favour, so a restriction needs an explicit sign. The functions
 * are pure and keep no state between calls.
 */
import { isRecord, toCount, toToken } from '@/utils/plainData';

export type ReliabilityPolicyState = 'managed' | 'BYOD';
export type ReliabilityTier = 'managed_fleet' | 'eligible_byod' | 'excluded_byod';
export type EligibilityClass = 'eligible' | 'degraded' | 'ineligible' | 'unsupported';
export type WorksitesLoadedState = 'hydrating' | 'ready' | 'empty' | 'unknown';

/** The tracking health, as far as it bears on eligibility. Any field may be missing. */
export interface DeviceHealthState {
  /**
   * Left unknown on purpose of typing: readReasonCodes checks the list and each entry when it is
   * read.
   */
  reasonCodes?: unknown;
  /**
   * Only an isEligible of exactly false counts against the phone. The exclusion class can decide
   * the verdict itself ('manual_only') or merely name the cause of another one.
   */
  sloEligibility?: {
    isEligible?: boolean | null;
    exclusionClass?: string | null;
    exclusionReasonCodes?: unknown;
  } | null;
  providerRuntime?: {
    batteryOptimizationRisk?: boolean | null;
    batteryRestricted?: boolean | null;
    suspectedUserStoppedApp?: boolean | null;
    rebootRecovery?: { status?: string | null } | null;
  } | null;
  permissions?: { precise?: boolean | null; background?: boolean | null } | null;
  precision?: string | null;
  servicesEnabled?: boolean | null;
  worksitesLoaded?: number | null;
  worksitesLoadedState?: string | null;
}

/**
 * The flags report single facts, while class, tier and state give the verdict. They need not move
 * together: a managed phone can carry a battery risk and still be eligible.
 */
export interface DeviceEligibilityRecord {
  contract: 'device_eligibility_v1';
  policy_state: ReliabilityPolicyState;
  tier: ReliabilityTier;
  eligibility_class: EligibilityClass;
  /** The class and why, joined by a colon. */
  eligibility_state: string;
  /**
   * Can be set even on an eligible phone, since the class named by the health state is passed
   * along.
   */
  exclusion_class: string | null;
  /**
   * Without duplicates, in the order health codes, exclusion codes, runtime codes.
   */
  reasons: string[];
  precise_location: boolean;
  background_location: boolean;
  location_services_enabled: boolean;
  battery_optimization_risk: boolean;
  background_restricted: boolean;
  force_stopped_suspected: boolean;
  worksites_loaded: number;
  worksites_loaded_state: WorksitesLoadedState;
  direct_boot_claim_eligible: boolean;
}

export interface DeviceEligibilityInput {
  policyState: ReliabilityPolicyState;
  health?: DeviceHealthState | null;
  directBootClaimEligible?: boolean | null;
  runtimeReasonCodes?: unknown;
}

/**
 * Exact match only; any other value, including null or 'Managed', falls back to BYOD.
 */
export function normalizeReliabilityPolicyState(value: unknown): ReliabilityPolicyState {
  return value === 'managed' ? 'managed' : 'BYOD';
}

/**
 * A managed phone is in the fleet tier whatever its class. For BYOD a degraded phone is excluded
 * just like an ineligible one.
 */
export function deriveReliabilityTier(policyState: string, eligibilityClass: string): ReliabilityTier {
  if (policyState === 'managed') return 'managed_fleet';
  return eligibilityClass === 'eligible' ? 'eligible_byod' : 'excluded_byod';
}

/**
 * The part after the colon falls back to 'eligible' when no cause is given: 'eligible' with null
 * gives 'eligible:eligible', and 'ineligible' with null gives 'ineligible:eligible'.
 */
export function buildEligibilityStateLabel(eligibilityClass: string, exclusionClass: unknown): string {
  return `${eligibilityClass}:${toToken(exclusionClass, Number.POSITIVE_INFINITY) ?? 'eligible'}`;
}

/**
 * Anything but an array gives an empty list. Entries are trimmed, and blanks and non-strings
 * dropped: [' a ', '', 3] becomes ['a']. Duplicates stay, which is why the caller collects into a
 * set.
 */
export function readReasonCodes(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((code) => (typeof code === 'string' && code.trim() ? [code.trim()] : []));
}

/** Whether a phone can be trusted with automatic attendance, and why not. */
export function normalizeDeviceEligibility(input: DeviceEligibilityInput): DeviceEligibilityRecord {
  // A health value that is no record is treated as absent, so the reads below need no further
  // check of it.
  const health: DeviceHealthState = isRecord(input.health) ? input.health : {};
  const { sloEligibility, providerRuntime, permissions } = health;
  // Kept apart from the joined set because the dual-device rule below asks for a code from the
  // runtime itself.
  const runtimeCodes = readReasonCodes(input.runtimeReasonCodes);
  const healthExclusion = typeof sloEligibility?.exclusionClass === 'string' ? sloEligibility.exclusionClass : null;

  // A set keeps the order of first insertion, and that becomes the order of the reasons in the
  // record.
  const reasons = new Set([
    ...readReasonCodes(health.reasonCodes),
    ...readReasonCodes(sloEligibility?.exclusionReasonCodes),
    ...runtimeCodes,
  ]);
  const hasReason = (...codes: string[]) => codes.some((code) => reasons.has(code));

  const batteryOptimizationRisk = providerRuntime?.batteryOptimizationRisk === true;
  const backgroundRestricted = providerRuntime?.batteryRestricted === true;
  // Either the provider's flag or one of two reason codes is enough.
  const forceStoppedSuspected =
    providerRuntime?.suspectedUserStoppedApp === true || hasReason('user_stopped_app_suspected', 'user_stopped_app');
  const isDirectBootExcluded =
    input.directBootClaimEligible === false ||
    providerRuntime?.rebootRecovery?.status === 'excluded' ||
    hasReason('direct_boot_excluded');
  // Makes the cause visible in the reasons even when it came from a flag or the reboot status. A
  // code that is already listed keeps its place.
  if (isDirectBootExcluded) reasons.add('direct_boot_excluded');

  // Only an explicit false or one of the two named precision values takes precision away; a
  // missing permission record does not.
  const preciseLocation =
    permissions?.precise !== false && health.precision !== 'blocked' && health.precision !== 'approximate';
  const locationServicesEnabled = health.servicesEnabled !== false && !hasReason('location_services_disabled');
  // Wider than the reported flag: the code 'permission_precise_missing' affects the verdict but
  // leaves precise_location as it is. The power risk below is widened by reason codes in the same
  // way.
  const isApproximate = !preciseLocation || hasReason('permission_precise_missing');
  const hasPowerRisk =
    batteryOptimizationRisk || backgroundRestricted || hasReason('battery_optimization_risk', 'background_restricted');

  // The first rule that applies ends the search, so the order is the priority. With approximate
  // precision and 'nearby_overlap' the phone is ineligible for 'precision_required'; without the
  // overlap the next rule makes it merely degraded. Moving the general rule up would hide the
  // stricter one.
  const judge = (): [EligibilityClass, string | null] => {
    if (healthExclusion === 'manual_only') return ['unsupported', 'manual_only'];
    if (isDirectBootExcluded) return ['ineligible', 'direct_boot_excluded'];
    if (
      hasReason('consent_missing', 'permission_drift', 'permission_foreground_missing', 'permission_background_missing')
    ) {
      return ['ineligible', 'permissions_missing'];
    }
    if (!locationServicesEnabled) return ['ineligible', 'services_off'];
    if (forceStoppedSuspected) return ['ineligible', 'force_stopped'];
    // The class named by health is the more specific cause, so 'configuration' is used only when
    // there is none.
    if (hasReason('no_worksites')) return ['ineligible', healthExclusion ?? 'configuration'];
    if (
      isApproximate &&
      hasReason('site_ambiguity_precision_required', 'geometry_precision', 'nearby_overlap', 'multi_candidate')
    ) {
      return ['ineligible', 'precision_required'];
    }
    if (isApproximate) return ['degraded', 'approximate_only'];
    // Managed phones skip this rule. It stands before the isEligible check, so a BYOD phone with a
    // battery risk is degraded even when health calls it not eligible.
    if (input.policyState === 'BYOD' && hasPowerRisk) return ['degraded', healthExclusion ?? 'power_management'];
    if (sloEligibility?.isEligible === false) return ['ineligible', healthExclusion];
    return ['eligible', healthExclusion];
  };
  let [eligibilityClass, exclusionClass] = judge();
  // Lowers only a phone that would otherwise be eligible, so a worse verdict such as
  // 'ineligible:services_off' stands. A cause that health already named is kept.
  if (eligibilityClass === 'eligible' && runtimeCodes.includes('same_worker_dual_device_conflict')) {
    eligibilityClass = 'degraded';
    exclusionClass ??= 'dual_device_conflict';
  }

  const worksitesLoaded = toCount(health.worksitesLoaded);
  // A known state given by health wins over the count. Otherwise a count above zero means 'ready',
  // and zero means 'empty' only if 'no_worksites' confirms it; without that code it stays
  // 'unknown'.
  const worksitesLoadedState = (): WorksitesLoadedState => {
    const state = health.worksitesLoadedState;
    if (state === 'hydrating' || state === 'ready' || state === 'empty') return state;
    if (worksitesLoaded > 0) return 'ready';
    return hasReason('no_worksites') ? 'empty' : 'unknown';
  };

  return {
    contract: 'device_eligibility_v1',
    policy_state: input.policyState,
    tier: deriveReliabilityTier(input.policyState, eligibilityClass),
    eligibility_class: eligibilityClass,
    eligibility_state: buildEligibilityStateLabel(eligibilityClass, exclusionClass),
    exclusion_class: exclusionClass,
    reasons: [...reasons],
    precise_location: preciseLocation,
    background_location: permissions?.background !== false,
    location_services_enabled: locationServicesEnabled,
    battery_optimization_risk: batteryOptimizationRisk,
    background_restricted: backgroundRestricted,
    force_stopped_suspected: forceStoppedSuspected,
    worksites_loaded: worksitesLoaded,
    worksites_loaded_state: worksitesLoadedState(),
    direct_boot_claim_eligible: !isDirectBootExcluded,
  };
}

/**
 * The reported overlap outranks the counts, and several candidates outrank several nearby sites.
 * One candidate with three nearby sites gives 'multi_nearby'; one of either, with no more of the
 * other, gives 'single_site'.
 */
export function deriveSiteTopologyProfile(input: {
  siteCandidateIds?: unknown;
  nearbySiteCount?: number | null;
  mismatchReason?: string | null;
}): string {
  const candidates = Array.isArray(input.siteCandidateIds) ? input.siteCandidateIds.length : 0;
  const nearby = toCount(input.nearbySiteCount);
  if (input.mismatchReason === 'nearby_overlap') return 'nearby_overlap';
  if (candidates > 1) return 'multi_candidate';
  if (nearby > 1) return 'multi_nearby';
  return candidates === 1 || nearby === 1 ? 'single_site' : 'unknown';
}

/**
 * A non-blank explicit profile wins even over a false online flag: ' 4g ' while offline gives
 * '4g'. Pending sync matters only when online, and a missing online flag gives 'unknown' rather
 * than 'offline'.
 */
export function deriveNetworkProfile(input: {
  explicitProfile?: string | null;
  isOnline?: boolean | null;
  pendingSync?: boolean | null;
}): string {
  const explicit = toToken(input.explicitProfile, Number.POSITIVE_INFINITY);
  if (explicit) return explicit;
  if (input.isOnline) return input.pendingSync ? 'online_pending_sync' : 'online';
  return input.isOnline === false ? 'offline' : 'unknown';
}

/**
 * Conditions that make the figure meaningless are checked before the figure: 10 metres with a
 * stale provider signal is 'stale_signal', not 'precise'. Both limits are inclusive, so 50 is
 * 'precise', 50.5 and 150 are 'degraded', and 151 is 'low_accuracy'.
 */
export function deriveGpsProfile(input: {
  accuracyMeters?: number | null;
  preciseLocation?: boolean | null;
  locationServicesEnabled?: boolean | null;
  reasonCodes?: unknown;
}): string {
  const { accuracyMeters } = input;
  if (input.locationServicesEnabled === false) return 'services_disabled';
  if (input.preciseLocation === false) return 'approximate_only';
  if (readReasonCodes(input.reasonCodes).includes('provider_signal_stale')) return 'stale_signal';
  if (typeof accuracyMeters !== 'number' || !Number.isFinite(accuracyMeters)) return 'unknown';
  if (accuracyMeters <= 50) return 'precise';
  return accuracyMeters <= 150 ? 'degraded' : 'low_accuracy';
}

/**
 * A degraded success still counts as a success; the comparison is exact, so any other value does
 * not.
 */
export function isSuccessfulTransitionEvidenceOutcome(outcome: unknown): boolean {
  return outcome === 'success' || outcome === 'degraded_success';
}
