/*
 * Drives the older sync queue against a simulated backend: visits and other records are queued,
 * passes send them while faults disturb the calls, and the tests compare what the server, the
 * queue and its two side lists then hold. Time is moved by hand, by a day before each test, an
 * hour within a visit and some minutes before each pass. The database object is shared by all
 * tests and emptied before each, while the engine is made anew. Tests that act in the middle of a
 * sending first wait until the backend has the call.
 */
import '../testing/backendAddress';
import type { Fault } from '@simulator/backend/faults';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { OfflineSyncService, replaceOfflineSyncPartners } from '../offlineSyncService';
import { ANDREI, COMPANY, HOUR, ION, OTHER_SITE, SITE, withSyncEngine } from '../testing';

/** A phone without the attendance ledger, where this queue carries the attendance itself. */
process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';

const { backend, time, signIn } = withSyncEngine();
const STUCK_MS = 301_000;
const CHECK_IN = 'timeEntries:checkIn';
const CHECK_OUT = 'timeEntries:checkOut';
const LOG = { company_id: COMPANY, project_id: OTHER_SITE, date: 1 };

replaceOfflineSyncPartners({ offlineDb });
let engine: OfflineSyncService;

beforeEach(async () => {
  // Faults are lifted before the database is opened and emptied, which they could otherwise
  // disturb.
  phone.storage.setFaults([]);
  await offlineDb.initialize();
  await offlineDb.clearAllData();
  // The two side lists and the phase are kept outside the database, so clearing that does not
  // reach them.
  await keyValue.multiRemove(['@expired_token_queue', '@sync_queue_dead_letter_v1', '@sync_phase']);
  engine = new OfflineSyncService();
  // Gives this test's visits later check-ins than those of the test before, which is what
  // visitsOnServer filters by.
  time.passed += 24 * HOUR;
  await signIn(ION);
});

/** What a pass does with this queue, some minutes after the last one. */
async function pass() {
  time.passed += STUCK_MS;
  // The order matters: stuck rows are recovered so that the sending can take them, and only after
  // it are the failed rows judged. The result is that of the sending alone.
  await engine.recoverStuckProcessingItems('sync', true);
  const result = await engine.pushChanges();
  await engine.routeFailedSyncItemsToDeadLetter();
  return result;
}

/**
 * The queue also becomes empty when rows are moved to a side list, so an empty queue proves no
 * success. Callers compare the sum of pushed rows or look at the server.
 */
async function passUntilQuiet(): Promise<number> {
  let pushed = 0;
  for (let passes = 0; passes < 10; passes += 1) {
    pushed += (await pass()).pushed;
    if ((await offlineDb.getSyncQueueDebug()).length === 0) break;
  }
  return pushed;
}

/**
 * Queues two rows, a check-in and a check-out one simulated hour later, and sends nothing itself.
 */
async function recordVisit(workerId = ION) {
  const id = await engine.createLocalTimeEntry(workerId, SITE, '45.1,25.2');
  const checkIn = (await offlineDb.getTimeEntryById(id))!.check_in;
  time.passed += HOUR;
  const checkOut = clock.now();
  await engine.updateLocalTimeEntry(id, checkOut);
  return { id, workerId, checkIn, checkOut };
}

const visitsOnServer = (since: number) =>
  backend()
    .controls.listEntries()
    .filter((entry) => entry.checkIn >= since)
    .map(({ workerId, checkIn, checkOut }) => ({ workerId, checkIn, checkOut }));

/**
 * A call is in the journal while its answer is still held back, so a rising count shows that a
 * sending is under way.
 */
const callsOf = (name: string) =>
  backend()
    .controls.readJournal()
    .filter((entry) => entry.name === name).length;

