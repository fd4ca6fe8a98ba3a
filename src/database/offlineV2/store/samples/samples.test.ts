/*
 * Exercises the sample store through its own methods on a test database: how samples are keyed,
 * merged, committed in groups, retired, marked as sent, linked to a visit and cleared. Most tests
 * spread a small change over one shared `SAMPLE`, so that a case differs only in what it names. As
 * the key is a sample's identity, tests that need several rows give each its own `sampleKey`. What
 * the returned records cannot show is read from the table or from the statements that were run.
 */
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { runAtomicTransaction } from '../../../atomicTransaction';
import { capturedAt, setRetentionClock } from '../../testing/retentionClock';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from '../testing';
import { buildDeterministicSampleKey, type LocationActivitySampleInput } from './index';

/**
 * Inserting this twice is a merge, since the key is fixed. Its accuracy of 12 is what the merge
 * cases below are measured against.
 */
const SAMPLE: LocationActivitySampleInput = {
  ...OWNER,
  sampleKey: 'key',
  sampleId: 'first',
  timestamp: NINE,
  latitude: 44.4268,
  longitude: 26.1025,
  accuracy: 12,
};

const idsOf = (samples: { sampleId: string }[]) => samples.map((sample) => sample.sampleId);

// The expected keys are pinned: if the derivation changed, a fix handed over again would be stored
// as a second row. Without a timestamp the suffix is 0. The tiny negative latitude becomes
// "-0.000000" at six decimals, and the accuracies 12.5 and 12.4 are rounded to 13 and 12 before
// hashing.
test.each([
  [{ companyId: 'c1' }, 'sample_43cd8481_0'],
  [
    { companyId: 'c1', workerId: 'w1', timestamp: 1.7e12, latitude: -0.0000001, longitude: 26.1025, accuracy: 12.5 },
    'sample_95d8cc5c_1700000000000',
  ],
  [
    {
      ...{ companyId: 'c1', workerId: 'w1', projectId: 'p1', timestamp: 1.7e12, latitude: 44.4268, longitude: 26.1025 },
      ...{ accuracy: 12.4, activityType: 'still', provider: 'gps' },
    },
    'sample_e964c49b_1700000000000',
  ],
])('a sample without a key of its own gets the same one every time: %#', async (record, key) => {
  expect(buildDeterministicSampleKey(record)).toBe(key);
});

// Only the company is required. Its spaces are trimmed, a latitude that is not a number becomes
// null, and the missing timestamp is taken from the store's clock, which stands at `NINE`.
test('a sample that says nothing is stored with what can be known', async () => {
  const { store, database } = await openTestStore();
  const sampleId = await store.insertOrMergeLocationActivitySample({ companyId: ' c1 ', latitude: Number.NaN });
  expect(sampleId).toMatch(/^sample_\d+_[0-9a-f]{24}$/);
  expect(await database.all('SELECT * FROM location_activity_samples_v2')).toMatchObject([
    { company_id: 'c1', worker_id: '', timestamp: NINE, latitude: null, mock_state: 'unknown', origin: 'runtime' },
  ]);
  await expect(store.insertOrMergeLocationActivitySample({ companyId: ' ' })).rejects.toThrow(
    'offline_v2_location_sample_company_scope_required',
  );
});

