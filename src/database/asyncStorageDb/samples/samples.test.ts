/*
 * Exercises sample storage through a started database in three setups: the ledger as store of
 * record, a shadow list left over beside the ledger, and the shadow list alone. Each test sets the
 * environment and often seeds key-value storage before `startDatabase`, because the startup is
 * itself under test. Storage faults and refused inserts are simulated, and a second
 * `startDatabase` plays the restart that shows what was really stored. Clock, storage, ledger and
 * signed-in company are reset before each test.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { useAuthStore } from '@/store/authStore';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { offlineV2SqliteClient, offlineV2Store } from '../../offlineV2';
import { capturedAt, setRetentionClock } from '../../offlineV2/testing/retentionClock';
import { buildLocationActivitySampleKey, type LocationSample, type OfflineDatabase } from '../index';
import { COMPANY, startDatabase, WORKER } from '../testing';

/**
 * Fixed in UTC, so windows do not depend on the time zone of the machine. The mocked clock stands
 * one hour later, which puts samples taken at this moment in the past.
 */
const NOON = Date.UTC(2026, 6, 1, 9);
const HOUR = 3_600_000;
/**
 * Written out here so that tests can place and inspect the stored list without going through the
 * database.
 */
const SHADOW_KEY = '@offline_location_samples';

let db: OfflineDatabase;

/**
 * Called before `startDatabase`. What is not named falls back to the ledger as root with shadow
 * and backfill off, so no setting leaks in from a previous test.
 */
function configure(settings: { root?: 'async' | 'sqlite'; shadow?: boolean; backfill?: boolean }) {
  process.env.EXPO_PUBLIC_SAMPLE_DB_ROOT = settings.root ?? 'sqlite';
  process.env.EXPO_PUBLIC_SAMPLE_SHADOW_ENABLED = settings.shadow ? 'on' : 'off';
  process.env.EXPO_PUBLIC_SAMPLE_BACKFILL_ENABLED = settings.backfill ? 'on' : 'off';
}

/**
 * Has no id, as input for `insertLocationSample`, which returns one.
 */
function sample(changes: Partial<LocationSample> = {}) {
  return { company_id: COMPANY, worker_id: WORKER, project_id: 'site', timestamp: NOON, ...changes };
}

/**
 * A row as the shadow holds it, with id and key already set. `changes` comes last, so a test can
 * also remove the company by passing undefined.
 */
const shadowRow = (id: string, changes: Partial<LocationSample> = {}): LocationSample => ({
  ...sample(),
  id,
  sample_key: `key-${id}`,
  ...changes,
});
const storeShadow = (...rows: LocationSample[]) => keyValue.setItem(SHADOW_KEY, JSON.stringify(rows));
const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id);

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  jest.spyOn(clock, 'now').mockReturnValue(NOON + HOUR);
  // Keys are removed before each test because a leftover list or migration marker would change
  // what the next startup does.
  await keyValue.multiRemove(await keyValue.getAllKeys());
  await offlineV2Store.clearAllData();
  // Reads take their company from the signed-in user; without one they return nothing.
  useAuthStore.setState({ user: { companyId: COMPANY } as never });
});

afterEach(() => {
  // The key tests start no database, so `db` can still be undefined here.
  db?.stopMemoryBufferRetry();
  // Faults outlive a failed assertion unless they are cleared here, and would then break the
  // storage reset of the next test.
  phone.storage.setFaults([]);
  jest.restoreAllMocks();
});

afterAll(() => offlineV2SqliteClient.destroy());

// Pins exact keys, since a changed hash or field order would stop new samples from matching stored
// ones. The last case gives the same key as an empty sample: a latitude passed as text counts as
// missing.
test.each([
  [
    {
      worker_id: 'w1',
      project_id: 'p1',
      timestamp: 1700000000000,
      latitude: 44.4268,
      longitude: 26.1025,
      accuracy: 12.4,
      activity_type: 'walking',
      provider: 'gps',
    },
    'sample_95ade718_1700000000000',
  ],
  [{}, 'sample_64372117_0'],
  [{ latitude: '44' as never }, 'sample_64372117_0'],
])('the key of %j is %s', (given, key) => {
  expect(buildLocationActivitySampleKey(given)).toBe(key);
});

