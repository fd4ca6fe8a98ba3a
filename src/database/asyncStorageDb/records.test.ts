/*
 * Runs the offline database against the platform's key-value storage, which is emptied before each
 * test, under a clock that stands still. Most tests act through the public methods and then look
 * at the caches. Where a result must outlive the process, a second `startDatabase()` plays the
 * restart and reads what was saved. The queue tests put rows straight into the cache to reach
 * states such as many retries or old attempts.
 */
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { useAuthStore } from '@/store/authStore';
import { OfflineDatabase, type SyncQueueItem } from './index';
import { COMPANY, entry, startDatabase, WORKER } from './testing';

/** Half an hour after midnight in Romania. */
const NIGHT = Date.UTC(2026, 6, 1, 21, 30);
/**
 * July 1st, 21:30 UTC is 00:30 on July 2nd in Romania, so `NIGHT - HOUR` is still the day before
 * there, though the UTC date is the same.
 */
const HOUR = 3_600_000;

let db: OfflineDatabase;
const idsOf = (rows: { id: unknown }[]) => rows.map(({ id }) => id);
/**
 * The cast lets a user with nothing but a company pass the type check; null plays somebody without
 * a company.
 */
const signIn = (companyId: string | null) => useAuthStore.setState({ user: { companyId } as never });

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  jest.spyOn(clock, 'now').mockReturnValue(NIGHT);
  // This has to come before `startDatabase`, or the new database would begin with rows of the
  // previous test.
  await keyValue.multiRemove(await keyValue.getAllKeys());
  signIn(COMPANY);
  db = await startDatabase();
});

test('local ids differ, and the queue never counts backwards', async () => {
  // The 1 is the first value of the counter, and the 8 random bytes make 16 hex digits.
  expect(db.generateId()).toMatch(new RegExp(`^local_${NIGHT}_1_[0-9a-f]{16}$`));
  const second = Math.floor(NIGHT / 1000);
  // With nothing stored, the queue counts on from the clock in whole seconds, so the first id is
  // one above it.
  expect(await db.queueSyncOperation('create', 'device_telemetry', 'a', { x: 1 })).toBe(second + 1);
  expect(db.syncQueueCache).toEqual([
    {
      id: second + 1,
      operation: 'create',
      table_name: 'device_telemetry',
      record_id: 'a',
      data: '{"x":1}',
      status: 'pending',
      retries: 0,
      last_error: null,
      created_at: NIGHT,
      last_attempt: null,
    },
  ]);
  await db.clearAllData();
  // The clock hasn't moved, so a fresh count would give `second + 1` again. Getting `second + 2`
  // shows that the counter outlives both the clearing and the restart.
  expect(await (await startDatabase()).queueSyncOperation('create', 'device_telemetry', 'b', {})).toBe(second + 2);

  await keyValue.setItem('@sync_queue_id_counter', '41');
  await keyValue.setItem('@offline_sync_queue', JSON.stringify([{ id: 57 }, { id: 3 }]));
  // The highest queued id, 57, lifts the counter to 58, past the stored 41, and the next operation
  // gets 59.
  expect(await (await startDatabase()).queueSyncOperation('create', 'device_telemetry', 'c', {})).toBe(59);
});

// A missing version and 0 are both raised to 1, while a value that isn't known is left as it was.
test.each([
  [null, '1'],
  ['0', '1'],
  ['new', 'new'],
])('a storage version %s becomes %s', async (before, after) => {
  if (before === null) await keyValue.removeItem('@storage_version');
  else await keyValue.setItem('@storage_version', before);
  await new OfflineDatabase().initialize();
  expect(await keyValue.getItem('@storage_version')).toBe(after);
});