test('samples that come together are committed together, and one that is refused keeps none of the others out', async () => {
  const { store, database } = await openTestStore();
  // Stored before the spy is set, this row also gives the refused write below something to collide
  // with.
  await store.insertOrMergeLocationActivitySample(SAMPLE);
  const exec = jest.spyOn(database, 'exec');
  // Starts all writes without waiting in between, so that they gather in one waiting list, and
  // reports how each one ended.
  const write = (changes: Partial<LocationActivitySampleInput>[]) =>
    Promise.allSettled(
      changes.map((change) => store.insertOrMergeLocationActivitySample({ ...SAMPLE, ...change })),
    ).then((all) => all.map(({ status }) => status));
  const page = (name: string) => Array.from({ length: 60 }, (_, at) => ({ sampleKey: `${name}${at}` }));

  // Sixty samples exceed the fifty that one commit takes, so they are written as fifty and ten.
  expect(new Set(await write(page('sound')))).toEqual(new Set(['fulfilled']));
  // Two, and one of the retention that writes start.
  expect(exec.mock.calls.filter(([sql]) => sql === 'COMMIT')).toHaveLength(3);
  // The middle one reuses the key "key" under another company. That rolls back the whole group,
  // after which the three are written one by one and only the middle one fails.
  expect(await write([{ sampleKey: 'before' }, { companyId: 'other' }, { sampleKey: 'after' }])).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
  ]);
  // One from the start, sixty from the page, and the two neighbours of the refused one.
  expect(await database.all('SELECT 1 FROM location_activity_samples_v2')).toHaveLength(63);
});

describe('a second copy of a sample', () => {
  const elsewhere = { latitude: 45, longitude: 27 };
  // Each case holds a title, the changes of the first copy, those of the second, and the fields
  // expected after the merge. An accuracy of 8 beats the stored 12 and brings its position along,
  // while 12 and 15 do not. In the "unsent" case the second copy leaves out `syncedLocation`,
  // which counts as 0, and the lower flag wins. A project is the exception among links: the second
  // copy's value replaces it even when it is null.
  const merges: [string, Partial<LocationActivitySampleInput>, Partial<LocationActivitySampleInput>, object][] = [
    ['moves it when more accurate', {}, { ...elsewhere, accuracy: 8 }, { ...elsewhere, accuracy: 8 }],
    ['does not move it when as accurate', {}, { ...elsewhere, accuracy: 12 }, { latitude: 44.4268, accuracy: 12 }],
    ['does not move it when less accurate', {}, { ...elsewhere, accuracy: 15 }, { latitude: 44.4268, accuracy: 12 }],
    ['fills a missing position', { latitude: null, accuracy: null }, { accuracy: null }, { latitude: 44.4268 }],
    ['keeps the greater step count', { cumulativeSteps: 55 }, { cumulativeSteps: 40 }, { cumulativeSteps: 55 }],
    ['counts no steps as zero', {}, {}, { stepsSinceLast: 0, floorsClimbed: 0 }],
    ['keeps a known mock state', { mockState: 'not_mocked' }, {}, { mockState: 'not_mocked' }],
    ['makes it mocked for good', { isMocked: 1 }, { isMocked: 0 }, { mockState: 'mocked', isMocked: 1 }],
    ['makes it unsent again', { syncedLocation: 1, syncedActivity: 1 }, { syncedActivity: 1 }, { syncedLocation: 0 }],
    ['keeps links it lacks', { timeEntryId: 'e', projectId: 'p' }, {}, { timeEntryId: 'e', projectId: null }],
    ['does not rename it', {}, { sampleId: 'second' }, { sampleId: 'first' }],
  ];

  test.each(merges)('%s', async (_, first, second, merged) => {
    const { store } = await openTestStore();
    await store.insertOrMergeLocationActivitySample({ ...SAMPLE, ...first });
    // The id of the first copy comes back in every case, also when the second brought an id of its
    // own.
    expect(await store.insertOrMergeLocationActivitySample({ ...SAMPLE, ...second })).toBe('first');
    // A window from `NINE` to `NINE` finds the sample only because both of its ends are included.
    expect(await store.getSamplesForSession('company', 'worker', NINE, NINE)).toMatchObject([merged]);
  });

  test('never reaches a sample of another company', async () => {
    const { store } = await openTestStore();
    await store.insertOrMergeLocationActivitySample(SAMPLE);
    // The stored row is looked up by key alone, so the clash between companies is noticed and
    // refused instead of being merged.
    await expect(store.insertOrMergeLocationActivitySample({ ...SAMPLE, companyId: 'other' })).rejects.toThrow(
      'offline_v2_location_sample_company_scope_conflict',
    );
    expect(await store.getLatestSampleForWorker('company', 'worker')).toMatchObject({ accuracy: 12 });
  });
});

