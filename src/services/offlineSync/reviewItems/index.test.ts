/*
 * Runs the review list, its retry and the pointer check against the real local databases. Helpers
 * record visits and move the clock, some states are written straight into the tables, and the
 * engine's answers are compared with them. Each test starts with a new engine, an emptied older
 * queue and no stored pointer.
 */
import '../testing/backendAddress';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { OfflineSyncService, replaceOfflineSyncPartners } from '../offlineSyncService';
import { ANDREI, COMPANY, HOUR, ION, outboxRows, recordVisit, SITE, withSyncEngine } from '../testing';

const { time, signIn } = withSyncEngine();
const POINTER = '@time_tracking_active_session';
let engine: OfflineSyncService;

replaceOfflineSyncPartners({ offlineDb });

beforeEach(async () => {
  // A new engine each time also undoes what a test changes on the instance, such as a ledger that
  // was taken away.
  engine = new OfflineSyncService();
  await offlineDb.clearAllData();
  await keyValue.multiRemove([POINTER, '@sync_queue_dead_letter_v1']);
  await signIn();
});

/** One more visit that was given up for this reason. Answers the time of its check-in. */
async function giveUpVisit(reasonCode: string, workerId = ION): Promise<number> {
  // An hour passes before each visit, so that every one has its own check-in time, by which the
  // test recognizes its item.
  time.passed += HOUR;
  const checkIn = clock.now();
  await recordVisit({ workerId, checkIn, checkOut: null });
  // Takes the last outbox row for that of the visit just recorded.
  const { outboxId } = (await outboxRows()).at(-1)!;
  await offlineV2Store.moveOutboxToDeadLetter({ outboxId, reasonCode, reasonMessage: reasonCode });
  return checkIn;
}

test('only what sending again can mend is sent again', async () => {
  const refusedAt = await giveUpVisit('checkin_other_project_active');
  const heldAt = await giveUpVisit('entry_already_closed');
  const database = await offlineV2SqliteClient.getDb();
  // This one is held by the server's receipt as well, and has to stay unsafe to send again.
  await database.run(
    `UPDATE outbox_v2 SET server_receipt_status = 'needs_review' WHERE last_error_code = 'entry_already_closed'`,
  );
  const unsentAt = await giveUpVisit('max_retries_exceeded');
  await engine.queueChange('create', 'safety_incidents', 'fall', { company_id: COMPANY, worker_id: ION });
  // Puts an item of the older queue among the dead letters, so that both queues have something
  // that may be sent again.
  await engine.moveSyncQueueItemsToDeadLetter(await offlineDb.getSyncQueueDebug(), 'unsupported_queue_item');

  const items = await engine.getAttendanceReviewItems();
  const told = items.map(({ source, eventAt, requeueSafe }) => [source, eventAt, requeueSafe]);
  expect(told).toEqual(
    expect.arrayContaining([
      ['legacy', null, true],
      ['offline_v2', unsentAt, true],
      ['offline_v2', refusedAt, false],
      ['offline_v2', heldAt, false],
    ]),
  );
  // Holds because each item here is about a record of its own; two items about one record would
  // count once.
  expect(engine.status.attendanceReviewCount).toBe(items.length);

  // The blank id is dropped before counting, while "unknown" counts as skipped. With four items,
  // two of them safe, that makes 4 + 1 - 2 = 3 skipped.
  const asked = [...items.map(({ id }) => id), ' ', 'unknown'];
  const safe = items.filter(({ requeueSafe }) => requeueSafe).length;
  expect(await engine.retryAttendanceReviewItems(asked)).toEqual({
    requeued: safe,
    failed: 0,
    skipped: items.length + 1 - safe,
  });
  expect(await offlineDb.getSyncQueueDebug()).toMatchObject([{ record_id: 'fall', status: 'pending' }]);
  // Only the two unsafe rows are still dead letters; the one that ran out of retries has left
  // them.
  expect((await outboxRows()).filter(({ state }) => state === 'dead_letter')).toMatchObject([
    { errorCode: 'checkin_other_project_active' },
    { errorCode: 'entry_already_closed' },
  ]);
});

