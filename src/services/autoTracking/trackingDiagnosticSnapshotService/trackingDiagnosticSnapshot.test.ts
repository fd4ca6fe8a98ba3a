/*
 * Pins down how contradictory readings are settled, what the fingerprint reacts to and what the
 * store gives back. The table runs through the pure builder with a fixed time; the last test goes
 * through the service and the key-value store, writing bad texts under the same key that the
 * service reads.
 */
import { keyValue } from '#platform/keyValue';
import {
  buildTrackingDiagnosticSnapshotV2,
  buildPublishedDiagnosticsFingerprint as fingerprintOf,
  type RawTrackingDiagnostics,
  TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY,
  type TrackingDiagnosticSnapshotV2,
  trackingDiagnosticSnapshotService,
} from '.';

/**
 * A fixed `refreshedAt` keeps the results independent of the clock.
 */
const build = (record: RawTrackingDiagnostics) => buildTrackingDiagnosticSnapshotV2(record, 1);

/**
 * Name, readings and the fields that these readings decide; the rest of the snapshot is not
 * compared. In the first row 3 running sites lift the local count from 0 to 3 and the status to
 * 'ready', yet the result stays provisional because the assignment was still loading when it was
 * read.
 */
const CASES: [name: string, RawTrackingDiagnostics, Partial<TrackingDiagnosticSnapshotV2>][] = [
  [
    'sites that already run settle a scope that still loads',
    { assignmentScopeStatus: 'loading', runtimeWorksitesCount: 3, scopeTruth: 'loading_without_local_scope' },
    {
      assignmentScopeStatus: 'ready',
      scopeTruth: 'hydrated_ready',
      localGeofencedScopeCount: 3,
      worksitesLoaded: 3,
      worksitesLoadedState: 'ready',
      isProvisional: true,
    },
  ],
  [
    'a confirmed empty scope is not overruled',
    { assignmentScopeStatus: 'loading', sitesCount: 1, scopeTruth: 'confirmed_empty' },
    { assignmentScopeStatus: 'ready', scopeTruth: 'confirmed_empty' },
  ],
  [
    'nothing known yet',
    { assignmentScopeStatus: 'loading' },
    { assignmentScopeStatus: 'loading', worksitesLoaded: 0, worksitesLoadedState: 'hydrating', isProvisional: true },
  ],
  [
    'a remembered scope that nothing bears out',
    { localGeofencedScopeCount: 4, scopeTruth: 'hydrated_ready' },
    { localGeofencedScopeCount: 0, worksitesLoaded: 0, worksitesLoadedState: 'unknown', isProvisional: false },
  ],
  [
    'a remembered scope while the new one loads',
    { localGeofencedScopeCount: 4, scopeTruth: 'loading_with_local_scope' },
    { localGeofencedScopeCount: 4, worksitesLoaded: 4, worksitesLoadedState: 'ready' },
  ],
  [
    'only the native core knows sites',
    { nativeArmedGeofenceCount: '2' },
    { worksitesLoaded: 2, worksitesLoadedState: 'unknown', isProvisional: true },
  ],
  [
    'sites of an assignment that calls itself empty',
    { assignmentScopeStatus: 'empty', sitesCount: 5 },
    { worksitesLoadedState: 'ready', worksitesLoaded: 5, localGeofencedScopeCount: 0 },
  ],
  [
    'a blank source is none',
    { confirmedEmptySource: '   ' },
    { confirmedEmptySource: null, worksitesLoadedState: 'unknown' },
  ],
  ['the server has not spoken', { syncTruthCode: 'server_unknown' }, { isProvisional: true }],
  [
    'values of the wrong kind',
    {
      trackingHealthReasons: ['gps_off', 3, ' '],
      sitesCount: 'many',
      scopeMismatch: 'yes',
      authorityConflicts: 'none',
    },
    { trackingHealthReasons: ['gps_off'], sitesCount: 0, scopeMismatch: false, authorityConflicts: [] },
  ],
];

test.each(CASES)('%s', (_name, record, expected) => {
  expect(build(record)).toMatchObject(expected);
});

test('the fingerprint changes with what is told, not with when or in which order', () => {
  const snapshot = build({ authorityConflicts: ['b', 'a'], sitesCount: 2, trackingHealthRefreshedAt: 5 });
  // Changes the order of a list and both times, none of which may show in the fingerprint; one
  // more site in the last line must.
  const retold = { ...snapshot, authorityConflicts: ['a', 'b'], refreshedAt: 9, trackingHealthRefreshedAt: null };
  expect(fingerprintOf(retold)).toBe(fingerprintOf(snapshot));
  expect(fingerprintOf({ ...snapshot, sitesCount: 3 })).not.toBe(fingerprintOf(snapshot));
});

test('the last snapshot is kept; what is none is not answered', async () => {
  const saved = await trackingDiagnosticSnapshotService.saveFromDiagnosticState({ sitesCount: 2 });
  expect(await trackingDiagnosticSnapshotService.getSnapshot()).toEqual(saved);
  // Texts that hold no snapshot: '7' is valid JSON but no object, and '{broken' makes the parser
  // throw. Both have to come out as null, not as an error.
  for (const text of ['7', 'null', '', '{broken']) {
    await keyValue.setItem(TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY, text);
    expect(await trackingDiagnosticSnapshotService.getSnapshot()).toBeNull();
  }
});