test('records of the server replace one another whole, and leave with it', async () => {
  const project = {
    company_id: COMPANY,
    name: 'First',
    geofence_enabled: 1,
    location_lat: 44,
    location_lng: 26,
  } as const;
  // Two of the rows share the id `a`. The later one wins as a whole, so the address of the first
  // must not survive in it.
  await db.bulkUpsertProjects([
    { ...project, convex_id: 'a', address: 'Street' },
    { ...project, convex_id: 'a', name: 'Second' },
    { ...project, convex_id: 'b', location_lat: null },
  ]);
  const local = await db.insertProject({ company_id: 'other', name: 'Local' });
  expect(db.projectsCache).toEqual([
    { ...project, id: 'a', convex_id: 'a', name: 'Second' },
    { ...project, id: 'b', convex_id: 'b', location_lat: null },
    { company_id: 'other', name: 'Local', id: local },
  ]);
  // `b` drops out because it has no latitude, although its geofence is enabled.
  expect(idsOf(await db.getGeofencedProjects(COMPANY))).toEqual(['a']);
  // The list names what the server still has. The first call removes `a`, the empty list then
  // removes `b`, and the local project stays because it has no `convex_id`.
  expect(await db.removeStaleProjects(['b'])).toBe(1);
  expect(await db.removeStaleProjects([])).toBe(1);
  expect(idsOf(await db.getProjects())).toEqual([local]);
});

describe('time entries', () => {
  test('belong to a company, and are shown to nobody else', async () => {
    await db.insertTimeEntry(entry('mine', { company_id: 'firm' }));
    // A blank company must not overwrite the one the entry has: `firm` still finds it at the end.
    await db.insertTimeEntry({ ...entry('mine'), company_id: ' ' });
    signIn(null);
    expect(await db.getTimeEntryById('mine')).toBeNull();
    expect(await db.getOpenTimeEntries()).toEqual([]);
    await expect(db.insertTimeEntry({ ...entry('x'), company_id: undefined })).rejects.toThrow(
      'company_id_required:legacy_time_entry',
    );
    signIn('firm');
    expect(await db.getTimeEntryById('mine')).not.toBeNull();
  });

  test('an entry of the server takes the place of the local one that it was', async () => {
    await db.insertTimeEntry(entry('local_1', { convex_id: 'server' }));
    // This `convex_id` has the form of a local id, so it doesn't tie the entry to the server row
    // of that name, and both remain. Only `local_1` is replaced.
    await db.insertTimeEntry(entry('local_2', { convex_id: 'local_9' }));
    await Promise.all([
      db.insertTimeEntry({ ...entry(''), convex_id: 'server', notes: 'from there' }),
      db.insertTimeEntry({ ...entry(''), convex_id: 'local_9' }),
    ]);
    expect(db.timeEntriesCache).toMatchObject([
      { id: 'server', notes: 'from there' },
      { id: 'local_2' },
      { id: 'local_9' },
    ]);
  });

  test('what a caller has read before the server took the entry in does not take the id of the server away', async () => {
    await db.insertTimeEntry(entry('e', { convex_id: 'server' }));
    // A caller may write back a copy read before the sync. Its null must not erase the server id,
    // while its other changes count.
    await db.insertTimeEntry(entry('e', { convex_id: null, notes: 'left' }));
    expect(await db.getTimeEntryById('e')).toMatchObject({ convex_id: 'server', notes: 'left' });
  });

  test('the open one of today comes first, and yesterday ended at midnight in Romania', async () => {
    const add = (id: string, date: number, changes = {}) =>
      db.insertTimeEntry(entry(id, { date, check_in: date, ...changes }));
    await add('yesterday', NIGHT - HOUR);
    expect(await db.getTodayEntry(WORKER)).toBeNull();
    await add('early', NIGHT, { check_out: NIGHT + 1 });
    await add('late', NIGHT + HOUR, { check_out: NIGHT + 2 * HOUR });
    expect(await db.getTodayEntry(WORKER)).toMatchObject({ id: 'late' });
    // One second before `NIGHT` is 00:29:59, still today. The entry starts earlier than `late` but
    // comes first because it has no check-out.
    await add('open', NIGHT - 1000);
    expect(await db.getTodayEntry(WORKER)).toMatchObject({ id: 'open' });
    expect(idsOf(await db.getTimeEntriesByDate(NIGHT))).toEqual(['early', 'late', 'open']);
    expect(idsOf(await db.getTimeEntriesByWorker(WORKER))).toEqual(['late', 'early', 'open', 'yesterday']);
  });

  // Three operations go in and two are left. The one for `e` carries the server id, or none when
  // the server answered `unknown`, and the one for `other` keeps its `x`.
  test.each([
    ['server', ['server', 'x']],
    ['unknown', [undefined, 'x']],
  ])('what changes an entry known to the server as "%s" names it so', async (serverId, named) => {
    await db.insertTimeEntry(entry('e'));
    for (const [operation, record] of [
      ['create', 'e'],
      ['update', 'e'],
      ['update', 'other'],
    ]) {
      await db.queueSyncOperation(operation, 'time_entries', record, record === 'e' ? {} : { convex_id: 'x' });
    }
    await db.markTimeEntrySynced('e', serverId);
    const next = await startDatabase();
    expect(await next.getUnsyncedTimeEntries()).toEqual([]);
    expect(next.syncQueueCache.map(({ data }) => JSON.parse(data).convex_id)).toEqual(named);
  });
});

