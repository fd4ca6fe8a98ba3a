/*
 * Pins down how health facts become an eligibility verdict, how the profile helpers draw their
 * limits, and how the stored policy is read. The verdict tests start from a BYOD phone and vary a
 * few facts at a time, often two at once to show which rule wins. The policy tests go through the
 * real key-value module with a new service each time, so no cached choice passes from one to the
 * next.
 */
import { keyValue } from '#platform/keyValue';
import {
  type DeviceEligibilityInput,
  deriveGpsProfile,
  deriveNetworkProfile,
  deriveSiteTopologyProfile,
  normalizeDeviceEligibility,
} from './deviceEligibility';
import { ReliabilityPolicyStateService } from './policyState';

// Missing facts count in the phone's favour: permissions and location services are taken as
// present, risks as absent. Only the worksites stay 'unknown'. The state reads 'eligible:eligible'
// because a null exclusion class is written as 'eligible' after the colon.
test('a phone of which nothing is known is eligible', () => {
  expect(normalizeDeviceEligibility({ policyState: 'BYOD' })).toEqual({
    contract: 'device_eligibility_v1',
    policy_state: 'BYOD',
    tier: 'eligible_byod',
    eligibility_class: 'eligible',
    eligibility_state: 'eligible:eligible',
    exclusion_class: null,
    reasons: [],
    precise_location: true,
    background_location: true,
    location_services_enabled: true,
    battery_optimization_risk: false,
    background_restricted: false,
    force_stopped_suspected: false,
    worksites_loaded: 0,
    worksites_loaded_state: 'unknown',
    direct_boot_claim_eligible: true,
  });
});

/**
 * A power risk that lowers a BYOD phone but leaves a managed one eligible.
 */
const atRisk = { providerRuntime: { batteryOptimizationRisk: true } };
/**
 * Given as a runtime code, since the dual-device rule looks at those and not at the health codes.
 */
const twoPhones = ['same_worker_dual_device_conflict'];

// Rows roughly follow the order of the rules, and several hold two facts so that the earlier rule
// must win: 'manual_only' beats switched-off services, and missing permissions beat them too.
// 'ineligible:eligible' is the label when health reports the phone as not eligible but names no
// class. The last row feeds malformed values, which must count as missing.
test.each<[Partial<DeviceEligibilityInput>, string, string]>([
  [
    { health: { sloEligibility: { exclusionClass: 'manual_only' }, servicesEnabled: false } },
    'unsupported:manual_only',
    'excluded_byod',
  ],
  [{ directBootClaimEligible: false }, 'ineligible:direct_boot_excluded', 'excluded_byod'],
  [
    { health: { reasonCodes: ['permission_drift'], servicesEnabled: false } },
    'ineligible:permissions_missing',
    'excluded_byod',
  ],
  [{ health: { servicesEnabled: false } }, 'ineligible:services_off', 'excluded_byod'],
  [{ health: { reasonCodes: [' user_stopped_app '] } }, 'ineligible:force_stopped', 'excluded_byod'],
  [{ health: { reasonCodes: ['no_worksites'] } }, 'ineligible:configuration', 'excluded_byod'],
  [
    { health: { precision: 'approximate', reasonCodes: ['nearby_overlap'] } },
    'ineligible:precision_required',
    'excluded_byod',
  ],
  [{ health: { precision: 'approximate' } }, 'degraded:approximate_only', 'excluded_byod'],
  [{ health: { ...atRisk, sloEligibility: { isEligible: false } } }, 'degraded:power_management', 'excluded_byod'],
  [{ health: atRisk, policyState: 'managed' }, 'eligible:eligible', 'managed_fleet'],
  [{ health: { sloEligibility: { isEligible: false } } }, 'ineligible:eligible', 'excluded_byod'],
  [{ runtimeReasonCodes: twoPhones }, 'degraded:dual_device_conflict', 'excluded_byod'],
  [{ runtimeReasonCodes: twoPhones, health: { servicesEnabled: false } }, 'ineligible:services_off', 'excluded_byod'],
  [
    { health: { reasonCodes: 'no list', permissions: null, worksitesLoaded: Number.NaN } },
    'eligible:eligible',
    'eligible_byod',
  ],
])('%j: %s', (input, state, tier) => {
  // The policy stands before the spread, so a row that brings its own policyState, as the managed
  // one does, overrides BYOD.
  expect(normalizeDeviceEligibility({ policyState: 'BYOD', ...input })).toMatchObject({
    eligibility_state: state,
    tier,
  });
});

