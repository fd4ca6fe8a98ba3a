/*
 * Checks which rows survive local retention and the later removal of emptied evidence, against a
 * fresh database for each test. The add helpers insert rows that are ripe for removal once they
 * are old enough, and a test overrides the one column that should save a row. After the run, the
 * surviving keys are read back in insertion order and compared. Ages are picked just on either
 * side of a limit, such as 31 and 29 days around thirty. The first tests pass the time as an
 * argument, while the removal of emptied rows takes it from the retention clock.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { runAtomicTransaction } from '../atomicTransaction';
import { removeEmptiedEvidence } from './emptiedEvidence';
import { runOfflineV2Retention } from './retention';
import { insertRow } from './store/rows';
import { openFreshLedger } from './testing/freshLedger';
import { capturedAt, setRetentionClock } from './testing/retentionClock';

/**
 * Months count from zero here, so 6 is July. A fixed time keeps the ages exact.
 */
const NOW = Date.UTC(2024, 6, 1);
const DAY = 86_400_000;
/**
 * Fractions work too: 0.9 days is 21.6 hours ago.
 */
const daysAgo = (days: number) => NOW - days * DAY;

type Columns = Record<string, SqlValue>;

/**
 * Shared by most rows because retention matches an outbox row to its visit by company and worker
 * as well as by entry id.
 */
const OWNER = { company_id: 'company', worker_id: 'worker' };

let ledger: SqliteConnection;

beforeEach(async () => {
  ledger = await openFreshLedger();
});

// Mocks are restored before closing, so a spy left behind by a failed test does not reach the next
// one.
afterEach(async () => {
  jest.restoreAllMocks();
  await ledger.close();
});

/**
 * Both times get the same age, so a row without a check-out falls back to the age the test asked
 * for.
 */
const times = (age: number) => ({ created_at: daysAgo(age), updated_at: daysAgo(age) });