// A plain "drop" loses the answer, so the server may already have the visit when the row is sent
// again. With the request lost, it has heard nothing.
test.each<[string, string, Fault | null]>([
  ['every answer arrives', CHECK_IN, null],
  ['the answer to the check-in is lost', CHECK_IN, { do: 'drop' }],
  ['the check-in is lost', CHECK_IN, { do: 'drop', lost: 'request' }],
  ['the answer to the check-out is lost', CHECK_OUT, { do: 'drop' }],
  ['the check-out fails', CHECK_OUT, { do: 'fail' }],
  [
    'the check-out comes too early, in words that sound like a refusal',
    CHECK_OUT,
    { do: 'fail', data: { code: 'entry_busy', message: 'Entry not found yet' } },
  ],
  [
    'the phone’s clock was some minutes ahead',
    CHECK_IN,
    { do: 'fail', data: { code: 'checkin_in_future', message: 'Ora de check-in este în viitor' } },
  ],
])('a visit reaches the server once, and is never sent again, when %s', async (_, target, fault) => {
  // Hits a single call, so that a later pass can get through.
  if (fault) backend().controls.addFault({ target, fault, times: 1 });
  const { id, ...visit } = await recordVisit();
  // The check-in and the check-out count once each, however many tries they took.
  expect(await passUntilQuiet()).toBe(2);
  expect(visitsOnServer(visit.checkIn)).toEqual([visit]);
  expect(await offlineDb.getTimeEntryById(id)).toMatchObject({ synced: 1, check_out: visit.checkOut });
  // A key that was never written and an empty list both mean that nothing was given up.
  expect((await keyValue.getItem('@sync_queue_dead_letter_v1')) ?? '[]').toBe('[]');

  const calls = callsOf(CHECK_OUT);
  // One more pass on the empty queue must not reach the server again.
  expect(await pass()).toEqual({ pushed: 0, errors: [] });
  expect(callsOf(CHECK_OUT)).toBe(calls);
});

test('a check-out that falls into the sending of its check-in is sent, too', async () => {
  const checkIn = clock.now();
  const id = await engine.createLocalTimeEntry(ION, SITE);
  backend().controls.addFault({ target: CHECK_IN, fault: { do: 'delay', ms: 100 } });
  const calls = callsOf(CHECK_IN);
  const sending = pass();
  // The check-out has to be recorded after the check-in has left and before its answer is back.
  await until(() => expect(callsOf(CHECK_IN)).toBeGreaterThan(calls));
  const checkOut = clock.now();
  await Promise.all([sending, engine.updateLocalTimeEntry(id, checkOut)]);
  await passUntilQuiet();
  expect(visitsOnServer(checkIn)).toMatchObject([{ workerId: ION, checkOut }]);
});

test('a visit whose entry found no room when it began is ended on the server, too', async () => {
  const [checkIn, id] = [clock.now(), 'local-unstored'];
  const owner = { company_id: COMPANY, worker_id: ION, project_id: SITE };
  // Queued directly, so no local entry exists that could tell the later check-out which server
  // entry is its own.
  await engine.queueChange('create', 'time_entries', id, { ...owner, check_in: checkIn });
  // Sends the check-in by itself, before there is a check-out in the queue.
  await pass();
  const checkOut = clock.now();
  await engine.queueChange('update', 'time_entries', id, { ...owner, check_out: checkOut });
  await passUntilQuiet();
  expect(visitsOnServer(checkIn)).toEqual([{ workerId: ION, checkIn, checkOut }]);
});

test('a visit that was found again after a crash is kept under its own day in Romania', async () => {
  const checkIn = clock.now();
  const date = toRomaniaDateKey(checkIn);
  const visit = { workerId: ION, projectId: SITE, date, checkIn, checkOut: checkIn + HOUR, hoursWorked: 1 };
  const id = await engine.createRecoveredEntry(visit);
  // The stored date is the start of the Romanian day, not the moment of the check-in.
  expect((await offlineDb.getTimeEntryById(id))!.date).toBe(getRomaniaDayStart(date));
});

