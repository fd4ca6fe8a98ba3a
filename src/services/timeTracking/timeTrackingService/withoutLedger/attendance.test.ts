/*
 * Plays whole visits through TimeTrackingService with the ledger switched off, on a simulated
 * phone and backend. Each test starts with empty storage, a new engine and a new service, and
 * moves time forward by hand. The engine's own sync is mocked, so rows of the queue travel when a
 * test calls pushChanges. Results are read from both ends: the check-out times that the server
 * lists, and the rows, pointer and queue on the phone. Several tests cut the work off midway and
 * expect the visit to end once, at the time first decided.
 */
import '@/services/offlineSync/testing/backendAddress';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { OfflineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { ANDREI, HOUR, ION, OTHER_SITE, SITE, withSyncEngine } from '@/services/offlineSync/testing';
import { registerStateRecoveryPartners, stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { TimeTrackingService } from '..';
import { replaceTimeTrackingPartners } from '../partners';

/** A phone without the attendance ledger, where the older queue carries the attendance. */
process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';

const MINUTE = HOUR / 60;
const { backend, time, signIn } = withSyncEngine();
replaceOfflineSyncPartners({ offlineDb });

/**
 * Replaced by each startProcess; the helpers below read them when called, so they follow the
 * current process.
 */
let engine: OfflineSyncService;
let service: TimeTrackingService;

/**
 * Stands for a start of the application: the engine and the service are new, with no flags, mutex
 * or held session, while the database and the key-value storage keep what the last process wrote.
 * Tests call it again to imitate a restart.
 */
function startProcess(): void {
  engine = new OfflineSyncService();
  engine.status.isOnline = true;
  // The service asks for a pass behind its answer, and that would send the same rows beside the test.
  const idle = { success: true, pushed: 0, pulled: 0, activitySynced: 0, errors: [] };
  jest.spyOn(engine, 'sync').mockResolvedValue(idle);
  // Both partners share one engine, so setting engine.status in a test changes what the service
  // and the recovery see.
  replaceTimeTrackingPartners({ offlineSyncService: engine });
  registerStateRecoveryPartners(() => ({ offlineSyncService: engine }));
  service = new TimeTrackingService();
}

beforeAll(sessionStoreStarted);
beforeAll(() => phone.permissions.set('notifications', 'granted'));
// Storage is emptied before the process starts, so the new service finds no earlier visit. The
// jump in time goes to 32 hours after the start of the current Romania day, which is 08:00 on the
// next day when the day has 24 hours; a visit of one hour then ends at 09:00 on the same date.
beforeEach(async () => {
  await offlineDb.initialize();
  await offlineDb.clearAllData();
  await activeSessionPointer.remove();
  startProcess();
  // Each test has a morning of its own: at night its hour of work would end on another day.
  time.passed += getRomaniaDayStart(toRomaniaDateKey(clock.now())) + 32 * HOUR - clock.now();
  await signIn();
});
afterEach(() => stateRecoveryService.discardRecovery());

const checkIn = () => service.checkIn(SITE, 'Titan', ION);

/** A check-in also starts a synchronisation of its own, which may have the row in hand. */
const allSent = () =>
  until(async () => {
    // Pushed again on each round, since a row held by the other synchronisation may come free only
    // later.
    await engine.pushChanges();
    expect(await offlineDb.getSyncQueueDebug()).toEqual([]);
  });

/**
 * A session as the pointer would hold it, without localEntryId or ledger ids, so its entry id is
 * derived from the check-in time.
 */
const held = (checkInTime: number) => ({
  workerId: ION,
  projectId: SITE,
  projectName: 'Titan',
  checkInTime,
  date: toRomaniaDateKey(checkInTime),
});
/**
 * Gives one element for each visit begun since then: its check-out time, or undefined while it is
 * open. An empty list means that the server knows no such visit, and two elements mean that it was
 * doubled.
 */
const visitsSince = (since: number) =>
  backend()
    .controls.listEntries({ workerId: ION })
    .filter((entry) => entry.checkIn >= since)
    .map(({ checkOut }) => checkOut);

test('a visit reaches the server: the check-in through the queue, the check-out at once', async () => {
  const began = clock.now();
  expect(await checkIn()).toMatchObject({ success: true, fallbackStep: 'A' });
  // The one push of this test. Nothing is pushed after the check-out, so the server can know its
  // time only if the check-out itself sent it.
  await engine.pushChanges();
  time.passed += HOUR;
  const answer = await service.checkOut();
  // A precision of 2 allows a difference below 0.005 hours, which is 18 seconds, for time that
  // passes during the test.
  expect(answer).toMatchObject({ success: true, fallbackStep: 'A', hoursWorked: expect.closeTo(1, 2) });
  expect(visitsSince(began)).toEqual([Date.parse(answer.entry!.checkOut!)]);
  expect(await service.getTodayEntries()).toMatchObject([{ workerId: ION, isDirty: false }]);
});

test('a check-out waits in the queue while the phone is offline', async () => {
  const began = clock.now();
  await checkIn();
  // The check-in has to be gone before the phone goes offline, so that the check-out is what
  // waits.
  await allSent();
  engine.status.isOnline = false;
  time.passed += HOUR;
  expect(await service.checkOut()).toMatchObject({ success: true, fallbackStep: 'B', needsReview: false });
  engine.status.isOnline = true;
  await engine.pushChanges();
  expect(visitsSince(began)).toEqual([expect.any(Number)]);
});

test('a check-out that a colleague signs in during waits for its own worker', async () => {
  const began = clock.now();
  const checkOuts = () =>
    backend()
      .controls.readJournal()
      .filter(({ name }) => name === 'timeEntries:checkOut').length;
  await checkIn();
  await allSent();
  time.passed += HOUR;
  // Taken before the check-out, so that the comparison covers just the calls made during it.
  const before = checkOuts();
  const { getTimeEntryById } = offlineDb;
  // Changes the login in the middle of the check-out, at its first read of the entry. The original
  // function was taken out beforehand, so the read still gives the real row.
  jest.spyOn(offlineDb, 'getTimeEntryById').mockImplementationOnce(async (id) => {
    await signIn(ANDREI);
    return getTimeEntryById(id);
  });
  expect(await service.checkOut()).toMatchObject({ success: true, fallbackStep: 'B' });
  expect(checkOuts()).toBe(before);

  await signIn(ION);
  await engine.pushChanges();
  expect(visitsSince(began)).toEqual([expect.any(Number)]);
});

test('a visit that the server has begun for a worker is not held for the colleague who signed in meanwhile', async () => {
  await signIn(ANDREI);
  await service.setActiveSessionFromServer(SITE, 'Titan', ION, { checkInTs: clock.now() });
  // Both places are checked, because a pointer left in storage would bring the visit back at the
  // next start.
  expect([service.isCheckedIn(), await activeSessionPointer.read()]).toMatchObject([false, { session: null }]);
});

test('a check-out that no queue takes is kept, and sent after the next synchronisation', async () => {
  const began = clock.now();
  await checkIn();
  await allSent();
  time.passed += HOUR;
  engine.status.isOnline = false;
  const { queueChange } = engine;
  phone.application.setState('background');
  // Being offline rules out sending at once, and the rejecting queue rules out step B. What
  // remains is step D, which keeps the check-out for review and notifies the worker.
  Object.assign(engine, { queueChange: () => Promise.reject(new Error('full')) });
  const answer = await service.checkOut();
  expect(answer).toMatchObject({ success: true, fallbackStep: 'D', needsReview: true });
  expect(phone.notifications.state().shown).toMatchObject([{ content: { title: 'Pontaj de verificat' } }]);

  // The real queue has to be back before initialize, which is what picks up the kept check-out.
  Object.assign(engine, { queueChange });
  engine.status.isOnline = true;
  await service.initialize();
  await until(async () => {
    await engine.pushChanges();
    expect(visitsSince(began)).toEqual([Date.parse(answer.entry!.checkOut!)]);
  });
  // The kept note must be gone once the server has the check-out, or it could be sent again.
  expect((await keyValue.getAllKeys()).filter((key) => key.startsWith('@checkout_needs_review_'))).toEqual([]);
});

test('a visit that the phone shows after its process ended reaches the server', async () => {
  const began = clock.now();
  const { write } = activeSessionPointer;
  // Stops the check-in right after its pointer is written: the real write completes, then the mock
  // never settles, as if the process had died there. The outer promise resolves at that moment and
  // lets the test go on.
  await new Promise((died) => {
    jest.spyOn(activeSessionPointer, 'write').mockImplementationOnce(async (session) => {
      await write(session);
      await new Promise(() => died(null));
    });
    // Offline, so that nothing of the check-in can reach the server before the restart.
    engine.status.isOnline = false;
    void checkIn();
  });
  startProcess();
  await service.initialize();
  expect(service.isCheckedIn()).toBe(true);
  await engine.pushChanges();
  // One visit, open or not; a second would mean that the restart had recorded the check-in again.
  expect(visitsSince(began)).toHaveLength(1);
  await service.checkOut();
});

describe('a visit ends once', () => {
  // Compares whole lists, so a second visit on the server or a second row on the phone fails as
  // surely as a wrong time. The row must also be marked as synced.
  async function expectSettled(began: number, leftAt: number): Promise<void> {
    await allSent();
    expect(visitsSince(began)).toEqual([leftAt]);
    expect(await offlineDb.getTimeEntriesByWorker(ION)).toMatchObject([{ check_out: leftAt, synced: 1 }]);
  }

  test('when the process ends after the server has taken the check-out', async () => {
    const began = clock.now();
    await checkIn();
    await allSent();
    time.passed += HOUR;
    const leftAt = clock.now();
    const { insertTimeEntry } = offlineDb;
    const writes = jest.spyOn(offlineDb, 'insertTimeEntry');
    await new Promise((died) => {
      // An entry marked as synced is written after the server has taken the check-out. That write
      // never returns, so the phone stops without having noted the success; other writes go
      // through.
      writes.mockImplementation((entry) => (entry.synced ? new Promise(() => died(null)) : insertTimeEntry(entry)));
      void service.checkOut(null, { decisionTimestampMs: leftAt });
    });
    // Without this the restarted process would hang on the same write.
    writes.mockRestore();

    // A further hour separates the restart from the departure, so an end taken from the restart
    // would show up as a wrong time.
    time.passed += HOUR;
    startProcess();
    await service.initialize();
    expect(service.isCheckedIn()).toBe(false);
    await expectSettled(began, leftAt);
  });

  test('when the worker taps again because storage failed', async () => {
    const began = clock.now();
    await checkIn();
    await allSent();
    time.passed += HOUR;
    const leftAt = clock.now();
    engine.status.isOnline = false;
    // Both places that could keep an unsent check-out refuse the write, so the first tap has to
    // fail.
    phone.storage.setFaults(
      ['@offline_sync_queue', '@checkout_needs_review_'].map((matching) => {
        return { store: 'keyValue', operation: 'write', matching, effect: 'fail' };
      }),
    );
    expect(await service.checkOut(null, { decisionTimestampMs: leftAt })).toMatchObject({ success: false });
    phone.storage.setFaults([]);

    time.passed += HOUR;
    // The second tap brings no decision time and comes an hour later. With a check-in at 08:00 and
    // taps at 09:00 and 10:00, the expected answer is 1 hour, not 2: the end of the first tap
    // stands.
    expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: expect.closeTo(1, 2) });
    await expectSettled(began, leftAt);
  });

  test('when its check-in is sent while the check-out waits for a sign-in', async () => {
    const began = clock.now();
    engine.status.isOnline = false;
    await checkIn();
    time.passed += HOUR;
    const leftAt = clock.now();
    await service.checkOut(null, { decisionTimestampMs: leftAt });
    // The queue holds the check-in first and the check-out second. Moving the second out makes the
    // check-in travel alone, and the check-out follows from its own queue.
    const [, checkOutRow] = await offlineDb.getSyncQueueDebug();
    await engine.moveToExpiredTokenQueue([checkOutRow!], { removeFromMainQueue: true });
    await engine.pushChanges();
    await engine.processExpiredTokenQueue();
    await expectSettled(began, leftAt);
  });

  test('when storage had kept nothing of its check-in but the pointer', async () => {
    const began = clock.now();
    engine.status.isOnline = false;
    // Set directly on the service, so there is neither a row nor a queued check-in behind the
    // visit, and the check-out has to supply both.
    service.activeSession = held(began);
    time.passed += HOUR;
    const leftAt = clock.now();
    await service.checkOut(null, { decisionTimestampMs: leftAt });
    await engine.pushChanges();
    time.passed += HOUR;
    // Called after a further hour, before the queue is emptied once more, to show that repeating
    // the work does not double the visit.
    await offlineDb.recoverProcessingItems();
    await expectSettled(began, leftAt);
  });

  test('when it was taken over from the server', async () => {
    const began = clock.now();
    await checkIn();
    await allSent();
    // Leaves the server as the one place that knows the visit. The new process then takes over the
    // entry that has no check-out yet and ends it while offline.
    await offlineDb.clearAllData();
    startProcess();
    engine.status.isOnline = false;
    await service.reconcileWithServer(
      backend()
        .controls.listEntries({ workerId: ION })
        .find((entry) => !entry.checkOut)!,
    );
    time.passed += HOUR;
    const leftAt = clock.now();
    await service.checkOut(null, { decisionTimestampMs: leftAt });
    await expectSettled(began, leftAt);
  });

  test('when the server’s copy has taken the place of its entry', async () => {
    const began = clock.now();
    await checkIn();
    await allSent();
    // The row is written again without its id, so the id known to the held session may not lead to
    // it at check-out.
    const [{ id: _, ...copy }] = await offlineDb.getTimeEntriesByWorker(ION);
    await offlineDb.insertTimeEntry(copy);
    time.passed += HOUR;
    const leftAt = clock.now();
    await service.checkOut(null, { decisionTimestampMs: leftAt });
    await expectSettled(began, leftAt);
  });
});