const add = {
  // The caller's columns are spread last and therefore win over the defaults.
  session: (id: string, age: number, columns: Columns = {}) =>
    insertRow(ledger, 'sessions', {
      ...{ ...OWNER, ...times(age), session_id: id, project_id: 'p', project_name: 'P' },
      ...{ check_in_ts: daysAgo(age), check_out_ts: daysAgo(age), status: 'closed_local', ...columns },
    }),
  /** A finished and accepted visit, with its session. */
  async entry(id: string, age: number, columns: Columns = {}) {
    // The session is closed and as old as the visit whatever the overrides say, so if it survives
    // past its ninety days, the visit is what holds it. The visit's operation is named "in" plus
    // its id, which the journal tests rely on.
    await add.session(`of ${id}`, age);
    await insertRow(ledger, 'time_entries_v2', {
      ...{ ...OWNER, ...times(age), entry_id: id, session_id: `of ${id}`, project_id: 'p', project_name: 'P' },
      ...{ date_key: '2024-01-01', check_in_ts: daysAgo(age), check_out_ts: daysAgo(age), status: 'synced' },
      ...{ operation_id: `in ${id}`, idempotency_key: id, fallback_step: 'A', needs_review: 0, sync_state: 'synced' },
      ...columns,
    });
  },
  // The entry id "none" belongs to no visit, so a done row is judged by its age alone until a test
  // names a real visit.
  outbox: (id: string, age: number, state: string, columns: Columns = {}) =>
    insertRow(ledger, 'outbox_v2', {
      ...{ ...OWNER, ...times(age), outbox_id: id, operation_id: id, idempotency_key: id, project_id: 'p' },
      ...{ entry_id: 'none', session_id: 'none', event_type: 'checkin_create', payload_json: '{}', state },
      ...{ retry_count: 0, ...columns },
    }),
  // Old on purpose: at 400 days it shows that a dead letter protects its operation whatever its
  // age.
  deadLetter: (operation: string) =>
    insertRow(ledger, 'dead_letter_v2', {
      ...{ dead_letter_id: operation, operation_id: operation, outbox_id: operation, reason_code: 'x' },
      ...{ payload_json: '{}', created_at: daysAgo(400) },
    }),
  journal: (operation: string, age: number) =>
    insertRow(ledger, 'operation_journal_v2', {
      ...{ operation_id: operation, aggregate_type: 'outbox', aggregate_id: 'x', stage: 's', outcome: 'info' },
      created_at: daysAgo(age),
    }),
  // Carries no retention version, so the ordinary thirty-day rule applies unless a test sets one.
  // Both halves count as sent.
  sample: (id: string, age: number, columns: Columns = {}) =>
    insertRow(ledger, 'location_activity_samples_v2', {
      ...{ ...OWNER, ...times(age), sample_key: id, sample_id: id, timestamp: daysAgo(age) },
      ...{ synced_location: 1, synced_activity: 1, ...columns },
    }),
  /** Retention emptied it when it was thirty days old. */
  emptied: (id: string, age: number, columns: Columns = {}) =>
    add.sample(id, age, {
      ...{
        raw_retention_version: 1,
        raw_retired_reason: 'raw_retention_expired',
        raw_retired_at_utc: daysAgo(age - 30),
      },
      ...{ synced_location: 0, ...columns },
    }),
  stream: (id: string, columns: Columns = {}) =>
    insertRow(ledger, 'gps_archive_streams_v1', {
      ...{ ...OWNER, ...times(90), stream_id: id, status: 'current', next_sequence: 9, next_ordinal: 900 },
      ...{ protocol_version: 1, ...columns },
    }),
  /** Of ten points; emptied when it was thirty days old. */
  chunk: (stream: string, sequence: number, age: number, columns: Columns = {}) =>
    insertRow(ledger, 'gps_archive_chunks_v1', {
      ...{ chunk_id: `${stream} ${sequence}`, company_id: 'company', stream_id: stream, sequence, day_key: 'd' },
      ...{ first_ordinal: sequence * 10, last_ordinal: sequence * 10 + 9, point_count: 10, sample_merkle_root: 'm' },
      ...{ recorded_from: 1, recorded_to: 1, object_sha256: `hash ${sequence}`, byte_length: 1, ...times(age) },
      ...{ compressed_bytes: new Uint8Array(), state: 'retention_expired', raw_retention_version: 1 },
      ...{ raw_retired_reason: 'raw_retention_expired', raw_retired_at_utc: daysAgo(age - 30), ...columns },
    }),
  // Retention measures a claim by updated_at, which is given the same age as claimed_at here.
  claim: (id: string, age: number, state: string, entry: string | null = null) =>
    insertRow(ledger, 'native_checkout_claims_v2', {
      ...{ ...OWNER, claim_key: id, project_id: 'p', entry_id: entry, claim_owner: 'o', claim_state: state },
      ...{ claimed_at: daysAgo(age), updated_at: daysAgo(age) },
    }),
  // Each run gets its own id as worker, replacing the shared one. Without a finished_at in the
  // overrides, the heartbeat decides its age.
  run: (id: string, age: number, status: string, columns: Columns = {}) =>
    insertRow(ledger, 'authority_convergence_runs_v1', {
      ...{ ...OWNER, worker_id: id, run_id: id, target_fingerprint: 'f', repair_mode: 'm', lease_owner: 'o', status },
      ...{ trigger: 't', started_at: daysAgo(age), heartbeat_at: daysAgo(age), ...columns },
    }),
  // Meets each condition for removal by default: accepted, with a receipt, an incident id and the
  // receipt's JSON. A test takes one of them away.
  safetyReport: (id: string, age: number, columns: Columns = {}) =>
    insertRow(ledger, 'safety_incident_outbox_v1', {
      ...{ ...OWNER, ...times(age), outbox_id: id, operation_kind: 'report', operation_id: id, idempotency_key: id },
      ...{ local_alert_id: id, occurred_at: daysAgo(age), payload_json: '{}', payload_hash: 'h', state: 'accepted' },
      ...{ server_receipt_id: 'r', canonical_incident_id: 'i', server_receipt_json: '{}', accepted_at: daysAgo(age) },
      ...columns,
    }),
};

