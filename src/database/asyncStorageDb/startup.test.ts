/*
 * Tests how the offline database starts, buffers and recovers when key-value storage hangs, fails
 * or is full, and what remains after a sign-out. Faults and time are simulated, so a wait of many
 * seconds passes when a test moves the clock. A typical test stores rows with a healthy instance,
 * starts another under a fault, lifts the fault and flushes the memory buffer. It then starts a
 * fresh instance, because only that shows what reached storage and not just the cache. The shared
 * `db` is the instance under test, and its retry timer is stopped after each test.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { useAuthStore } from '@/store/authStore';
import { dualWriteStorage } from '../dualWriteStorage';
import { OfflineDatabase, replaceOfflineDbPartners } from './index';
import { COMPANY, entry, startDatabase, WORKER, whileTimePasses } from './testing';

const HANGING_READS: StorageFault = { store: 'keyValue', operation: 'read', effect: 'hang' };
/**
 * Narrowed to the table keys, so reads of other keys still answer.
 */
const HANGING_TABLES: StorageFault = { ...HANGING_READS, matching: '@offline_' };
/**
 * Tests move the clock by this much after lifting a fault, and then flush.
 */
const RETRY_MS = 30_000;

const notify = jest.fn();
let db: OfflineDatabase;

const idsOf = (rows: { id: unknown }[]) => rows.map(({ id }) => id);
const recordsOf = ({ syncQueueCache }: OfflineDatabase) => syncQueueCache.map(({ record_id }) => record_id);

/** Once these times have passed, nothing that the start still does may wait for the clock. */
async function startWithFaults(faults: StorageFault[], ...limits: number[]): Promise<void> {
  // Faults are in place before the instance exists, so even its first read meets them.
  phone.storage.setFaults(faults);
  db = new OfflineDatabase();
  // Not awaited yet: with hanging reads the start can end only after the clock has moved.
  const starting = db.initialize();
  for (const limitMs of limits) {
    // Lets pending promise callbacks run, so that the start has set its next timer before the
    // clock jumps. Without this the jump could come too early and the start would wait on.
    await new Promise(setImmediate);
    await phone.time.advance(limitMs);
  }
  await starting;
}

/**
 * Goes through both time limits of the start, 10 and then 30 seconds, which leaves the database in
 * read-only mode.
 */
const startWithoutTables = () => startWithFaults([HANGING_TABLES], 10_000, 30_000);

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  useAuthStore.setState({ user: { companyId: COMPANY } as never });
  replaceOfflineDbPartners({ sendStorageFailureNotification: notify });
  // The notification is rejected in each test, so a start also has to cope with a message that
  // cannot be shown.
  notify.mockReset().mockRejectedValue(new Error('no permission'));
  // Keys and documents are both emptied, since a backup file left by one test would feed the next
  // one's start.
  await keyValue.multiRemove(await keyValue.getAllKeys());
  const documents = files.documentsDirectory()!;
  for (const name of await files.list(documents)) await files.remove(documents + name);
});

afterEach(() => {
  // Faults are lifted first, so that one test's hanging storage does not reach the next.
  phone.storage.setFaults([]);
  db?.stopMemoryBufferRetry();
});