test('a colleague’s pointer is not this worker’s visit', async () => {
  await activeSessionPointer.write({ ...held(clock.now()), workerId: 'dan', date: '2026-01-01' });
  await service.initialize();
  expect(service.isCheckedIn()).toBe(false);
  // The pointer is ignored and not erased: it still belongs to the other worker.
  expect((await activeSessionPointer.read()).session).toMatchObject({ workerId: 'dan' });
});

// In the second row the third answer comes 2.5 minutes after the first and does not end the visit,
// and neither does the fourth, half a minute later, because the count has begun again. In the last
// row the answers lie an hour apart and still end it, since the visit is old by then.
describe('the server knows no open visit while one is held', () => {
  /** Minutes after the check-in, and whether the visit is still held after each answer. */
  test.each<[string, number[], boolean[]]>([
    ['three answers close together end it', [10, 11, 11.5], [true, true, false]],
    ['answers far apart begin again', [10, 11, 12.5, 13], [true, true, true, true]],
    ['a young visit is never doubted', [1, 2, 3, 4], [true, true, true, true]],
    ['an old one ends after any three', [20, 80, 140], [true, true, false]],
  ])('%s', async (_, minutes, expected) => {
    service.activeSession = held(clock.now());
    // The minutes in the table count from this point, not from the previous answer, so each step
    // sets the time anew.
    const began = time.passed;
    const after: boolean[] = [];
    for (const minute of minutes) {
      time.passed = began + minute * MINUTE;
      await service.reconcileWithServer(null);
      after.push(service.isCheckedIn());
    }
    expect(after).toEqual(expected);
  });

  test('what the phone has not sent yet is waited for', async () => {
    await checkIn();
    time.passed += HOUR;
    // One answer more than the three that would otherwise end a visit, all at an age of one hour;
    // the unsent check-in alone keeps it held.
    for (let answers = 0; answers < 4; answers += 1) await service.reconcileWithServer(null);
    expect(service.isCheckedIn()).toBe(true);
  });
});

test('the server’s open visit is taken over, a finished one is not', async () => {
  // Without a checkOut this is an open visit on another site. The first call adds an end and must
  // change nothing; the second takes it over, with the server's id as localEntryId.
  const entry = { _id: 'server-entry', workerId: ION, projectId: OTHER_SITE, checkIn: clock.now() - HOUR };
  await service.reconcileWithServer({ ...entry, checkOut: clock.now() });
  expect(service.isCheckedIn()).toBe(false);
  await service.reconcileWithServer(entry);
  expect(service.getActiveSession()).toMatchObject({ projectId: OTHER_SITE, localEntryId: 'server-entry' });
});