// The order is that of first appearance. Health gives 'a' and 'no_worksites', with the empty text
// and the number dropped; the exclusion codes add 'b' but not a second 'a'; the runtime adds 'c'.
// The reboot status then appends 'direct_boot_excluded', which no list contained.
test('reasons are listed once, with what was found out', () => {
  const record = normalizeDeviceEligibility({
    policyState: 'BYOD',
    health: {
      reasonCodes: ['a', '', 3, 'no_worksites'],
      sloEligibility: { exclusionReasonCodes: ['b', 'a'] },
      providerRuntime: { rebootRecovery: { status: 'excluded' } },
    },
    runtimeReasonCodes: ['b', 'c'],
  });
  expect(record.reasons).toEqual(['a', 'no_worksites', 'b', 'c', 'direct_boot_excluded']);
  expect(record).toMatchObject({ direct_boot_claim_eligible: false, worksites_loaded_state: 'empty' });
});

// The profiles are computed while the table is built, before any of these tests runs. The rows sit
// on the limits: 50 is still precise and 150 still degraded. A nearby count of 1.9 counts as one
// site, and a blank explicit profile gives way to the online flag.
test.each([
  [deriveGpsProfile({ accuracyMeters: 50 }), 'precise'],
  [deriveGpsProfile({ accuracyMeters: 50.5 }), 'degraded'],
  [deriveGpsProfile({ accuracyMeters: 150 }), 'degraded'],
  [deriveGpsProfile({ accuracyMeters: 151 }), 'low_accuracy'],
  [deriveGpsProfile({ accuracyMeters: 10, reasonCodes: ['provider_signal_stale'] }), 'stale_signal'],
  [deriveGpsProfile({ accuracyMeters: 10, preciseLocation: false }), 'approximate_only'],
  [deriveGpsProfile({}), 'unknown'],
  [deriveSiteTopologyProfile({ siteCandidateIds: ['a', 'b'], mismatchReason: 'nearby_overlap' }), 'nearby_overlap'],
  [deriveSiteTopologyProfile({ siteCandidateIds: ['a', 'b'] }), 'multi_candidate'],
  [deriveSiteTopologyProfile({ siteCandidateIds: ['a'], nearbySiteCount: 3 }), 'multi_nearby'],
  [deriveSiteTopologyProfile({ nearbySiteCount: 1.9 }), 'single_site'],
  [deriveSiteTopologyProfile({}), 'unknown'],
  [deriveNetworkProfile({ explicitProfile: ' 4g ', isOnline: false }), '4g'],
  [deriveNetworkProfile({ explicitProfile: ' ', isOnline: false }), 'offline'],
  [deriveNetworkProfile({ pendingSync: true }), 'unknown'],
])('profile %s', (profile, expected) => {
  expect(profile).toBe(expected);
});

/**
 * Must equal the key that the policy service uses, because the tests write and read beneath it.
 */
const POLICY_KEY = '@reliability_policy_state_v1';

// The stored text is compared exactly: 'Managed' with a capital is not a policy, so the default
// applies and the source says so.
test.each([
  ['managed', { policyState: 'managed', source: 'storage' }],
  ['Managed', { policyState: 'BYOD', source: 'default' }],
])('a stored policy %p is read as %j', async (text, snapshot) => {
  await keyValue.setItem(POLICY_KEY, text);
  expect(await new ReliabilityPolicyStateService().getSnapshot()).toEqual(snapshot);
});

// The reading starts first and the clearing begins before it can finish. The late answer 'managed'
// must not overwrite the newer choice, neither in the cached snapshot nor in storage.
test('a choice made while the stored one is read stands', async () => {
  await keyValue.setItem(POLICY_KEY, 'managed');
  const service = new ReliabilityPolicyStateService();
  await Promise.all([service.initialize(), service.clearPolicyStateOverride()]);
  expect(service.getCachedSnapshot()).toEqual({ policyState: 'BYOD', source: 'default' });
  expect(await keyValue.getItem(POLICY_KEY)).toBeNull();
});