test('a start whose storage hangs is usable, says so, and costs nothing once storage answers', async () => {
  // The backup is taken halfway on purpose. What follows it, a check-out, a second visit, a
  // project and a withdrawn queue item, is in the tables only, so the assertions can tell which
  // source a row came from.
  const before = await startDatabase();
  await before.insertTimeEntry(entry('saved'));
  await before.queueSyncOperation('create', 'time_entries', 'saved', {});
  await before.queueSyncOperation('create', 'time_entries', 'sent', {});
  await before.queueSyncOperation('create', 'time_entries', 'withdrawn', {});
  // The first queue item is skipped; the other two are marked and removed by their queue ids.
  const [, sent, withdrawn] = before.syncQueueCache;
  await before.markSyncItemProcessing(sent.id);
  await before.exportCriticalDataBackup();
  await before.removeSyncQueueItem(withdrawn.id);
  await before.insertTimeEntry(entry('saved', { check_out: 7 }));
  await before.insertTimeEntry(entry('after the backup'));
  await before.insertProject({ convex_id: 'site', company_id: COMPANY, name: 'Site' });

  const told: boolean[] = [];
  await startWithFaults([HANGING_READS], 10_000, 30_000);
  db.subscribeReadOnlyMode((isReadOnly) => told.push(isReadOnly));
  expect(notify).toHaveBeenCalledTimes(1);
  // These rows match the backup: the later visit is missing and the withdrawn queue item is back.
  expect(idsOf(db.timeEntriesCache)).toEqual(['saved']);
  expect(recordsOf(db)).toEqual(['saved', 'sent', 'withdrawn']);

  // Work goes on with what is there.
  expect(await db.insertProject({ convex_id: 'new', company_id: COMPANY, name: 'New' })).toBe('');
  // The empty id makes the database assign one, and the company is left out so that it has to be
  // filled in by the time the visit is stored.
  const id = await db.insertTimeEntry({ ...entry(''), company_id: undefined });
  // A visit held only in memory is not yet found by its id.
  expect(await db.getTimeEntryById(id)).toBeNull();
  await db.queueSyncOperation('create', 'time_entries', id, {});
  // Storage still hangs, so these two calls may wait for the clock and may reject. Their effect is
  // checked after recovery.
  await whileTimePasses(db.markSyncItemComplete(sent.id).catch(() => undefined));
  await whileTimePasses(db.markTimeEntrySynced('saved', 'server').catch(() => undefined));

  phone.storage.setFaults([]);
  await phone.time.advance(RETRY_MS);
  await db.flushMemoryBuffer();
  // The listener heard true when it subscribed and false once storage was usable again.
  expect(told).toEqual([true, false]);
  // The risk mark outlives the recovery.
  expect(db.dataLossRisk).toBe(true);
  // Checks the running instance and a fresh one alike, so that cache and storage have to agree.
  for (const now of [db, await startDatabase()]) {
    expect(idsOf(now.timeEntriesCache)).toEqual(['saved', 'after the backup', id]);
    // The check-out comes from the tables and not the older backup row, and the server id given
    // during the outage is applied on top.
    expect(now.timeEntriesCache[0]).toMatchObject({ check_out: 7, convex_id: 'server' });
    expect(await now.getTimeEntryById(id)).toMatchObject({ worker_id: WORKER, company_id: COMPANY });
    // The completed and the withdrawn item must not return through the backup.
    expect(recordsOf(now)).toEqual(['saved', id]);
    // The project 'new' was refused with an empty id, so it must not turn up later.
    expect(idsOf(now.projectsCache)).toEqual(['site']);
  }
});

// Each row gives a name, a fault and the time limits to pass. Three hanging reads end within the
// first limit, while a failing read answers at once and needs no waiting.
test.each<[string, StorageFault, number[]]>([
  ['reads that hang at first', { ...HANGING_TABLES, times: 3 }, [10_000]],
  ['a table that cannot be read', { ...HANGING_TABLES, matching: 'time_entries', effect: 'fail' }, []],
])('a start with %s finds the others, and writes over none', async (_, fault, limits) => {
  const before = await startDatabase();
  await before.insertTimeEntry(entry('stored'));
  await before.insertProject({ convex_id: 'site', company_id: COMPANY, name: 'Site' });
  await startWithFaults([fault], ...limits);
  expect(db.getReadOnlyMode()).toBe(false);
  expect(idsOf(db.projectsCache)).toEqual(['site']);
  phone.storage.setFaults([]);
  // The table may not have been read at the start, so this write must join the stored row and not
  // replace it.
  await db.insertTimeEntry(entry('new'));
  expect(idsOf((await startDatabase()).timeEntriesCache)).toEqual(['stored', 'new']);
});

