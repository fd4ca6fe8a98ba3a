/*
 * Pins down how a server payload becomes attendance settings, lifecycle and policy metadata, and
 * when the lifecycle fingerprint changes. Small builders supply a complete site or a policy with
 * one rule, so each case spells out just what matters to it. Most expectations use toMatchObject
 * and therefore check the listed fields alone. The cases run without a backend, because the
 * functions under test work on plain objects.
 */
import type { AttendancePrivacyPolicy, WorkSite, WorkSiteRole } from '#platform/attendanceCore';
import {
  buildPontajConfigFromServerPayload,
  buildRuntimeLifecycleFingerprint,
  mapServerPontajMode,
  type ServerPontajConfigPayload,
  type ServerRuntimePolicy,
} from '.';

/**
 * The spread comes last, so a case can replace any default, the coordinates and the radius of 100
 * included.
 */
const site = (candidateId: string, role: WorkSiteRole, more: Partial<WorkSite> = {}): WorkSite => ({
  id: candidateId,
  name: `Site ${candidateId}`,
  candidateId,
  role,
  latitude: 44.4,
  longitude: 26.1,
  radius: 100,
  ...more,
});

const approval = (approvalPolicy: string): ServerRuntimePolicy => ({
  attendanceProfile: { rules: { approvalPolicy } },
});

// The name constructor stands for unknown names that every plain object inherits: a lookup that
// does not check for own keys would find a function there instead of falling back to full_auto.
test.each<[string | null, string]>([
  ['scheduled_auto', 'scheduled_auto'],
  ['supervisor_only', 'supervisor_approval'],
  ['supervisor_after_self_checkin', 'supervisor_approval'],
  ['constructor', 'full_auto'],
  [null, 'full_auto'],
])('server mode %s is %s', (name, mode) => {
  expect(mapServerPontajMode(name)).toBe(mode);
});

// These are the defaults that apply when neither a flat setting nor a runtime policy says
// otherwise; the metadata is null because there is no policy to describe.
test('an answer that says nothing gives the automatic mode with its usual limits', () => {
  const { config, metadata } = buildPontajConfigFromServerPayload({});
  expect(metadata).toBeNull();
  expect(config).toMatchObject({
    mode: 'full_auto',
    geofenceEnabled: true,
    geofenceRadius: 300,
    outsideScheduleBehavior: 'flag_not_block',
    maxShiftHours: 12,
    gpsRequired: false,
    canSelfClock: true,
    requiresSupervisorApproval: false,
    privacyPolicy: null,
    automationLifecycle: { kind: 'site_exit_grace', startCandidateIds: [], legacyModeMirror: 'full_auto' },
  });
});

// Each row shows which source wins. A mode named supervisor_after_self_checkin sets the mode, yet
// requiresSupervisorApproval follows the policy's rule none and stays false. In the flat settings
// row the radius of 90 still comes from the policy, since no flat radius was sent. The grace of -5
// minutes is kept as sent, but its duration in milliseconds stops at 0.
test.each<[string, ServerPontajConfigPayload, object]>([
  [
    'manual with a position',
    { mode: 'manual', gpsRequired: true },
    { mode: 'gps_required', requiresSupervisorApproval: false },
  ],
  [
    'approval goes before the position',
    { mode: 'manual', gpsRequired: true, runtimePolicy: approval('supervisor_after_self_checkin') },
    { mode: 'supervisor_approval', requiresSupervisorApproval: true },
  ],
  [
    'a mode named after an approval policy',
    { mode: 'supervisor_after_self_checkin', runtimePolicy: approval('none') },
    { mode: 'supervisor_approval', requiresSupervisorApproval: false },
  ],
  [
    'only the site chief records',
    { mode: 'semi_auto', runtimePolicy: approval('supervisor_only_can_create') },
    { mode: 'semi_auto', canSelfClock: false },
  ],
  [
    'a flat setting goes before the runtime policy, false included',
    {
      geofenceEnabled: false,
      gpsRequired: false,
      runtimePolicy: {
        geofence: { enabled: true, radiusMeters: 90 },
        legacy: { pontajMode: 'manual', gpsRequired: true },
      },
    },
    { mode: 'manual', geofenceEnabled: false, geofenceRadius: 90, gpsRequired: false },
  ],
  [
    'a lunch grace below zero',
    { runtimePolicy: { attendanceProfile: { rules: { exceptionThresholds: { lunchReturnGraceMinutes: -5 } } } } },
    { lunchReturnGraceMinutes: -5, sameSiteBreakGraceMs: 0 },
  ],
])('%s', (_, payload, expected) => {
  expect(buildPontajConfigFromServerPayload(payload).config).toMatchObject(expected);
});