test('a sample beyond its retention says nothing more, and learns nothing more', async () => {
  const { store, database } = await openTestStore();
  const sample = { ...SAMPLE, ...capturedAt(NINE) };
  // The first copy arrives while its raw fields may still be kept.
  setRetentionClock({ trustedNowUtc: NINE });
  await store.insertOrMergeLocationActivitySample(sample);
  const readRaw = () =>
    database.all(`SELECT sample_key AS key, latitude, raw_retired_at_utc AS retiredAt, worker_id AS worker
      FROM location_activity_samples_v2 ORDER BY rowid`);

  // Exactly one retention period after the capture already counts as expired.
  const now = NINE + RAW_RETENTION_MS;
  setRetentionClock({ trustedNowUtc: now });
  // The first round retires the stored row and the second finds it retired. Neither takes over the
  // new worker or id, yet both answer with the id that is stored.
  for (const workerId of ['another', 'yet another']) {
    expect(await store.insertOrMergeLocationActivitySample({ ...sample, workerId, sampleId: 'new' })).toBe('first');
  }
  // A sample that is already expired on arrival still gets a row, but without its raw fields.
  await store.insertOrMergeLocationActivitySample({ ...sample, sampleKey: 'late' });
  expect(await readRaw()).toEqual([
    { key: 'key', latitude: null, retiredAt: now, worker: 'worker' },
    { key: 'late', latitude: null, retiredAt: now, worker: 'worker' },
  ]);
  expect(await store.listUnsyncedLocationActivitySamples('company')).toEqual([]);
});

test('what a caller was told is stored stays stored when its neighbour rolls back', async () => {
  const { store, database } = await openTestStore();
  await store.insertOrMergeLocationActivitySample({ ...SAMPLE, sampleKey: 'b', sampleId: 'b' });
  // Stays open for twenty queries before it fails, so the writes below are requested while it is
  // still running. Had they joined its transaction, its rollback would have undone them.
  const neighbour = runAtomicTransaction(database, 'neighbour', async () => {
    for (let step = 0; step < 20; step += 1) await database.first('SELECT 1');
    throw new Error('undone');
  });
  const writes = [
    store.insertOrMergeLocationActivitySample(SAMPLE),
    store.markLocationSamplesSynced('company', ['b']),
    store.markActivitySamplesSynced('company', ['b']),
  ];
  await expect(neighbour).rejects.toThrow('undone');
  await Promise.all(writes);
  // "b" is marked as sent for both position and activity, which leaves `SAMPLE` as the one unsent
  // row in each count.
  expect(await store.getSampleStoreHealth()).toEqual({
    ...{ totalSamples: 2, unsyncedLocation: 1, unsyncedActivity: 1, pendingBackfill: 0 },
    ...{ oldestTimestamp: NINE, newestTimestamp: NINE },
  });
});

test('unsent samples come in pages, oldest first, until they are marked', async () => {
  const { store } = await openTestStore();
  // Inserted out of order, with "d" one step later than the rest. The order a, b, c, d therefore
  // shows sorting by time first and by id within the same time.
  for (const [sampleId, timestamp] of [...'dacb'].map((id) => [id, id === 'd' ? NINE + 1 : NINE] as const)) {
    await store.insertOrMergeLocationActivitySample({ ...SAMPLE, sampleKey: sampleId, sampleId, timestamp });
  }
  await store.insertOrMergeLocationActivitySample({ ...SAMPLE, sampleKey: 'x', sampleId: 'x', workerId: 'other' });
  const page = async (limit?: number, after?: { timestamp: number; sampleId: string }) =>
    idsOf(await store.listUnsyncedLocationActivitySamples('company', limit, { workerId: 'worker', after }));

  expect(await page()).toEqual(['a', 'b', 'c', 'd']);
  // A limit of 0 is raised to one sample.
  expect(await page(0)).toEqual(['a']);
  // The page starts behind the sample named by `after`, even though "c" has the same timestamp as
  // "b".
  expect(await page(2, { timestamp: NINE, sampleId: 'b' })).toEqual(['c', 'd']);
  expect(idsOf(await store.listUnsyncedActivitySnapshots('company', 1))).toEqual(['a']);

  // An empty list of ids returns before the company is checked, so the blank company does not
  // throw.
  await store.markLocationSamplesSynced(' ', []);
  // An id that matches no row is passed over without an error.
  await store.markLocationSamplesSynced('company', ['a', 'c', 'unknown']);
  await store.markLocationSamplesSynced('other company', ['b']);
  expect(await page()).toEqual(['b', 'd']);
  await store.markLocationSamplesUnsynced('company', ['c']);
  expect(await page()).toEqual(['b', 'c', 'd']);
  // When the limit cuts a window short, the latest sample is the one that stays.
  expect(idsOf(await store.listSamplesInWindow('company', NINE, NINE + 1, 1))).toEqual(['d']);
  expect(await store.listLocationSampleStampsInRange('company', 'worker', NINE + 1, NINE + 2)).toEqual([
    { timestamp: NINE + 1, projectId: null },
  ]);
});