describe('with the ledger as the store of record', () => {
  beforeEach(async () => {
    configure({});
    db = await startDatabase();
  });

  test('a sample is stored once, read back as it was, and goes when it was uploaded', async () => {
    const given = sample({ latitude: 44.4, longitude: 26.1, activity_type: 'walking', steps_since_last: 3 });
    const id = await db.insertLocationSample(given);
    // Storing the same fix again returns the first id, because both inserts yield the same key.
    expect(await db.insertLocationSample(given)).toBe(id);
    expect(await db.getUnsyncedLocationSamples()).toMatchObject([{ ...given, id, synced: 0, origin: 'runtime' }]);
    // A window that starts and ends at the sample's own time still finds it, so both bounds are
    // inclusive.
    expect(await db.getActivityBreakdown(WORKER, NOON, NOON)).toEqual({ walking: 1 });
    expect(await db.listLocationSampleStampsInRange(WORKER, NOON, NOON)).toEqual([
      { timestamp: NOON, projectId: 'site' },
    ]);
    await db.markLocationSamplesSynced([id]);
    expect(await db.getLocationSampleCount()).toEqual({ total: 1, unsynced: 0 });
    expect(await db.getUnsyncedLocationSamples()).toEqual([]);
    // Location and activity are acknowledged separately: after the location upload the same sample
    // is still waiting as activity.
    expect(idsOf(await db.getUnsyncedActivitySamples(500, COMPANY, { workerId: WORKER }))).toEqual([id]);

    useAuthStore.setState({ user: null });
    // With nobody signed in, the read gives null even though the sample is still in the ledger.
    expect(await db.getLatestSampleForWorker(WORKER)).toBeNull();
    // An empty list is accepted without a company; only a list with ids needs one.
    await db.markLocationSamplesSynced([]);
    await expect(db.markLocationSamplesSynced([id])).rejects.toThrow(
      'company_id_required:mark_location_samples_synced',
    );
  });

  test('what the ledger refuses for a while waits in memory, and holds back nothing behind it', async () => {
    const refusal = jest.spyOn(offlineV2Store, 'insertOrMergeLocationActivitySample');
    refusal.mockRejectedValue(new Error('locked'));
    // This sample has no company and is older than the next one, so it stands first in the buffer
    // and would block it if the flush stopped at the first failure.
    await db.insertLocationSample({ ...sample({ timestamp: NOON - 1 }), company_id: '' });
    const id = await db.insertLocationSample(sample());
    expect(await db.getSampleStoreHealth()).toMatchObject({
      sampleStorageMode: 'memory_fallback',
      shadowDisabledReason: 'sqlite_write_failed',
      sqliteWriteFailures: 2,
    });
    refusal.mockRestore();
    await phone.time.advance(30_000);
    await db.flushMemoryBuffer();
    expect(idsOf(await db.getUnsyncedLocationSamples())).toEqual([id]);
    // The sample with a company has reached the ledger; the one without remains in the buffer.
    expect(db.memoryBuffer.size).toBe(1);
  });
});