test('whoever signs in while rows are sent does not send them as his own', async () => {
  const visit = await recordVisit();
  await engine.queueChange('create', 'daily_logs', 'log', LOG);
  // Keeps the check-in waiting until the fault is lifted, so that the sign-in below falls into the
  // middle of the pass.
  backend().controls.addFault({ target: CHECK_IN, fault: { do: 'hold' }, times: 1 });
  const calls = callsOf(CHECK_IN);
  const sending = pass();
  await until(() => expect(callsOf(CHECK_IN)).toBeGreaterThan(calls));
  await signIn(ANDREI);
  backend().controls.liftFault();
  await sending;
  await pass();
  expect(callsOf('dailyLogs:create')).toBe(0);
  // The held check-in still arrives as Ion's. His check-out and his log stay behind, although a
  // whole pass ran for Andrei.
  expect(visitsOnServer(visit.checkIn)).toEqual([{ workerId: ION, checkIn: visit.checkIn, checkOut: undefined }]);

  await signIn(ION);
  await passUntilQuiet();
  expect(callsOf('dailyLogs:create')).toBe(1);
  expect(visitsOnServer(visit.checkIn)).toMatchObject([{ workerId: ION, checkOut: visit.checkOut }]);
});

test('what meets an ended session waits for its worker, check-ins and check-outs alike', async () => {
  const onSessionError = jest.fn();
  engine.setOnSessionError(onSessionError);
  // Two visits of two rows each, which gives the 4 in the counts below.
  const visits = [await recordVisit(), await recordVisit()].map(({ id: _, ...visit }) => visit);
  backend().controls.expireSession({ workerId: ION });
  // An ended session is no error of the pass: the rows change their list, and the session handler
  // is told.
  expect(await pass()).toEqual({ pushed: 0, errors: [] });
  expect(onSessionError).toHaveBeenCalled();
  expect(await offlineDb.getSyncQueueDebug()).toEqual([]);
  expect(await engine.getExpiredTokenQueueStats()).toEqual({ total: 4, critical: 4 });

  // Neither another worker nor a sign-out gets rid of it.
  await signIn(ANDREI);
  expect(await engine.processExpiredTokenQueue()).toBe(0);
  await engine.clearExpiredTokenQueue();
  // All four rows are Ion's and meant, but they are critical, so none is cleared.
  expect(await engine.clearExpiredTokenQueueForWorker(COMPANY, ION)).toEqual({ cleared: 0, retained: 4 });
  expect(await engine.getCriticalUnsyncedSummary()).toMatchObject({ expiredCritical: 4, complete: true });

  await signIn(ION);
  // Both calls start at once. The first takes all four rows, and the second finds an empty list,
  // so nothing is queued twice.
  expect(await Promise.all([engine.processExpiredTokenQueue(), engine.processExpiredTokenQueue()])).toEqual([4, 0]);
  expect(await passUntilQuiet()).toBe(4);
  // The backend lists the newest visit first, hence the reversal.
  expect(visitsOnServer(visits[0]!.checkIn).reverse()).toEqual(visits);
});

test('a start gives up no visit that only the network kept here', async () => {
  const { checkIn } = await recordVisit();
  for (const { id } of await offlineDb.getSyncQueueDebug()) {
    // The text contains "not found" but comes from the network. Taken for a refusal, it would send
    // the visit to the dead letters at the next line's clearing.
    await offlineDb.markSyncItemFailed(id, 'Unable to resolve host: not found');
  }
  await engine.clearDuplicateCheckInFailures();
  expect(await passUntilQuiet()).toBe(2);
  expect(visitsOnServer(checkIn)).toHaveLength(1);
});

test('a visit waits for the update that the server asks for, however long that takes', async () => {
  const data = { code: 'upgrade_required', message: 'Actualizează aplicația' };
  backend().controls.addFault({ target: CHECK_IN, fault: { do: 'fail', data }, times: 12 });
  const { id: _, ...visit } = await recordVisit();
  // Twelve passes are more than the five retries that end a failed row, so the visit survives only
  // if this answer uses up no try.
  for (let passes = 0; passes < 12; passes += 1) await pass();
  expect(visitsOnServer(visit.checkIn)).toEqual([]);
  await passUntilQuiet();
  expect(visitsOnServer(visit.checkIn)).toEqual([visit]);
});

test('what the server refuses of attendance holds up no journal entry, and the pass tells of it', async () => {
  const data = { code: 'receipts_required' };
  backend().controls.addFault({ target: CHECK_IN, fault: { do: 'fail', data }, times: 1 });
  await recordVisit();
  await engine.queueChange('create', 'daily_logs', 'log', LOG);
  // The one pushed row is the log, and the refusal of the check-in shows up among the errors.
  expect(await pass()).toMatchObject({ pushed: 1, errors: [expect.stringContaining('receipts_required')] });
});

