/*
 * Pins down the rules by which raw diagnostics become verdicts, and the rules by which another
 * worker's data is kept out of them. The first half feeds plain values to pure functions, mostly
 * as tables of input and expected code. The second half works on shared state: the auth store, the
 * journal of sign-ins and key-value storage. Order counts there, since the first test of the
 * phone's holder expects a journal without entries and the next one has to clear what it left.
 * Tests that sign somebody in also reset the auth store afterwards.
 */
import { keyValue } from '#platform/keyValue';
import type { StartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { useAuthStore } from '@/store/authStore';
import { collectActiveSessionMirrorConsistency } from './activeSessionMirror';
import { deriveAuthorityResolutionSummary } from './authorityResolution';
import { extractOperationLatencyP95Ms } from './operationLatency';
import { type DiagnosticsOwner, withoutForeignRecords } from './owner';
import { readPhoneHolder, recordsOfHolder } from './phoneHolder';
import { deriveReleaseSurfaceGate, deriveWhiteScreenIncident } from './releaseSurface';
import { classifyBacklog, countByTable } from './traces';

// The rows also fix precedence and tolerance: with two conflicts present the server one is
// explained, a degraded state is trimmed before it is used as the reason, and a source or conflict
// list of the wrong type counts as absent.
test.each([
  [
    { source: 'offline_v2', conflicts: ['external_server_conflict', 'stale_native_projection'] },
    'offline_v2_won_over_conflicting_server_state',
  ],
  [{ source: 'none', bootstrappedFromServer: true }, 'server_bootstrap_filled_empty_local_authority'],
  [{ source: 'offline_v2', nativeMaterializationState: 'pending' }, 'native_materialization_incomplete'],
  [{ source: 'offline_v2', nativeMaterializationState: 'clean' }, 'offline_v2_canonical_local'],
  [{ source: 'offline_v2', degradedState: ' same_worker_dual_device_conflict ' }, 'same_worker_dual_device_conflict'],
  [{ source: 7, conflicts: 'none' }, 'no_canonical_session_found'],
])('the origin %j is explained as %s', (snapshot, reasonCode) => {
  // The same context goes with every row, so the last one shows that a source of the wrong type
  // gives no_canonical_session_found even though the flag claims a local session.
  const context = { hasCanonicalLocalSession: true, hasNativeProjection: false };
  expect(deriveAuthorityResolutionSummary({ snapshot, ...context })?.reasonCode).toBe(reasonCode);
  expect(deriveAuthorityResolutionSummary({ snapshot: null, ...context })).toBeNull();
});

const run = (lastStage: string) => ({ runId: 'r', lastStage, lastRecordAt: 1, isReady: false });
/**
 * A calm start by default: the latest run is the current one and no earlier run ended badly, so an
 * incident in a test comes from what the test overrides.
 */
const trace = (over: Partial<StartupTraceSnapshot>): StartupTraceSnapshot => ({
  currentRunId: 'r',
  latestRun: run('ready'),
  previousUncleanRun: null,
  recentEntries: [],
  ...over,
});
/**
 * Runs both steps in sequence, since the gate judges the incident and not the raw errors. A null
 * message means an empty error list; with the defaults for the rest there is no incident and the
 * gate passes.
 */
const gateOf = (
  message: string | null,
  over: Partial<StartupTraceSnapshot> = {},
  rolloutGateStatus: unknown = null,
) => {
  const recentErrors = message === null ? [] : [{ type: 'error' as const, message }];
  const whiteScreenIncident = deriveWhiteScreenIncident({
    recentErrors,
    startupTrace: trace(over),
    sampleStoreHealth: null,
  });
  return deriveReleaseSurfaceGate({ whiteScreenIncident, buildFingerprint: 'b', rolloutGateStatus });
};

// A known surface state adds a second failure after that of the classifier, so the two fabric rows
// expect two codes. Where the state is 'unknown' nothing is added, and the storage and teardown
// rows expect one.
test.each([
  ['SQLITE_FULL: 13', 'storage_exhaustion', 'unknown', ['release_surface_storage_exhaustion']],
  [
    'Unable to find viewState for tag 4',
    'fabric_host_exception',
    'view_state_missing',
    ['release_surface_fabric_host_exception', 'release_surface_view_state_missing'],
  ],
  [
    'ReactHost was destroyed',
    'fabric_host_exception',
    'react_host_destroyed',
    ['release_surface_fabric_host_exception', 'release_surface_react_host_destroyed'],
  ],
  ['undefined is not a function', 'unknown_surface_teardown', 'unknown', ['release_surface_unknown_teardown']],
])('the error "%s" holds the build back as %s', (message, classifier, surfaceFailureState, gateFailures) => {
  expect(gateOf(message)).toMatchObject({ status: 'hold', classifier, surfaceFailureState, gateFailures });
});

test('an earlier run that died is named with its place; a plain message in the log is no fault', () => {
  const recentEntries = [
    { ts: 1, stage: 'tabs_layout_state_change', level: 'info' as const, details: { activeTab: 'home' } },
  ];
  // No error was logged here, so the unclean earlier run is enough to block. The place in the
  // summary is the activeTab of the recorded layout change, 'home', and not the stage at which
  // that run stopped.
  const gate = gateOf(null, { previousUncleanRun: run('stage_1'), recentEntries });
  expect(gate.summary).toBe(
    'Pinned build is blocked by release_surface_unknown_teardown, release_surface_previous_run_unclean at home.',
  );
  const recentErrors = [{ type: 'info' as const, message: 'signed in' }];
  expect(deriveWhiteScreenIncident({ recentErrors, startupTrace: trace({}), sampleStoreHealth: null })).toBeNull();
  // A hold from the rollout blocks even without an incident. The recommendation is compared
  // without regard to case or padding, and a generic code stands in when no failures are listed.
  expect(gateOf(null, {}, { recommendation: ' HOLD ' }).gateFailures).toEqual(['release_rollout_gate_hold']);
  // Listed failures replace the generic code, after repeats, blank strings and values that are no
  // strings have been dropped: four entries leave one.
  expect(gateOf(null, {}, { recommendation: 'hold', gateFailures: ['a', 'a', ' ', 3] }).gateFailures).toEqual(['a']);
  expect(gateOf(null).status).toBe('pass');
});

test('the 95th percentile is one of the durations', () => {
  const lasting = (ms: number) => ({ operationType: 'checkin', startedAt: 1000, endedAt: 1000 + ms });
  // Durations run from 1 to count, so the value expected below is also the rank of the chosen
  // sample.
  const upTo = (count: number) => Array.from({ length: count }, (_, index) => lasting(index + 1));
  // The expected values follow the rank 0.95 × count rounded up: 20 samples give 19, 25 give 23.75
  // and so 24, 3 give 2.85 and so 3. Interpolation would give values that are not among the
  // durations. No samples give null.
  expect([0, 1, 3, 20, 25].map((count) => extractOperationLatencyP95Ms(upTo(count), 'checkin'))).toEqual([
    null,
    1,
    3,
    19,
    24,
  ]);
  // An end before its start, as after a clock was set back, counts as 0 and not as a negative
  // duration.
  expect(extractOperationLatencyP95Ms([lasting(-5)], 'checkin')).toBe(0);
  // Null keeps "nothing measured" apart from a latency of 0.
  expect(extractOperationLatencyP95Ms(upTo(3), 'checkout')).toBeNull();
});

test('a backlog is recent while any of its rows is', () => {
  // Set at minute 100, so that subtracting the ages below leaves positive times: a row 40 minutes
  // old is from minute 60.
  const now = 100 * 60_000;
  const row = (minutesAgo: number, table_name: unknown = ' tasks ') => ({
    created_at: now - minutesAgo * 60_000,
    table_name,
  });
  expect(classifyBacklog([], now)).toBe('none');
  // The window is 15 minutes. The row aged 14 lies inside it and decides for the whole queue,
  // although the other is 40 minutes old; a lone row aged 16 is already stale.
  expect(classifyBacklog([row(40), row(14)], now)).toBe('current_scenario');
  expect(classifyBacklog([row(16)], now)).toBe('stale_backlog');
  // The padded ' tasks ' is trimmed before counting. The null row and the one with an empty table
  // name both go under 'unknown', so the counts still add up to the four rows.
  expect(countByTable([row(1), null, row(2, ''), row(3)])).toEqual({ tasks: 2, unknown: 2 });
});

test('whatever names somebody else is left out, however deep it stands', () => {
  // The owner goes by several ids, which is why the row with currentWorkerId 'user-ana' below
  // counts as her own although her worker id is 'ana'.
  const owner: DiagnosticsOwner = {
    companyId: 'firm',
    workerId: 'ana',
    sessionGeneration: 1,
    ids: ['ana', 'user-ana'],
  };
  const own = { id: 1, data: '{"worker_id":"ana","company_id":"firm"}', nested: { currentWorkerId: 'user-ana' } };
  // Each foreign row hides the name in another way: in JSON text, two objects down, as a company,
  // or in a list of ids beside the owner's own. Row 5 has it in JSON text within JSON text, and
  // row 6 has a null id, which names nobody.
  const data = {
    rows: [
      own,
      { id: 2, data: '{"worker_id":"bogdan"}' },
      { id: 3, payload: { owner: { workerId: 'bogdan' } } },
      { id: 4, company_id: 'other firm' },
      { id: 7, workerIds: ['ana', 'bogdan'] },
      { id: 5, data: JSON.stringify({ inner: JSON.stringify([{ workerId: 'bogdan' }]) }) },
      { id: 6, workerId: null },
    ],
    projection: { mode: 'auto', activeSession: { workerId: 'bogdan', projectId: 'p' } },
  };
  // What is cut depends on where the name stands. A row of a list goes as a whole, and a list
  // nested in text loses its own rows, so row 5 survives with '[]' inside. Outside a list the
  // foreign object turns into null and its neighbours stay, as mode does here.
  expect(withoutForeignRecords(data, owner)).toEqual({
    rows: [own, { id: 5, data: JSON.stringify({ inner: '[]' }) }, { id: 6, workerId: null }],
    projection: { mode: 'auto', activeSession: null },
  });
});

test('what has no name on it belongs to whoever had the phone then', async () => {
  const signedIn = (workerId: string | undefined, timestamp: number) =>
    authTransitionTelemetryService.captureEvent({ eventCode: 'login', workerId, companyId: 'firm', timestamp });
  useAuthStore.setState({ user: { id: 'ana', workerId: 'ana', companyId: 'firm' } as never, workerId: 'ana' });
  // What nobody can be asked about may be anybody's.
  expect((await readPhoneHolder()).heldSince).toBe(Number.POSITIVE_INFINITY);
  await signedIn('ana', 10);
  await signedIn('ana', 15);
  // Repeated sign-ins of the same worker do not restart her time: it counts from the first of
  // them, 10, and not from 15.
  expect((await readPhoneHolder()).heldSince).toBe(10);
  await signedIn('bogdan', 20);
  await signedIn(undefined, 25);
  // The colleague's sign-in at 20 ends the stretch that began at 10, and the event without a
  // worker at 25 does not move the mark.
  expect((await readPhoneHolder()).heldSince).toBe(20);
  await signedIn('ana', 30);
  await signedIn('ana', 40);
  const holder = await readPhoneHolder();
  // Her time starts anew at her first sign-in after the colleague's, so 30 and neither 10 nor 40.
  expect(holder.heldSince).toBe(30);
  const records = [{ at: 10, by: 'ana' }, { at: 11 }, { at: 31 }, { at: 32, workerId: 'bogdan' }];
  // A name outranks the time: the record from 10 stays because it names her, and the one from 32
  // goes because it names the colleague. Those without a name are judged by time against 30, so 11
  // goes and 31 stays.
  expect(recordsOfHolder(records, holder, ({ at }) => at)).toEqual([{ at: 10, by: 'ana' }, { at: 31 }]);

  // The journal is short: in time it forgets that there was somebody else, and his records may still be there.
  for (let count = 0; count < 500; count += 1) await signedIn('ana', 100 + count);
  // The start has moved from 30 to 100, the first of the 500 later sign-ins, so records without a
  // name from before that no longer count as hers.
  expect((await readPhoneHolder()).heldSince).toBe(100);
  useAuthStore.setState({ user: null, workerId: null });
});

test('a colleague’s clock that was a day ahead neither shows his trail nor hides the holder’s', async () => {
  const DAY = 86_400_000;
  // The test before leaves hundreds of the holder's sign-ins in the journal, which would hide the
  // two that matter here.
  await authTransitionTelemetryService.clearAll();
  useAuthStore.setState({ user: { id: 'ana', workerId: 'ana', companyId: 'firm' } as never, workerId: 'ana' });
  // The colleague is journaled first but carries the later time, so the order of capture and the
  // order of timestamps disagree.
  for (const [workerId, timestamp] of [
    ['bogdan', DAY + 10],
    ['ana', 20],
  ] as const) {
    await authTransitionTelemetryService.captureEvent({ eventCode: 'login', workerId, companyId: 'firm', timestamp });
  }
  const records = [{ at: 15 }, { at: 21 }, { at: DAY + 11 }, { at: 3 * DAY }];
  // Being later than 20 is not enough: the record just after the colleague's sign-in by his fast
  // clock is left out, while one from day 3 is the holder's again. The one from 15 precedes her
  // sign-in.
  expect(recordsOfHolder(records, await readPhoneHolder(), ({ at }) => at)).toEqual([{ at: 21 }, { at: 3 * DAY }]);
  useAuthStore.setState({ user: null, workerId: null });
});

describe('the copy of the open visit', () => {
  const KEY = '@time_tracking_active_session';
  const visit = { workerId: 'ana', projectId: 'p', checkInTime: 5, offlineV2EntryId: 'e' };
  afterEach(() => useAuthStore.setState({ user: null, workerId: null }));

  // A colleague's visit gets the same answer as no visit at all. With an empty company id the
  // stored visit cannot be attributed, which is reported as unreadable and not as absent.
  test.each([
    ['nothing', null, 'firm', 'absent'],
    ['no record', '[broken', 'firm', 'unparseable'],
    ["a colleague's visit", JSON.stringify({ ...visit, workerId: 'bogdan' }), 'firm', 'absent'],
    ['a visit while the company is unknown', JSON.stringify(visit), '', 'unreadable'],
    [
      'a visit of a phone without the ledger',
      JSON.stringify({ ...visit, offlineV2EntryId: '' }),
      'firm',
      'legacy_mirror',
    ],
  ])('%s', async (_name, stored, companyId, status) => {
    const user = { id: 'ana', workerId: 'ana', companyId } as never;
    useAuthStore.setState({ user, workerId: 'ana' });
    // The key outlives a case, so the case with nothing stored has to remove it and not just skip
    // the write.
    await (stored === null ? keyValue.removeItem(KEY) : keyValue.setItem(KEY, stored));
    const answer = await collectActiveSessionMirrorConsistency();
    expect(answer).toMatchObject({ status, activeSessionMismatch: false });
    // The status alone would not show whether the colleague's name slipped into another field, so
    // the whole answer is searched as text.
    expect(JSON.stringify(answer)).not.toContain('bogdan');
  });
});