describe('with the samples of earlier versions', () => {
  // Asks the ledger directly, because the database's own reads could answer from the shadow and
  // hide a sample that never moved.
  const keysInLedger = async (company = COMPANY) =>
    (await offlineV2Store.listUnsyncedLocationActivitySamples(company)).map(({ sampleKey }) => sampleKey);

  test('they move into the ledger before they go, though the ledger refuses one at first', async () => {
    configure({ backfill: true });
    await storeShadow(shadowRow('a'), shadowRow('b', { timestamp: NOON + 1 }));
    const refusal = jest.spyOn(offlineV2Store, 'insertOrMergeLocationActivitySample');
    // Only the first insert fails. The first startup must then keep the list, and the second
    // completes the move.
    refusal.mockRejectedValueOnce(new Error('locked'));
    await startDatabase();
    expect(await keyValue.getItem(SHADOW_KEY)).not.toBeNull();
    db = await startDatabase();
    expect(await keysInLedger()).toEqual(['key-a', 'key-b']);
    expect(await keyValue.getItem('@sample_store_migration_v1_done')).toBe('1');
  });

  test('they go once the ledger holds what was not sent, and a later list is left alone', async () => {
    configure({});
    // Four cases in one list: fully sent, unsent, unsent for another company, and without any
    // company. Only the second and third are expected in the ledger.
    await storeShadow(
      shadowRow('sent', { synced: 1, synced_activity: 1 }),
      shadowRow('unsent', { timestamp: NOON + 1, pending_sqlite_backfill: 1 }),
      shadowRow("another firm's", { timestamp: NOON + 2, company_id: 'other' }),
      shadowRow("nobody's", { company_id: undefined }),
    );
    await keyValue.setItem('@activity_overflow_samples', '[]');
    const refusal = jest.spyOn(offlineV2Store, 'insertOrMergeLocationActivitySample');
    refusal.mockRejectedValueOnce(new Error('locked'));
    await startDatabase();
    // One refused insert is enough to keep the whole list until the next startup.
    expect(await keyValue.getItem(SHADOW_KEY)).not.toBeNull();
    db = await startDatabase();
    expect(await keysInLedger()).toEqual(['key-unsent']);
    expect(await keysInLedger('other')).toEqual(["key-another firm's"]);
    // The row without a company is not left waiting in memory either, so nothing holds back the
    // removal of the list.
    expect(db.memoryBuffer.size).toBe(0);
    expect(await keyValue.getItem(SHADOW_KEY)).toBeNull();
    expect(await keyValue.getItem('@activity_overflow_samples')).toBeNull();
    // The removal happens once: a list that appears afterwards survives another startup.
    await storeShadow(shadowRow('a'));
    await startDatabase();
    expect(await keyValue.getItem(SHADOW_KEY)).not.toBeNull();
  });

  test('a full phone gives up the copies, not what the ledger still lacks', async () => {
    configure({ shadow: true });
    // Only the first row is marked as still lacking in the ledger; the second stands for a copy
    // that can be given up.
    await storeShadow(shadowRow('only here', { pending_sqlite_backfill: 1 }), shadowRow('copy'));
    db = await startDatabase();
    // Only writes to keys containing `_temp` fail, which is enough to make storing the shadow
    // report a full phone.
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: '_temp', effect: 'full' }]);
    await expect(db.insertLocationSample(sample({ timestamp: NOON + 9 }))).rejects.toThrow('full');
    phone.storage.setFaults([]);
    expect(await keyValue.getItem(SHADOW_KEY)).toBeNull();
    expect(db.sampleStorageMode).toBe('shadow_disabled_sqlite_full');
    await db.flushMemoryBuffer();
    // The stored list is gone by now, so this row can only have come from what was kept in memory.
    expect(await keysInLedger()).toContain('key-only here');
  });

  test('a reconciliation completes each store from the other, once for all who ask', async () => {
    configure({ shadow: true, backfill: true });
    // Marks the migration as done beforehand, so the pending row has to reach the ledger by
    // another way.
    await keyValue.setItem('@sample_store_migration_v1_done', '1');
    await storeShadow(shadowRow('pending', { pending_sqlite_backfill: 1 }));
    db = await startDatabase();
    expect(await keysInLedger()).toEqual(['key-pending']);
    expect(db.locationSamplesCache).toMatchObject([{ pending_sqlite_backfill: 0 }]);

    // Empties the shadow while the ledger keeps its row, so the repair now has to run in the other
    // direction.
    await db.clearLocationSamples();
    // Two simultaneous calls and a third one afterwards add up to a single repair run.
    await Promise.all([db.reconcileSampleStores(), db.reconcileSampleStores('periodic_15m')]);
    await db.reconcileSampleStores();
    expect(idsOf(db.locationSamplesCache)).toEqual(['pending']);
    expect(await db.getSampleStoreHealth()).toMatchObject({ shadowRepairRuns: 1, lastReconcileAt: NOON + HOUR });
  });
});