test('hours of server errors use no try up, and a row that fails while others get through is given up', async () => {
  const write = (notes: string) => engine.queueChange('create', 'daily_logs', notes, { ...LOG, notes });
  // Has no limit of times, so it lasts until the faults are lifted.
  backend().controls.addFault({ target: 'dailyLogs:create', fault: { do: 'fail' } });
  for (const notes of ['stricat', 'bun']) await write(notes);
  await recordVisit();
  // The logs have met the beginning of the outage beside a visit that got through.
  expect(await pass()).toMatchObject({ pushed: 2 });
  // Now the check-in fails like the logs, so nothing gets through any more. Failures in such
  // passes must not count against the rows.
  backend().controls.addFault({ target: CHECK_IN, fault: { do: 'fail' } });
  const { id: _, ...visit } = await recordVisit();
  for (let passes = 0; passes < 12; passes += 1) await pass();
  backend().controls.liftFault();
  backend().controls.addFault({ target: 'dailyLogs:create', fault: { do: 'fail' }, mentioning: 'stricat' });
  // Three rows get through: the log "bun" and the two rows of the visit. Only what mentions
  // "stricat" still fails.
  expect(await pass()).toMatchObject({ pushed: 3 });
  expect(visitsOnServer(visit.checkIn)).toEqual([visit]);
  for (let passes = 0; passes < 12; passes += 1) {
    // A new log in every pass succeeds beside the bad one, so the failure is the row's own and its
    // tries run out.
    await write(`bun ${passes}`);
    await pass();
  }
  expect(await engine.getDeadLetterItems()).toMatchObject([{ recordId: 'stricat' }]);
  backend().controls.liftFault();
});

test('a row that cannot be sent is never taken for sent', async () => {
  const owner = { company_id: COMPANY, worker_id: ION };
  // Five rows that cannot be sent, for different reasons: no sending exists for the first three,
  // one is telemetry, and the last has neither company nor worker.
  await engine.queueChange('update', 'daily_logs', 'changed log', owner);
  await engine.queueChange('create', 'safety_incidents', 'fall', owner);
  await engine.queueChange('update', 'time_entries', 'still there', owner);
  await engine.queueChange('create', 'device_telemetry', 'battery', owner);
  await engine.queueChange('create', 'device_telemetry', 'of nobody', {});
  // Telemetry leaves the queue without counting as pushed. The row without an owner is the only
  // one that gives an error.
  expect(await pass()).toEqual({
    pushed: 0,
    errors: ['Tenant scope unprovable for sync item device_telemetry:of nobody'],
  });
  const given = (await engine.getDeadLetterItems()).map(({ recordId, reason }) => [recordId, reason]);
  expect(given.sort()).toEqual(
    ['changed log', 'fall', 'still there'].map((record) => [record, 'unsupported_queue_item']),
  );
  // The row of nobody is neither sent nor given up, but stays in the queue.
  expect((await offlineDb.getSyncQueueDebug()).map(({ record_id }) => record_id)).toEqual(['of nobody']);
});

test('a backlog is sent in large portions first, the most urgent rows before the others', async () => {
  const owner = { company_id: COMPANY, worker_id: ION };
  for (let n = 0; n < 60; n += 1) await offlineDb.queueSyncOperation('create', 'device_telemetry', `${n}`, owner);
  const log = { ...owner, project_id: OTHER_SITE, date: 1 };
  await offlineDb.queueSyncOperation('create', 'daily_logs', 'log', log);
  await engine.setSyncPhase('backlog');
  // Only the log counts as pushed. It was queued last, so it must have been put ahead of the
  // telemetry to be in the first portion.
  expect(await pass()).toEqual({ pushed: 1, errors: [] });
  // 61 rows were queued and 11 are left, so the portion held 50: the log and 49 rows of telemetry.
  // The phase moves on by one step.
  expect([engine.syncPhase, (await offlineDb.getSyncQueueDebug()).length]).toEqual(['transition', 11]);
});

