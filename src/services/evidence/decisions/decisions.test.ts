/*
 * Checks the way of decision evidence from a simulated core to a simulated backend. Two tests call
 * the classifier and the geometry trimming directly. The others put rows into the core, run a
 * whole sync pass and compare its result with the number of rows still in the core, so that a row
 * acknowledged too early shows up as well as one that was not sent. World and core are shared, and
 * the build is made anew before each test; a test that needs other flags builds again before it
 * adds rows.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import type { NativeQueueCursorArguments, NativeQueuePage } from '#platform/attendanceCore';
import { onBoard } from '@/services/attendanceCore/testing';
import { HOUR, ION, MINUTE, OWNER, SITE, times, withEvidence } from '../testing';
import { classifyNativeDecisionEvidenceUpload } from './classify';
import { trimDecisionGeometryResult } from './item';

const world = withEvidence();
const BULK_INSERT = 'attendanceDecisionEvidence:bulkInsert';
const GEOMETRY = {
  activeSessionSiteId: SITE,
  finalMatches: [{ siteId: SITE }],
  location: { latitude: 44.5, longitude: 26 },
};
/**
 * A healthy snapshot that the plan may fold into a summary. Tests override single members to move
 * a row out of that class, so a change here shifts the meaning of nearly every case below.
 */
const ROUTINE = {
  event_type: 'PROVIDER_LOCATION_SNAPSHOT',
  project_id: SITE,
  trigger_reason: 'active_session_monitor',
  confidence_class: 'strong_fresh',
  geometry_result: GEOMETRY,
};

const send = () => world.engine.syncLocationDecisionEvidence();
const inCore = () => world.core.decisions.countOf(ION);
/**
 * The minute counts from the start of the shift, so a negative one lies before the authorised
 * hours.
 */
const add = (id: string, minute: number, fields: object = {}) =>
  world.core.decisions.add(id, world.shiftStart + minute * MINUTE, OWNER, { ...ROUTINE, ...fields });

beforeEach(() => world.buildWith({ ATTENDANCE_EVIDENCE_SYNC: 'true' }));

// Each case changes only what its reason needs. The first also carries a mocked fix and still
// expects the commit to name the reason. The members come in snake case and in camel case, and a
// chain holding one blank step counts as no chain.
test.each<[string, object]>([
  ['committed_decision', { committedAt: 1, is_mocked: true }],
  ['mocked_fix', { isMocked: true }],
  ['forensic_decision', { decision_state: 'Blocked ' }],
  ['non_snapshot_fallback', { event_type: 'X', fallbackChain: ['gps'] }],
  ['non_committed_local_only', { event_type: 'X', fallback_chain: [' '] }],
  ['non_strong_fix_confidence', { confidence_class: 'weak' }],
  ['candidate_only_site_mismatch', { geometry_result: { ...GEOMETRY, candidateOnlySiteId: SITE } }],
  ['accuracy_uncertain_matches', { geometry_result: { ...GEOMETRY, accuracyUncertainMatches: [{}] } }],
  ['multi_site_final_overlap', { geometry_result: { ...GEOMETRY, finalMatches: [{}, {}] } }],
  [
    'stable_active_session_snapshot',
    { trigger_reason: null, fallback_chain: ['activity_transition', 'provider_location_snapshot'] },
  ],
  ['non_routine_snapshot_fallback', { selected_site: 'another', fallback_chain: ['gps'] }],
  ['local_snapshot_without_server_value', { confidence_class: null }],
])('a row counts as %s', (reason, fields) => {
  expect(classifyNativeDecisionEvidenceUpload({ ...ROUTINE, ...fields }).reason).toBe(reason);
});

test('a geometry keeps five matches, each site once, those of the decision first', () => {
  // Eight matches for seven sites: s0 comes twice, at 0 and at 0.5 metres.
  const finalMatches = [
    ...times(7, (n) => ({ siteId: `s${n}`, distanceMeters: n })),
    { siteId: 's0', distanceMeters: 0.5 },
  ];
  // s6 leads as the competing site although it is the farthest, then s0 to s3 follow by distance.
  // Eight less five gives 3 omitted, the second s0 among them, and the count already there for x
  // stays.
  expect(trimDecisionGeometryResult({ competingSiteId: 's6', finalMatches, omittedMatchCounts: { x: 1 } })).toEqual({
    competingSiteId: 's6',
    finalMatches: [6, 0, 1, 2, 3].map((n) => finalMatches[n]),
    omittedMatchCounts: { x: 1, finalMatches: 3 },
    matchArraysTruncated: true,
  });
});