// With the root set to 'async' there is no ledger to fall back on, so merging, pruning and
// acknowledgement are all tested on the cache and its stored list.
describe('with a table of samples alone', () => {
  beforeEach(async () => {
    configure({ root: 'async', shadow: true });
    db = await startDatabase();
  });

  const PLACE = { latitude: 44.4, longitude: 26.1, accuracy: 20 };

  // `rows` is the size of the list after both inserts: 1 means merged, 2 means kept apart. A
  // latitude step of 0.00002 degrees is about 2.2 metres and 0.00004 about 4.4. The check-in and
  // geofence rows use the smaller step, so distance is not what separates them.
  test.each<[string, Partial<LocationSample>, rows: number]>([
    ['900 ms later', { timestamp: NOON + 900, latitude: 44.40002 }, 1],
    ['1001 ms later', { timestamp: NOON + 1001 }, 2],
    ['four metres away', { latitude: 44.40004 }, 2],
    ['of a check-in', { operation_id: 'op', latitude: 44.40002 }, 2],
    ['at a geofence', { activity_type: 'Geofence_exit', latitude: 44.40002 }, 2],
    ['without a position', { latitude: null, longitude: null }, 2],
    ['of another worker', { worker_id: 'ion' }, 2],
  ])('a second sample %s', async (_, changes, rows) => {
    // The first sample is already uploaded and has more steps but the poorer accuracy, so each
    // field shows which side wins the merge.
    const id = await db.insertLocationSample(sample({ ...PLACE, steps_since_last: 3, synced: 1 }));
    const second = await db.insertLocationSample(sample({ ...PLACE, accuracy: 5, steps_since_last: 2, ...changes }));
    expect(db.locationSamplesCache).toHaveLength(rows);
    if (rows === 2) return;
    expect(second).toBe(id);
    // The merged row keeps the first id and time, takes the position with the smaller accuracy
    // value and the higher step count, and becomes unsent again so that the improvement is
    // uploaded.
    expect(db.locationSamplesCache).toMatchObject([
      { timestamp: NOON, latitude: 44.40002, accuracy: 5, steps_since_last: 3, synced: 0, synced_location: 0 },
    ]);
  });

  test('only uploaded samples make room for new ones', async () => {
    // The rows lie two seconds apart, beyond the merge window, and are pushed straight into the
    // cache to avoid 3000 inserts.
    const full = Array.from({ length: 3000 }, (_, index) => shadowRow(`${index}`, { timestamp: NOON - index * 2000 }));
    db.locationSamplesCache.push(...full);
    await db.insertLocationSample(sample({ timestamp: NOON + HOUR }));
    // With nothing uploaded, the list grows past 3000 instead of losing a sample.
    expect(db.locationSamplesCache).toHaveLength(3001);
    // Setting `synced` alone is enough to free the row: one leaves and one arrives, so the length
    // stays at 3001.
    db.locationSamplesCache[7].synced = 1;
    await db.insertLocationSample(sample({ timestamp: NOON + 2 * HOUR }));
    expect(db.locationSamplesCache).toHaveLength(3001);
    expect(idsOf(db.locationSamplesCache)).not.toContain('7');
  });

  test('an acknowledgement that could not be stored is none', async () => {
    const id = await db.insertLocationSample(sample());
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'fail' }]);
    await expect(db.markLocationSamplesSynced([id])).rejects.toThrow();
    phone.storage.setFaults([]);
    // The failed write must leave the flag in memory unset too, or the sample would be skipped
    // until a restart.
    expect(idsOf(await db.getUnsyncedLocationSamples())).toEqual([id]);
    // Both marks are stored at the same time, and neither may overwrite the other's change to the
    // list.
    await Promise.all([db.markLocationSamplesSynced([id]), db.markActivitySamplesSynced([id])]);
    expect(await db.getLocationSampleCount()).toEqual({ total: 1, unsynced: 0 });
    await db.markLocationSamplesUnsynced([id]);
    expect(await db.getLocationSampleCount()).toEqual({ total: 1, unsynced: 1 });
    expect(await db.backfillTimeEntryId(WORKER, 'entry', NOON)).toBe(1);
    expect(idsOf(await db.getLocationSamplesForTimeEntry('entry'))).toEqual([id]);
  });

  test('unsent samples come in pages, in the order of their time and id', async () => {
    db.locationSamplesCache.push(shadowRow('b'), shadowRow('a'), shadowRow('c', { timestamp: NOON - 1 }));
    const page = async (limit: number, after?: { timestamp: number; sampleId: string }) =>
      idsOf(await db.getUnsyncedLocationSamples(limit, COMPANY, { workerId: WORKER, after }));
    // A page limit of 0 is raised to 1, and the earliest sample comes first although it was pushed
    // last.
    expect(await page(0)).toEqual(['c']);
    // 'a' and 'b' share a time, so the id decides: the cursor excludes 'a' itself and the earlier
    // 'c', and leaves 'b'.
    expect(await page(500, { timestamp: NOON, sampleId: 'a' })).toEqual(['b']);
  });

  test('raw values past their time leave every copy, and no copy brings them back', async () => {
    const captured = { ...PLACE, ...capturedAt(NOON), synced: 1, synced_activity: 1 } as const;
    setRetentionClock({ trustedNowUtc: NOON });
    // The first row still has its position although its backup is retired; the second has no
    // retention envelope at all.
    await storeShadow(shadowRow('old', captured), shadowRow('legacy', PLACE));
    const retired = {
      ...capturedAt(NOON),
      rawRetiredAtUtc: NOON,
      rawRetiredReason: 'raw_retention_expired',
      latitude: null,
    };
    await keyValue.setItem(`${SHADOW_KEY}_backup`, JSON.stringify([shadowRow('old', retired)]));
    db = await startDatabase();
    // The clock has not passed the retention limit, so it is the mark in the backup that clears
    // the main row. The row without an envelope keeps its latitude.
    expect(db.locationSamplesCache).toMatchObject([
      { id: 'old', latitude: null },
      { id: 'legacy', latitude: 44.4 },
    ]);
    // The cleared row must also be in storage, not just in memory.
    expect(JSON.parse((await keyValue.getItem(SHADOW_KEY))!)).toEqual(db.locationSamplesCache);

    await db.clearLocationSamples();
    const id = await db.insertLocationSample(sample(captured));
    // Exactly at the limit counts as expired.
    setRetentionClock({ trustedNowUtc: NOON + RAW_RETENTION_MS });
    // Reads hide the expired sample at once, before any pruning has touched it.
    expect(await db.getLatestSampleForWorker(WORKER)).toBeNull();
    await db.pruneRetainedLocationSamples();
    // After the restart the row itself is still there, but its raw values are null.
    expect((await startDatabase()).locationSamplesCache).toMatchObject([{ id, latitude: null, provider: null }]);
  });

  test('uploaded samples without an envelope go after three days', async () => {
    // The mocked clock is an hour past `NOON`, so these samples are 73 hours old.
    const sent = { timestamp: NOON - 72 * HOUR, synced: 1 } as const;
    // The first row lacks only the activity acknowledgement, and that is enough to keep it.
    db.locationSamplesCache.push(shadowRow('half sent', sent), shadowRow('sent', { ...sent, synced_activity: 1 }));
    expect(await db.pruneRetainedLocationSamples()).toBe(1);
    expect(idsOf((await startDatabase()).locationSamplesCache)).toEqual(['half sent']);
  });
});