describe('dead letters', () => {
  async function giveUp(count: number) {
    for (let n = 0; n < count; n += 1) {
      // Even numbers are Ion's and odd ones Andrei's, so of two letters each worker has one.
      const record = { company_id: COMPANY, worker_id: n % 2 ? ANDREI : ION };
      await engine.queueChange('create', 'safety_incidents', `incident ${n}`, record);
    }
    // Moves the rows directly, without a pass and whatever their state.
    await engine.moveSyncQueueItemsToDeadLetter(await offlineDb.getSyncQueueDebug(), 'test');
    return engine.getDeadLetterItems();
  }

  test('each comes back once, however often it is asked for', async () => {
    const [first] = await giveUp(2);
    const replay = () => engine.replayDeadLetterItem(first!.deadLetterId);
    // Both replays are asked for at once. The second one sees the list after the first has
    // shortened it.
    expect(await Promise.all([replay(), replay()])).toEqual([
      { requeued: true },
      { requeued: false, reason: 'not_found' },
    ]);
    expect(await engine.getDeadLetterItems()).toMatchObject([{ recordId: 'incident 1' }]);
    // The row starts again with no retries, or it could be given up at its next failure.
    expect(await offlineDb.getSyncQueueDebug()).toMatchObject([
      { record_id: 'incident 0', status: 'pending', retries: 0 },
    ]);
  });

  test('they stay where they are while the queue is only held in memory', async () => {
    await giveUp(2);
    // Writing to the queue now fails, so each replay has to leave its letter in the list.
    offlineDb.readOnlyMode = true;
    try {
      expect(await engine.replayDeadLetterItems()).toEqual({ requeued: 0, failed: 2 });
      const attendance = engine.queueChange('create', 'time_entries', 'id', {});
      await expect(attendance).rejects.toThrow('Nu pot salva time_entries pentru sincronizare.');
      await expect(engine.createLocalTimeEntry(ION, SITE)).rejects.toThrow('Stocarea locală este în mod protejat.');
    } finally {
      // The database object is shared with the other tests, so the mode has to be reset even when
      // an expectation fails.
      offlineDb.readOnlyMode = false;
    }
    expect(await engine.getDeadLetterItems()).toHaveLength(2);
  });
});

test("discarding failed work leaves other workers' alone, and shows none of it", async () => {
  for (const worker_id of [ION, ANDREI]) {
    await engine.queueChange('create', 'time_entries', worker_id, { company_id: COMPANY, worker_id });
  }
  // Both workers' rows are marked as failed; what follows may touch only Ion's, as he is the one
  // signed in.
  for (const { id } of await offlineDb.getSyncQueueDebug()) await offlineDb.markSyncItemFailed(id, 'refused');
  expect(await engine.getFailedItems()).toMatchObject([{ table: 'time_entries', data: { worker_id: ION } }]);
  expect(await engine.clearFailed()).toEqual({ count: 1, items: [] });
  await engine.clearSyncQueue();
  // Clearing the whole queue leaves Andrei's row as well.
  expect(await offlineDb.getSyncQueueDebug()).toMatchObject([{ record_id: ANDREI }]);
});

test('of many changes of one record the newest is sent, and of attendance every one', async () => {
  const record = { company_id: COMPANY, worker_id: ION };
  const change = (table: string, id: string) => offlineDb.queueSyncOperation('update', table, id, record);
  for (let n = 0; n < 4; n += 1) await change('daily_logs', 'log');
  for (let n = 0; n < 5; n += 1) await change('time_entries', 'entry');
  // Four changes of one log are still left alone, and so are five of one attendance entry.
  expect(await engine.compactSyncQueue()).toBe(0);
  const newest = await change('daily_logs', 'log');
  // The fifth change of the log sets the clearing off: four older ones go and the newest stays.
  // With the five attendance rows, which are never merged, 6 are left.
  expect(await engine.compactSyncQueue()).toBe(4);
  const left = await offlineDb.getSyncQueueDebug();
  expect(left.filter(({ table_name }) => table_name === 'daily_logs')).toMatchObject([{ id: newest }]);
  expect(left).toHaveLength(6);
});
