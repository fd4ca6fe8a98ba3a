/*
 * Pins down how a report of the native core becomes the health state of the app, and how reason
 * codes become a triage class. Most cases send a small partial report through one helper and
 * compare the derived fields. The rest pass a missing, a blocked or an incomplete report straight
 * to the mapping, or hand bare codes to the classifier.
 */
import type { AttendanceCoreHealthSnapshot, WorkSite } from '#platform/attendanceCore';
import { classifyTrackingHealthTriage } from '@/utils/trackingHealthTriage';
import { BLOCKED_HEALTH_SNAPSHOT } from './blockedState';
import { mapNativeHealthToTrackingHealth } from './trackingHealthState';

const site: WorkSite = { id: 'p1', name: 'Bloc', latitude: 44, longitude: 26 };
/**
 * Fills in the empty permissions and eligibility without which the mapping throws, so a case names
 * just the fields it is about.
 */
const map = (native: Partial<AttendanceCoreHealthSnapshot>, sites = [site]) =>
  mapNativeHealthToTrackingHealth({ permissions: {}, sloEligibility: {}, ...native }, sites);

const CLOCK = 'provider_evidence_clock_uncertain';

// The columns are the case, the reported state, its codes and armed geofences, then the expected
// state and reason. State and reason are derived apart: the waiting core stays ready and still
// names its stale signal.
it.each<[string, string, string[], number, string, string]>([
  ['a blocked core that misses fixes', 'blocked', ['coverage_deficit'], 0, 'degraded', 'coverage_deficit'],
  ['a core in doubt about time', 'active_session', [CLOCK], 1, 'degraded', CLOCK],
  ['the same in manual mode', 'manual_only', [CLOCK], 1, 'degraded', 'none'],
  ['the same while blocked', 'blocked', [CLOCK], 1, 'blocked', 'none'],
  ['a waiting core without signals', 'cold_armed', ['provider_signal_stale'], 1, 'ready', 'provider_signal_stale'],
  ['an open session', 'active_session', [], 0, 'ready', 'none'],
  ['an unknown state that watches', 'other', [], 1, 'ready', 'none'],
  ['an unknown state that does nothing', 'other', ['provider_inactive'], 0, 'inactive', 'provider_inactive'],
])('judges %s', (_case, nativeState, reasonCodes, armedGeofenceCount, effectiveState, reason) => {
  const health = map({ effectiveState: nativeState, reasonCodes, armedGeofenceCount });
  expect([health.effectiveState, health.providerRuntime.degradedOfflineReason]).toEqual([effectiveState, reason]);
  // The flag follows the state alone, so a reason can be named while the flag is false.
  expect(health.providerRuntime.degradedOfflineModeActive).toBe(effectiveState === 'degraded');
});

it('never counts as tracking while sensing is forbidden', () => {
  // Armed geofences would normally count as tracking. The forbidden sensing overrides them, while
  // the count itself is still reported, cut from 2.7 to 2.
  const health = map({ effectiveState: 'other', armedGeofenceCount: 2.7, sensingPermitted: false });
  expect(health).toMatchObject({
    effectiveState: 'inactive',
    providerRuntime: { isTracking: false, armedGeofenceCount: 2, trackingMode: 'inactive' },
    taskRuntime: { geofenceTaskRegistered: true, geofenceRunning: false },
  });
});

it('says how the work sites became known, in the caller’s words where there are any', () => {
  expect(map({})).toMatchObject({ worksitesLoaded: 1, scopeTruth: 'hydrated_ready', scopeSource: 'cached_worksites' });
  // A reported count of zero is an answer, so the one site passed along does not replace it.
  expect(map({ worksitesLoaded: { count: 0 } })).toMatchObject({
    worksitesLoaded: 0,
    runtimeWorksitesCount: 1,
    scopeTruth: 'loading_without_local_scope',
    scopeSource: 'none',
  });
  // The count of 4 differs from what the report would give, which shows that the caller's value
  // wins.
  const scope = { scopeTruth: 'confirmed_empty', confirmedEmptySource: 'assignment_scope', nativeSiteCacheCount: 4 };
  expect(mapNativeHealthToTrackingHealth(BLOCKED_HEALTH_SNAPSHOT, [], scope)).toMatchObject(scope);
});

it.each([
  ['precise', 'precise'],
  ['blocked', 'approximate'],
  ['approximate', 'unknown'],
])('reads the precision "%s"', (precision, expected) => {
  expect(map({ precision }).providerRuntime.locationPrecision).toBe(expected);
});

it('is blocked where there is no core, and unknown where its report is broken', () => {
  const blocked = mapNativeHealthToTrackingHealth(null, [site]);
  expect(blocked).toMatchObject({
    effectiveState: 'blocked',
    reasonCodes: ['attendance_core_unavailable'],
    sloEligibility: { isEligible: false, exclusionClass: 'configuration' },
  });
  const { effectiveState, worksitesLoaded } = mapNativeHealthToTrackingHealth(BLOCKED_HEALTH_SNAPSHOT, [site]);
  expect([effectiveState, worksitesLoaded]).toEqual(['blocked', 0]);
  expect(() => mapNativeHealthToTrackingHealth({ reasonCodes: [] }, [])).toThrow('native_health_snapshot_incomplete');
});

// A stopped app outranks missing work sites although it is listed second, spaces around a code do
// not matter, and values that are no known code end in the general class.
it.each<[unknown, string, string]>([
  [['no_worksites', 'user_stopped_app'], 'user_stopped_app', 'P1'],
  [[' provider_inactive '], 'native_runtime_unhealthy', 'P1'],
  [['no_worksites'], 'configuration_no_worksites', 'P2'],
  [[1, 'unheard_of'], 'general_tracking_health', 'P2'],
  [null, 'general_tracking_health', 'P2'],
])('explains %j', (codes, triageClass, severity) => {
  expect(classifyTrackingHealthTriage(codes)).toMatchObject({ triageClass, severity });
});