test('a visit is linked with the samples of its time, its place and its session', async () => {
  const { store } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in'));
  // Each sample that must stay unlinked fails on one condition: time, session, project, an entry
  // it already has, or worker. "unlinked" lies exactly on the end of the visit and names no
  // session or project, which does not keep it out.
  const samples: [string, Partial<LocationActivitySampleInput>][] = [
    ['before', { timestamp: NINE - 1 }],
    ['during', { sessionId: visit.sessionId, projectId: 'site' }],
    ['unlinked', { timestamp: NINE + 8 * HOUR }],
    ['after', { timestamp: NINE + 8 * HOUR + 1 }],
    ['other session', { sessionId: 'other' }],
    ['other site', { projectId: 'other' }],
    ['of another entry', { timeEntryId: 'other' }],
    ['of another worker', { workerId: 'other' }],
  ];
  for (const [sampleId, changes] of samples) {
    await store.insertOrMergeLocationActivitySample({ ...SAMPLE, sampleKey: sampleId, sampleId, ...changes });
  }
  // The start given is an hour before the visit, yet "before" stays out, because the later of this
  // and the check-in applies.
  const link = () => store.backfillTimeEntryIdForSession('company', 'worker', visit.entryId, NINE - HOUR);
  // Without a check-out the visit would have no upper bound, and "after" would be linked too.
  await store.commitCheckOut(checkOut(visit, 'out'));
  expect(await link()).toBe(2);
  expect(idsOf(await store.getSamplesForTimeEntry('company', visit.entryId))).toEqual(['during', 'unlinked']);
  // Samples that were linked now have an entry, so a second run finds nothing to do.
  expect(await link()).toBe(0);
  // A missing worker or entry ends the call before the blank company is checked.
  expect(await store.backfillTimeEntryIdForSession('', 'worker', '', NINE)).toBe(0);
});

test('samples that the backend still lacks survive a clearing of sent ones', async () => {
  const { store } = await openTestStore();
  const sent = { syncedLocation: 1, syncedActivity: 1 } as const;
  await store.insertOrMergeLocationActivitySample({ ...SAMPLE, ...sent, sampleKey: 'sent' });
  await store.insertOrMergeLocationActivitySample({ ...SAMPLE, sampleKey: 'unsent' });
  await store.insertOrMergeLocationActivitySample({ ...SAMPLE, ...sent, ...capturedAt(NINE), sampleKey: 'enveloped' });
  // The cutoff itself is excluded: samples taken at `NINE` are not older than `NINE`.
  expect(await store.clearSyncedLocationActivitySamplesOlderThan(NINE)).toBe(0);
  expect(await store.clearSyncedLocationActivitySamplesOlderThan(NINE + 1)).toBe(1);
  // Clearing by age alone takes the unsent sample too. Only the one with a retention envelope is
  // left.
  expect(await store.clearLocationActivitySamplesOlderThan(NINE + 1)).toBe(1);
  expect(await store.getSampleStoreHealth()).toMatchObject({ totalSamples: 1 });
});