test('older geofences become sites only where no list of sites was sent', () => {
  const geofences = [
    { projectId: 'p1', name: 'Unu', latitude: 44, longitude: 26, radiusMeters: 80, radius: 500 },
    { projectId: 'p2', enabled: false, latitude: 44, longitude: 26 },
  ];
  // radiusMeters goes before radius, so 80 wins over 500. p2 drops out because it is disabled,
  // while p1, which says nothing about it, counts as enabled. The runtime key is made of the id
  // and the role.
  expect(buildPontajConfigFromServerPayload({ geofences }).config.siteSnapshot).toEqual([
    expect.objectContaining({
      id: 'p1',
      name: 'Unu',
      runtimeCandidateKey: 'p1:worksite',
      role: 'worksite',
      radius: 80,
    }),
  ]);
  // An empty list is still a list that was sent: it means no sites, and the geofences must not
  // fill it.
  expect(buildPontajConfigFromServerPayload({ geofences, siteSnapshot: [] }).config.siteSnapshot).toEqual([]);
});

test('a day that opens and closes at the parking place', () => {
  const build = (sites: WorkSite[], day: object) =>
    buildPontajConfigFromServerPayload({
      siteSnapshot: sites,
      runtimePolicy: { topology: 'parking_roundtrip', topologyResolution: { boundaryTargetProjectId: 'p1', ...day } },
    }).automationLifecycle;
  // A blank runtime key has to count as missing, so that yard:parking_anchor is built from the
  // candidate id and the role.
  const anchor = site('yard', 'parking_anchor', { runtimeCandidateKey: ' ' });

  // The day may open at the gate or the yard but close at the yard alone. The yard on both sides
  // makes it the same place, which brings in the close strategy that waits for the schedule's end.
  // Arrays are compared in order, so the gate must come first although the yard was sent first.
  expect(
    build([anchor, site('gate', 'boundary_start'), site('p1', 'worksite')], {
      startBoundaryZoneId: 'yard',
      endBoundaryZoneId: 'yard',
    }),
  ).toMatchObject({
    kind: 'boundary_roundtrip',
    blockedReasonCodes: [],
    startRuntimeCandidateKeys: ['gate:boundary_start', 'yard:parking_anchor'],
    endCandidateIds: ['yard'],
    worksiteCandidateIds: ['p1'],
    targetProjectId: 'p1',
    samePlaceStartStop: true,
    samePlaceCloseStrategy: 'departure_after_schedule_end',
  });
  // A single worksite offers nowhere to open or close a roundtrip, and the target is null as well.
  // All three reasons are reported together, not just the first one found.
  expect(build([site('p1', 'worksite')], { boundaryTargetProjectId: null })).toMatchObject({
    kind: 'manual_only',
    blockedReasonCodes: ['boundary_target_project_missing', 'missing_start_candidate', 'missing_end_candidate'],
  });
});

test('a privacy policy that cannot be read grants nothing', () => {
  const privacyPolicy: AttendancePrivacyPolicy = {
    version: 1,
    purpose: 'attendance_only',
    companyId: 'c1',
    workerId: 'w1',
    revision: 'r1',
    issuedAt: 1,
    validUntil: 10,
    intervals: [],
  };
  const policyOf = (policy: unknown) =>
    buildPontajConfigFromServerPayload({ runtimePolicy: { privacyPolicy: policy } }).config.privacyPolicy;
  // An unknown field is dropped and the rest of the policy still holds, whereas a wrong purpose
  // makes the whole policy null.
  expect(policyOf({ ...privacyPolicy, extra: 1 })).toEqual(privacyPolicy);
  expect(policyOf({ ...privacyPolicy, purpose: 'marketing' })).toBeNull();
});

test('the core is configured again for other sites or timings, not for another order', () => {
  const sites = [site('p1', 'worksite', { polygon: [{ lat: 1, lng: 2 }] }), site('p2', 'worksite')];
  // The sites feed both the lifecycle and the snapshot, so a change of order reaches the key lists
  // as well as the site pieces. Generation 0 proves that zero is not taken for a missing session.
  const fingerprint = (siteSnapshot: WorkSite[], dwell: number | null = 30_000) =>
    buildRuntimeLifecycleFingerprint({
      workerId: 'w1',
      sessionGeneration: 0,
      automationLifecycle: buildPontajConfigFromServerPayload({ siteSnapshot }).automationLifecycle,
      siteSnapshot,
      timingFingerprintParts: [dwell],
    });
  const first = fingerprint(sites);
  // The closing none is the strategy the builder itself set; without a lifecycle the text would
  // read close:none.
  expect(first).toContain(
    'attendance_runtime_lifecycle_v1:w1:0:site_exit_grace:unified:project:none:distinct_places:none',
  );
  // The copy matters: reverse works in place and would turn round the list that the next checks
  // read.
  expect(fingerprint([...sites].reverse())).toBe(first);
  expect(fingerprint([sites[0]!, { ...sites[1]!, radius: 101 }])).not.toBe(first);
  expect(fingerprint(sites, 45_000)).not.toBe(first);
  // With nothing known, each field shows its own marker. The last none is the null timing part,
  // which keeps its place instead of vanishing.
  expect(buildRuntimeLifecycleFingerprint({ timingFingerprintParts: [null] })).toBe(
    'attendance_runtime_lifecycle_v1:worker:none:session:none:kind:none:authority:none:project:none:distinct_places:' +
      'close:none:start:none:end:none:worksites:none:blocked:none:sites:none:none',
  );
});