describe('the sync queue', () => {
  // Rows go into the cache without being saved, with ids counted from 1 in the order given, so the
  // expected ids below are positions.
  const put = (...items: Partial<SyncQueueItem>[]) => {
    db.syncQueueCache.push(
      ...items.map(
        (item, index) => ({ id: index + 1, table_name: 'device_telemetry', retries: 0, ...item }) as SyncQueueItem,
      ),
    );
  };

  test('sends what may still succeed, oldest first', async () => {
    put(
      { status: 'failed', table_name: 'time_entries', retries: 25, created_at: 3 },
      { status: 'failed', retries: 20, created_at: 1 },
      { status: 'failed', retries: 19, created_at: 2 },
      { status: 'processing', created_at: 0 },
      { status: 'pending', created_at: 1 },
    );
    // The item being processed is left out, and so is the one with 20 retries. The time entry
    // stays in despite its 25, and the rest is sorted by `created_at`: 1, 2, 3.
    expect(idsOf(await db.getPendingSyncItems())).toEqual([5, 3, 1]);
    expect(await db.getSyncQueueCount()).toEqual({ pending: 1, failed: 3, highRetry: 3 });
  });

  test('gives back what was being sent under a clock that was ahead', async () => {
    // The attempt lies a day in the future, so its age is negative and would never reach a limit.
    put({ status: 'processing', last_attempt: NIGHT + 24 * HOUR });
    expect(await db.recoverProcessingItems()).toBe(1);
  });

  test('gives back what a dead process was sending', async () => {
    put(
      { status: 'processing', last_attempt: NIGHT - 299_000 },
      { status: 'processing', last_attempt: NIGHT - 301_000 },
      { status: 'processing', last_attempt: null },
    );
    // 299 s is still taken for work in progress and 301 s is not. An item without an attempt
    // counts as infinitely old.
    expect(await db.recoverProcessingItems()).toBe(2);
    expect(db.syncQueueCache.map(({ last_error }) => last_error)).toEqual([
      undefined,
      'Recovered from stuck processing state (age: 301s)',
      'Recovered from stuck processing state (age: Infinitys)',
    ]);
    // Only the first item is still processing, and the forced reset takes it back whatever its
    // age.
    expect(await db.forceResetProcessingItems()).toBe(1);
    await db.markSyncItemProcessing(1);
    await db.markSyncItemFailed(1, 'refused');
    expect(db.syncQueueCache[0]).toMatchObject({ status: 'failed', retries: 1, last_error: 'refused' });
    await db.clearFailedSyncItems();
    expect(idsOf((await startDatabase()).syncQueueCache)).toEqual([2, 3]);
  });
});