test('a store that falls silent after its tables holds nobody up', async () => {
  // The fault sets in only after 16 reads, so the start gets its tables first. The number depends
  // on how many reads come before that point.
  phone.storage.setFaults([{ ...HANGING_READS, after: 16 }]);
  db = new OfflineDatabase();
  await whileTimePasses(db.initialize());
  expect(db.getReadOnlyMode()).toBe(false);
  // The queue counter must have a usable value even though storage has gone silent.
  expect(db.syncQueueIdCounter).toBeGreaterThan(0);
  phone.storage.setFaults([]);
  // The integrity check goes on by itself, and the next start would wait for its turn.
  await whileTimePasses(dualWriteStorage.verifyIntegrity('@offline_time_entries'));
});

describe('while only memory takes records', () => {
  beforeEach(async () => {
    // Storage works again from here on, but the instance stays in read-only mode until a flush
    // succeeds.
    await startWithoutTables();
    phone.storage.setFaults([]);
  });

  test('storing them piece by piece stores each once', async () => {
    // Both inserts use one id, so the later one has to replace the first within the buffer.
    await db.insertTimeEntry(entry('twice'));
    await db.insertTimeEntry(entry('twice', { notes: 'later' }));
    await db.queueSyncOperation('create', 'time_entries', 'twice', {});
    // Only writes of the sync queue fail, so a flush can store the visits but cannot finish. The
    // second flush then meets visits that are already stored and must not add them again.
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'sync_queue', effect: 'full' }]);
    await db.flushMemoryBuffer();
    await db.flushMemoryBuffer();
    expect(db.getReadOnlyMode()).toBe(true);
    phone.storage.setFaults([]);
    await db.flushMemoryBuffer();
    expect(db.getReadOnlyMode()).toBe(false);
    const next = await startDatabase();
    expect(next.timeEntriesCache).toMatchObject([{ id: 'twice', notes: 'later' }]);
    expect(recordsOf(next)).toEqual(['twice']);
  });

  test('a visit recorded while the others are being stored is not overtaken by its own check-out', async () => {
    await db.insertTimeEntry(entry('first'));
    // The real save is kept, so that the replacement can run it and then add a visit in the middle
    // of the flush.
    const save = db._doSaveToStorage;
    jest.spyOn(db, '_doSaveToStorage').mockImplementationOnce(async (...args) => {
      await save(...args);
      await db.insertTimeEntry(entry('meanwhile'));
    });
    await db.flushMemoryBuffer();
    // The same visit now has a check-out. If the earlier version were stored after this one, the
    // check-out would be lost.
    await db.insertTimeEntry(entry('meanwhile', { check_out: 5 }));
    await db.flushMemoryBuffer();
    expect((await startDatabase()).timeEntriesCache).toMatchObject([
      { id: 'first' },
      { id: 'meanwhile', check_out: 5 },
    ]);
  });

  test('a visit that the server sends again stays one visit, though another table is damaged', async () => {
    // One visit is already synced and the other has a local check-out that is not. Both have local
    // ids as well as server ids.
    const sent = entry('local_1', { convex_id: 'sent', synced: 1 });
    const changed = entry('local_2', { convex_id: 'changed', check_out: 5 });
    await keyValue.setItem('@offline_time_entries', JSON.stringify([sent, changed]));
    // The server's versions come with an empty id, so only `convex_id` can tie them to the stored
    // rows.
    for (const convex_id of ['sent', 'changed']) await db.insertTimeEntry({ ...entry(''), convex_id, synced: 1 });
    phone.storage.setFaults([{ ...HANGING_READS, matching: '@offline_projects', effect: 'fail' }]);
    await db.flushMemoryBuffer();
    expect(db.getReadOnlyMode()).toBe(false);
    // The synced row gives way to the server's version and its id; the unsynced one keeps its
    // local id.
    expect(idsOf((await startDatabase()).timeEntriesCache)).toEqual(['sent', 'local_2']);
  });

  test('that ends as soon as storage answers, though nothing waits for it', async () => {
    await phone.time.advance(RETRY_MS);
    await db.flushMemoryBuffer();
    // Nothing was buffered, yet read-only mode has to end and the retry timer has to be gone.
    expect([db.getReadOnlyMode(), db.memoryBufferRetryInterval]).toEqual([false, null]);
    await db.insertTimeEntry(entry('late'));
    expect(idsOf((await startDatabase()).timeEntriesCache)).toEqual(['late']);
  });
});