/**
 * Sorted by rowid, so the expected lists can follow the order in which a test inserted its rows.
 */
const keysOf = async (table: string, key: string) =>
  (await ledger.all<{ key: string }>(`SELECT ${key} AS key FROM ${table} ORDER BY rowid`)).map((row) => row.key);

test('finished work goes when it is old; what is unsent, open or under review stays for ever', async () => {
  // One day either side of the ninety-day limit; the visits of 500 days are held by their state
  // and not by their age.
  await add.entry('settled', 91);
  await add.entry('young', 89);
  await add.entry('unsent', 500, { status: 'pending', sync_state: 'pending' });
  await add.entry('failed', 500, { sync_state: 'failed' });
  await add.entry('under review', 500, { needs_review: 1 });
  await add.entry('open', 40, { check_out_ts: null });
  // These two have no visit to hold them, so their status alone must do it.
  await add.session('interrupted', 500, { status: 'interrupted_local' });
  await add.session('for review', 500, { status: 'needs_review' });

  await add.outbox('done', 31, 'done');
  await add.outbox('done lately', 29, 'done');
  // Age and state would both let these two go; the visit they name, open or under review, keeps
  // them.
  await add.outbox('done of open', 500, 'done', { entry_id: 'open' });
  await add.outbox('done of review', 500, 'done', { entry_id: 'under review' });
  const kept = ['pending', 'processing', 'retrying', 'blocked_auth', 'dead_letter', 'resolved_by_review'];
  for (const state of kept) await add.outbox(state, 500, state);

  const result = await runOfflineV2Retention(ledger, NOW);

  // The session of the settled visit goes in the same run, because visits are deleted before
  // sessions are looked at.
  expect(await keysOf('time_entries_v2', 'entry_id')).toEqual(['young', 'unsent', 'failed', 'under review', 'open']);
  expect(await keysOf('sessions', 'session_id')).toEqual([
    ...['of young', 'of unsent', 'of failed', 'of under review', 'of open', 'interrupted', 'for review'],
  ]);
  expect(await keysOf('outbox_v2', 'outbox_id')).toEqual(['done lately', 'done of open', 'done of review', ...kept]);
  expect(result).toMatchObject({ timeEntriesRowsTrimmed: 1, sessionRowsTrimmed: 1, outboxRowsTrimmed: 1 });
});

test('the journal explains an operation until it is settled', async () => {
  await add.outbox('unsent', 20, 'processing');
  await add.deadLetter('once refused');
  await add.entry('reviewed', 20, { needs_review: 1 });
  await add.entry('accepted', 20);
  // Four of these are tied to an outbox row, a dead letter or a visit. The last is known to the
  // journal alone, so nothing protects it.
  const operations = ['unsent', 'once refused', 'in reviewed', 'in accepted', 'forgotten'];
  for (const operation of operations) await add.journal(operation, 15);
  // A second row for the same operation, a day inside the fourteen-day limit. It is the one that
  // remains in both results, while the row of 15 days goes.
  await add.journal('forgotten', 13);

  await runOfflineV2Retention(ledger, NOW);
  expect(await keysOf('operation_journal_v2', 'operation_id')).toEqual([
    ...['unsent', 'once refused', 'in reviewed', 'forgotten'],
  ]);

  // Once sent, the first operation loses its protection and its journal row of 15 days goes. The
  // dead letter and the review still protect theirs.
  await ledger.run("UPDATE outbox_v2 SET state = 'done'");
  await runOfflineV2Retention(ledger, NOW);
  expect(await keysOf('operation_journal_v2', 'operation_id')).toEqual(['once refused', 'in reviewed', 'forgotten']);
});