test.each([
  ['production_summary', ['d DWELL_PROOF_SUMMARY', 'e DWELL_PROOF_SUMMARY']],
  [
    'qa_sampled',
    [
      'a PROVIDER_LOCATION_SAMPLE',
      'b PROVIDER_LOCATION_SAMPLE',
      'c DWELL_PROOF_SUMMARY',
      'd PROVIDER_LOCATION_SAMPLE',
      'e DWELL_PROOF_SUMMARY',
    ],
  ],
  ['forensic_raw', [...'abcde'].map((id) => `${id} PROVIDER_LOCATION_SNAPSHOT`)],
])('in mode %s routine snapshots leave the core with what stands for their half hour', async (mode, sent) => {
  world.buildWith({ ATTENDANCE_EVIDENCE_SYNC: 'true', ATTENDANCE_EVIDENCE_UPLOAD_MODE: mode });
  // Id, minute and accuracy. Minutes 0 to 29 make one run, and minute 30 starts the next because a
  // run must stay below half an hour. With samples on, a is the first fix, b the worst, d the
  // last, and c is left to carry the summary.
  const snapshots = [
    ['a', 0, 4],
    ['b', 5, 20],
    ['c', 10, 6],
    ['d', 29, 8],
    ['e', 30, 5],
  ] as const;
  for (const [id, minute, accuracy] of snapshots) add(id, minute, { accuracy });
  add('before the hours', -180);
  add('worthless', 1, { event_type: 'X' });
  // Five rows are acknowledged in each mode, even where two items were sent, since an accepted
  // summary also clears the rows it covers. The two left are the one before the hours and the
  // worthless one.
  expect([await send(), inCore()]).toEqual([{ synced: 5 }, 2]);
  const received = world.received('decision');
  expect(received.map(({ evidenceId, eventType }) => `${evidenceId} ${eventType}`)).toEqual(sent);
  if (mode !== 'production_summary') return;
  const proofSummary = { fixCount: 4, insideCount: 4, durationMs: 29 * MINUTE, accuracyMedianM: 7, accuracyWorstM: 20 };
  // A summary has no geometry of its own, so the upload summary is the sole member here. The
  // accuracies 4, 6, 8 and 20 give the median (6 + 8) / 2 = 7.
  expect(received[0].geometryResult).toEqual({
    mobileUploadSummary: { evidenceKind: 'dwell_proof_summary', proofSummary: expect.objectContaining(proofSummary) },
  });
});

test('the fix of a committed decision joins the archive once, however often the decision is sent', async () => {
  add('check-in', 0, { committed_at: world.shiftStart });
  // The answer names an id that was not in the batch, which makes the whole answer invalid: the
  // row stays and is sent again. The GPS copy is made in both passes, yet one sample is uploaded.
  world.fault(BULK_INSERT, { do: 'answer', body: { acceptedEvidenceIds: ['check-in', 'never sent'] } }, 1);
  expect([(await send()).error, inCore()]).toEqual([expect.stringContaining('invalid acceptedEvidenceIds'), 1]);
  expect([await send(), await world.engine.syncLocationSamples()]).toEqual([{ synced: 1 }, { synced: 1 }]);
});

test('a batch that fails goes item by item, and only what arrived is acknowledged', async () => {
  // Mocked fixes are not routine. Plain snapshots would be folded into one summary, and there
  // would be no batch to split.
  times(4, (n) => add(`mocked-${n}`, n, { is_mocked: true }));
  // The fault strikes twice: first the batch of four, then the first item sent alone. The other
  // three arrive.
  world.fault(BULK_INSERT, { do: 'fail', data: { code: 'sensor_privacy_hold' } }, 2);
  expect([await send(), inCore()]).toEqual([{ synced: 3, error: 'sensor_privacy_hold' }, 1]);
});

test('a pass reads four pages, and the next goes on behind them', async () => {
  // The worthless rows are neither sent nor acknowledged, so they stay at the front of the queue.
  // The second pass reaches the last row only by going on from where the first one stopped.
  times(800, (n) => add(`worthless-${n}`, 0, { event_type: 'X' }));
  add('last', HOUR / MINUTE);
  expect([await send(), await send()]).toEqual([{ synced: 0 }, { synced: 1 }]);
});

// Each case spoils one part of a page that is otherwise real, and the whole page is then refused,
// not just the part.
test.each<[string, (page: NativeQueuePage) => object]>([
  ['page_invalid', () => ({ queueKind: 'diagnostics' })],
  ['page_invalid', () => ({ scannedCount: 200 })],
  [
    'page_invalid',
    ({ scanCheckpoint: at }) => ({ scanCheckpoint: { ...at, scope: { ...at!.scope, sessionGeneration: -1 } } }),
  ],
  ['row_owner_invalid', ({ rows }) => ({ rows: [{ ...rows[0], worker_id: 'another' }] })],
  ['row_invalid', ({ rows }) => ({ rows: [{ ...rows[0], evidenceId: 'z' }] })],
  ['checkpoint_not_committed', ({ scanCheckpoint }) => ({ scanCheckpoint: { ...scanCheckpoint, revision: 7 } })],
])('the row stays in the core after %s', async (code, spoil) => {
  add('a', 0);
  onBoard.replaced.listPendingDecisionEvidence = async (limit: number, cursor: NativeQueueCursorArguments) => {
    const page = world.core.decisions.list(limit, cursor) as NativeQueuePage;
    return { ...page, ...spoil(page) };
  };
  expect([await send(), inCore()]).toEqual([{ synced: 0, error: `decision_evidence_${code}` }, 1]);
});

test('an ordinary build sends none of it', async () => {
  world.buildWith({});
  add('a', 0);
  expect([await send(), inCore()]).toEqual([{ synced: 0 }, 1]);
});