describe('after a sign-out', () => {
  const restart = async () => idsOf((await startDatabase()).timeEntriesCache);

  test('nothing brings the rows of the last worker back', async () => {
    db = await startDatabase();
    await db.insertTimeEntry(entry('old'));
    await db.exportCriticalDataBackup();
    // A leftover temporary copy of the table is another source from which the old visit could
    // return.
    await keyValue.setItem('@offline_time_entries_temp', JSON.stringify([entry('old')]));
    // Not awaited, so that the clearing starts while this write is still under way.
    const lastWrite = db.insertTimeEntry(entry('under way'));
    const next = db.clearAllData().then(() => db.insertTimeEntry(entry('new')));
    await Promise.all([lastWrite, next]);
    expect(idsOf(db.timeEntriesCache)).toEqual(['new']);
    expect((await keyValue.getAllKeys()).filter((key) => key.includes('@mmkv'))).toEqual([]);
    expect(await restart()).toEqual(['new']);
    // The backup file is still expected, but the start without tables below must find no visit in
    // it.
    expect(await files.exists(`${files.documentsDirectory()}critical_backup.json`)).toBe(true);
    await startWithoutTables();
    expect(db.timeEntriesCache).toEqual([]);
  });

  // The columns are a name, the visit's fields, the table of the queued change and whether
  // clearing is expected. Queued telemetry does not hold the clearing back, but a queued change to
  // a time entry does, even when the visit itself is synced and closed.
  test.each<[string, Parameters<typeof entry>[1], string, boolean]>([
    ['sent and closed', { synced: 1, check_out: 5 }, 'device_telemetry', true],
    ['still open', { synced: 1 }, 'device_telemetry', false],
    ['not sent yet', { check_out: 5 }, 'device_telemetry', false],
    ['changed on the way', { synced: 1, check_out: 5 }, 'time_entries', false],
  ])('a visit that is %s', async (_, visit, queuedTable, isCleared) => {
    db = await startDatabase();
    await db.queueSyncOperation('create', queuedTable, 'x', {});
    // Not awaited: the question itself has to wait for what is being written.
    const writing = db.insertTimeEntry(entry('visit', visit));
    expect(await db.clearAllDataWhenSent()).toBe(isCleared);
    await writing;
    // After a refusal the visit must still be stored, so clearing is all or nothing here.
    expect(await restart()).toEqual(isCleared ? [] : ['visit']);
  });

  test('only what the server has of that worker goes while others have work here', async () => {
    db = await startDatabase();
    await db.insertTimeEntry(entry('exported'));
    await db.exportCriticalDataBackup();
    // The backup holds this visit as unsent, while the table now has it as synced.
    await db.markTimeEntrySynced('exported', 'server');
    await db.insertTimeEntry(entry('unsent'));
    await db.insertTimeEntry(entry("another's", { worker_id: 'ion', synced: 1 }));
    // A blank worker id is dropped and must not match any rows.
    expect(await db.purgeWorkers(COMPANY, [' '])).toMatchObject({ workerIds: [], timeEntryRowsDeleted: 0 });
    // Ids are trimmed and repeats removed, so the two spellings count as one worker. Only the
    // synced visit goes.
    expect(await db.purgeWorkers(COMPANY, [WORKER, ` ${WORKER}`])).toEqual({
      workerIds: [WORKER],
      timeEntryRowsDeleted: 1,
      syncQueueRowsDeleted: 0,
      locationSampleRowsDeleted: 0,
    });
    expect(await restart()).toEqual(['unsent', "another's"]);
    // Starting from the backup shows that the purged visit is gone from there as well.
    await startWithoutTables();
    expect(idsOf(db.timeEntriesCache)).toEqual(['unsent']);
  });
});