test('a journal above its cap loses its oldest settled rows and no others', async () => {
  await add.outbox('unsent', 1, 'pending');
  await add.journal('unsent', 9);
  // Inserted out of order, so a trim by insertion instead of by age would show. None has reached
  // fourteen days, which leaves the cap as the sole reason to go.
  for (const age of [3, 8, 5, 7]) await add.journal(`${age} days`, age);
  // Five rows against a cap of 3 are 2 too many. The unsent one is the oldest but is passed over,
  // so those of 8 and 7 days go.
  expect(await runOfflineV2Retention(ledger, NOW, 3)).toMatchObject({ journalRowsTrimmed: 2 });
  expect(await keysOf('operation_journal_v2', 'operation_id')).toEqual(['unsent', '3 days', '5 days']);
  // Now 3 rows exceed a cap of 0, and 3 is what the result reports, although just the two settled
  // ones can be deleted.
  expect(await runOfflineV2Retention(ledger, NOW, 0)).toMatchObject({ journalRowsTrimmed: 3 });
  expect(await keysOf('operation_journal_v2', 'operation_id')).toEqual(['unsent']);
});

test('samples go once the backend has all of them', async () => {
  await add.sample('old', 31);
  await add.sample('archived', 31, { archive_stream_id: 's', archive_state: 'verified' });
  await add.sample('young', 29);
  // Uploaded is not enough: a sample that belongs to an archive stream waits until it is verified
  // there.
  await add.sample('waiting for the archive', 31, { archive_stream_id: 's', archive_state: 'uploaded' });
  await add.sample('half sent', 31, { synced_activity: 0 });
  // Any retention version takes a sample out of the ordinary rule, so even at 60 days it is not
  // deleted here.
  await add.sample('with an envelope', 60, { raw_retention_version: capturedAt(NOW).rawRetentionVersion });
  expect(await runOfflineV2Retention(ledger, NOW)).toMatchObject({ locationActivityRowsTrimmed: 2 });
  expect(await keysOf('location_activity_samples_v2', 'sample_key')).toEqual([
    ...['young', 'waiting for the archive', 'half sent', 'with an envelope'],
  ]);
});

test('finished claims, leases and safety reports go after their time', async () => {
  // At 31 days the visit is far from its own ninety-day limit, so it is still there to hold the
  // claim that names it.
  await add.entry('visit', 31);
  await add.claim('of nothing', 31, 'closed_success');
  await add.claim('of a visit', 31, 'done', 'visit');
  await add.claim('running', 31, 'processing');
  // Both started 20 days ago; what counts is when they finished, 8 and 6 days ago around a limit
  // of seven.
  await add.run('finished', 20, 'completed', { finished_at: daysAgo(8) });
  await add.run('finished lately', 20, 'completed', { finished_at: daysAgo(6) });
  // A heartbeat 8 days old is past the one-day lease, while 21.6 hours is still within it.
  await add.run('dead', 8, 'active');
  await add.run('alive', 0.9, 'active');
  // Ages run from 40 to 639 days, so all 600 are due, but one run takes 500 at most.
  for (let index = 0; index < 600; index += 1) await add.safetyReport(`r${index}`, 40 + index);
  // As the oldest of all, these two would be the first to go if age were enough.
  await add.safetyReport('without a receipt', 900, { server_receipt_id: null });
  await add.safetyReport('unsent', 900, { state: 'pending', accepted_at: null });

  expect(await runOfflineV2Retention(ledger, NOW)).toMatchObject({
    nativeCheckoutClaimRowsTrimmed: 1,
    authorityConvergenceRowsTrimmed: 0,
    safetyIncidentRowsTrimmed: 500,
  });
  expect(await keysOf('native_checkout_claims_v2', 'claim_key')).toEqual(['of a visit', 'running']);
  expect(await keysOf('authority_convergence_runs_v1', 'run_id')).toEqual(['finished lately', 'dead', 'alive']);
  // It was marked abandoned in this run with the present time as its end, so its seven days have
  // just begun and the row remains.
  expect(await ledger.all("SELECT * FROM authority_convergence_runs_v1 WHERE run_id = 'dead'")).toMatchObject([
    { status: 'abandoned', outcome: 'stale_lease_expired', error_code: 'stale_lease_expired', finished_at: NOW },
  ]);
  const reports = await keysOf('safety_incident_outbox_v1', 'outbox_id');
  // The oldest 500, r100 to r599, are gone. That leaves r0 to r99 and the two protected reports,
  // 102 in all.
  expect([reports.length, reports[99]]).toEqual([102, 'r99']);
});