test("a long list of others' work does not hide the worker's own", async () => {
  // Older than all the visits that follow, so a list cut to the newest hundred before looking at
  // the worker would lose it.
  await recordVisit({ checkIn: clock.now() - 200 * HOUR, checkOut: null });
  const database = await offlineV2SqliteClient.getDb();
  await database.run(`UPDATE time_entries_v2 SET needs_review = 1`);
  // One more than the 100 records that are read at most.
  for (let n = 0; n < 101; n += 1) {
    const checkIn = clock.now() - n * HOUR;
    await recordVisit({ workerId: ANDREI, checkIn, checkOut: checkIn + 1 });
  }
  await database.run(`UPDATE time_entries_v2 SET needs_review = 1`);
  for (let n = 0; n < 60; n += 1) {
    // The first 59 belong to somebody else and only the last to the worker. As 50 items are listed
    // by default, the owner has to be checked before the list is cut.
    const record = { company_id: COMPANY, worker_id: n < 59 ? ANDREI : ION };
    await offlineDb.queueSyncOperation('create', 'safety_incidents', `${n}`, record);
  }
  await engine.moveSyncQueueItemsToDeadLetter(await offlineDb.getSyncQueueDebug(), 'unsupported_queue_item');
  const items = await engine.getAttendanceReviewItems();
  expect(items.map(({ operation }) => operation).sort()).toEqual(['create', 'time_entry_needs_review']);
});

test('a visit that its worker forgot to end is told once, by his arrival, and by what is missing', async () => {
  const checkIn = clock.now() - 20 * HOUR;
  await recordVisit({ checkIn, checkOut: null });
  const offlineV2EntryId = (await offlineV2Store.getOpenEntryForWorker(COMPANY, ION))?.entryId;
  // Names the very entry that is marked below, so the pointer is linked and adds no second item
  // for the same visit.
  const pointer = { workerId: ION, projectId: SITE, checkInTime: checkIn, offlineV2EntryId };
  await keyValue.setItem(POINTER, JSON.stringify(pointer));
  const database = await offlineV2SqliteClient.getDb();
  await database.run(`UPDATE time_entries_v2 SET needs_review = 1, operational_state = 'interrupted'`);
  // The interruption decides the reason shown: the worker learns that the departure is missing,
  // along with the time he came.
  expect(await engine.getAttendanceReviewItems()).toMatchObject([
    { operation: 'time_entry_needs_review', eventAt: checkIn, reasonCode: 'departure_unknown' },
  ]);
});

test('the screen hears of a ledger that is not there, and others get what can be read', async () => {
  // Shadows the store on this one instance, as if the ledger could not be opened.
  Object.defineProperty(engine, 'offlineV2Store', { value: null });
  const asked = engine.getAttendanceReviewItems(50, { failOnLedgerReadError: true });
  await expect(asked).rejects.toThrow('Attendance review ledger is unavailable');
  expect(await engine.getAttendanceReviewItems()).toEqual([]);
});

test('a pointer to the open visit is checked against the ledger', async () => {
  const check = async (change: object) => {
    // By default the pointer is the signed-in worker's own and names no entry; each check changes
    // only what it is about.
    const session = { workerId: ION, projectId: SITE, checkInTime: clock.now(), ...change };
    await keyValue.setItem(POINTER, JSON.stringify(session));
    return (await engine.getActiveSessionMirrorConsistency()).status;
  };
  const checkIn = clock.now() - HOUR;
  await recordVisit({ checkIn, checkOut: null });
  const open = await offlineV2Store.getOpenEntryForWorker(COMPANY, ION);
  expect(await check({ offlineV2EntryId: open?.entryId })).toBe('linked');
  // Orphaned although the worker has an open entry, because the pointer names another one.
  expect(await check({ offlineV2EntryId: 'gone' })).toBe('orphaned');
  // Relies on the pointer that the check before has left behind.
  expect(await engine.getAttendanceReviewItems()).toMatchObject([{ recordId: 'gone', requeueSafe: false }]);
  expect(await check({})).toBe('legacy');
  // Whose pointer it is gets decided before the ledger is asked, so a missing entry does not
  // matter here.
  expect(await check({ workerId: ANDREI, offlineV2EntryId: 'gone' })).toBe('foreign_worker');
  await keyValue.removeItem(POINTER);
  expect(await engine.getActiveSessionMirrorConsistency()).toMatchObject({ status: 'absent', critical: false });
});