test('a table that cannot be trimmed at the end does not undo the rest', async () => {
  await add.outbox('done', 31, 'done');
  // Trimming safety reports is among the last steps, whose errors count as zero rows. The outbox
  // result from before is still reported.
  await ledger.exec('DROP TABLE safety_incident_outbox_v1');
  expect(await runOfflineV2Retention(ledger, NOW)).toMatchObject({
    outboxRowsTrimmed: 1,
    safetyIncidentRowsTrimmed: 0,
  });
  // The journal is trimmed early and its errors are passed on, so here the whole run is rejected.
  await ledger.exec('DROP TABLE operation_journal_v2');
  await expect(runOfflineV2Retention(ledger, NOW)).rejects.toThrow('no such table');
});

describe('emptied rows of positions', () => {
  beforeEach(() => {
    setRetentionClock({ trustedNowUtc: NOW });
  });

  const samples = () => keysOf('location_activity_samples_v2', 'sample_key');

  // Each case gives a name, what to prepare, the columns that tie the sample to something, and its
  // age. At the default of 45 days it was emptied 15 days ago; at 36, just 6. Visits that are 40
  // days old began after the sample was taken, so the id it names must be what saves it. Those of
  // 50 days test the opposite: no id, but a time that falls inside the visit.
  test.each<[string, () => Promise<unknown>, Columns?, age?: number]>([
    ['was emptied six days ago', async () => {}, {}, 36],
    ['still has its content', async () => {}, { raw_retired_reason: null }],
    ['was never under this retention', async () => {}, { raw_retired_reason: null, raw_retention_version: null }],
    [
      'lies in a chunk that is there',
      () => add.stream('s').then(() => add.chunk('s', 1, 31)),
      { archive_chunk_id: 's 1' },
    ],
    [
      'proves an operation that was never sent',
      () => add.outbox('sent late', 50, 'retrying'),
      { operation_id: 'sent late' },
    ],
    ['proves an operation that was given up', () => add.deadLetter('refused'), { operation_id: 'refused' }],
    ['names an open visit', () => add.entry('open', 40, { check_out_ts: null }), { time_entry_id: 'open' }],
    [
      'names a visit as the office calls it',
      () => add.entry('v', 40, { needs_review: 1, server_entry_id: 's' }),
      { time_entry_id: 's' },
    ],
    [
      'names the session of an unsent visit',
      () => add.entry('v', 40, { sync_state: 'failed' }),
      { session_id: 'of v' },
    ],
    ['was taken in an open visit', () => add.entry('open', 50, { check_out_ts: null })],
    ['was taken in a visit under review', () => add.entry('v', 50, { needs_review: 1, check_out_ts: daysAgo(44) })],
    [
      'was taken in an interrupted visit',
      () => add.entry('v', 50, { check_out_ts: null, interrupted_at: daysAgo(44) }),
    ],
  ])('one stays that %s', async (_, prepare, columns = {}, age = 45) => {
    // A settled visit that should hold nothing back, although its span from 50 to 40 days ago
    // covers the sample in question.
    await add.entry('finished', 50, { check_out_ts: daysAgo(40), server_entry_id: 'known' });
    await prepare();
    await add.emptied('in question', age, columns);
    // The counterpart that must go: it names the finished visit by its server id, and that visit's
    // operation. Its absence afterwards proves that the removal really ran.
    await add.emptied('of nothing unfinished', 60, { time_entry_id: 'known', operation_id: 'in finished' });
    await removeEmptiedEvidence(ledger);
    expect(await samples()).toEqual(['in question']);
  });

  test('they go at once where the phone never knew when it emptied them, and not while it does not know the time', async () => {
    await add.emptied('emptied by the time since boot', 45, { raw_retired_at_utc: null });
    // Without a trusted time no age can be worked out, so even this row has to wait for the clock
    // to return.
    setRetentionClock({ trustedNowUtc: null });
    await removeEmptiedEvidence(ledger);
    expect(await samples()).toHaveLength(1);
    setRetentionClock({ trustedNowUtc: NOW });
    await removeEmptiedEvidence(ledger);
    expect(await samples()).toEqual([]);
  });

  test('the archive keeps the end of each chain, what an unsent chunk names, and a chunk with a living point', async () => {
    // The stream names the hash of chunk 2 as its last, so that chunk stays and the two before it
    // may go.
    await add.stream('ended', { previous_chunk_hash: 'hash 2' });
    for (const sequence of [0, 1, 2]) await add.chunk('ended', sequence, 50);
    await add.stream('unsent');
    await add.chunk('unsent', 0, 50);
    // Still uploading and not emptied, so it stays itself and also keeps chunk 0 before it.
    await add.chunk('unsent', 1, 50, { state: 'uploading', raw_retired_reason: null });
    await add.stream('living');
    for (const sequence of [0, 1]) await add.chunk('living', sequence, 50);
    // Ordinal 15 lies in chunk 1, which spans 10 to 19. This sample still has its content, so its
    // chunk stays with it.
    await add.sample('living', 29, { archive_stream_id: 'living', archive_ordinal: 15, archive_chunk_id: 'living 1' });
    // Tied to the chunk that nothing else needs; the two disappear in the same removal.
    await add.emptied('of a chunk that goes', 50, { archive_chunk_id: 'living 0' });
    await removeEmptiedEvidence(ledger);
    expect([await keysOf('gps_archive_chunks_v1', 'chunk_id'), await samples()]).toEqual([
      ['ended 2', 'unsent 0', 'unsent 1', 'living 1'],
      ['living'],
    ]);
  });

  test('a turn that is cut off changes nothing, and another write does not wait for all of them', async () => {
    await add.stream('s');
    await add.chunk('s', 0, 50);
    for (let index = 0; index < 1500; index += 1) await add.emptied(`${index}`, 50, { archive_chunk_id: 's 0' });
    // The real method is taken before the spy replaces it; calling ledger.run from inside the mock
    // would call the mock again without end.
    const run = ledger.run.bind(ledger);
    jest
      .spyOn(ledger, 'run')
      .mockImplementation((sql, params) =>
        sql.startsWith('DELETE FROM location') ? Promise.reject(new Error('killed')) : run(sql, params),
      );
    await expect(removeEmptiedEvidence(ledger)).rejects.toThrow('killed');
    // The chunk is still there along with all 1,500 samples, so no half-finished turn was left
    // behind.
    expect([await keysOf('gps_archive_chunks_v1', 'chunk_id'), (await samples()).length]).toEqual([['s 0'], 1500]);

    // Needed for the second attempt, whose deletes must reach the database.
    jest.mocked(ledger.run).mockRestore();
    // Started but not awaited, so that the check-in has to compete with it for the connection.
    const removal = removeEmptiedEvidence(ledger);
    const leftForCheckIn = await runAtomicTransaction(ledger, 'check-in', async () => (await samples()).length);
    await removal;
    // The check-in saw 500 samples: 1,000 were gone by then, and it got its turn before the
    // removal had finished.
    expect([leftForCheckIn, await samples()]).toEqual([500, []]);
  });
});
