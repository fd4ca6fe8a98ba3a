/*
 * Runs the engine's local recording against a real ledger and a simulated backend: double taps,
 * the pause between taps, recovered visits, a missing ledger and the stored session pointer. The
 * port module is imported first because it sets the backend's address before the session store
 * reads it. A fresh engine and a new sign-in precede each test, and time moves through the shared
 * clock offset.
 */
import '../testing/backendAddress';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { OfflineSyncService, replaceOfflineSyncPartners } from '../offlineSyncService';
import { HOUR, ION, SITE, withSyncEngine } from '../testing';

/**
 * Called before the hook below, since hooks run in the order they are registered and signing in
 * needs the backend and an emptied ledger.
 */
const { backend, time, signIn } = withSyncEngine();
/**
 * Kept to be put back before each test: one test replaces it by assignment, which
 * restoreAllMocks() does not undo.
 */
const commitCheckOut = offlineV2Store.commitCheckOut;
let engine: OfflineSyncService;

// The ledger code asks this partner for the project's name.
replaceOfflineSyncPartners({ offlineDb });

beforeEach(async () => {
  engine = new OfflineSyncService();
  Object.assign(offlineV2Store, { commitCheckOut });
  await signIn();
});

async function entries() {
  const database = await offlineV2SqliteClient.getDb();
  return database.all<{ checkIn: number; checkOut: number | null; hours: number | null; day: string }>(
    `SELECT check_in_ts AS checkIn, check_out_ts AS checkOut, hours_worked AS hours, date_key AS day
      FROM time_entries_v2 ORDER BY check_in_ts`,
  );
}

test('a visit is recorded once, however often the worker taps, and reaches the server in its own time', async () => {
  // Minus 600,000 ms: the server's clock is ten minutes behind the phone's.
  const clockOffset = -HOUR / 6;
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(clockOffset);
  const checkIn = clock.now() - 2.5 * HOUR;
  time.passed -= 2.5 * HOUR;
  // Neither tap is awaited before the other starts, so they really compete.
  const taps = [1, 2].map(() => engine.createLocalTimeEntry(ION, SITE));
  expect((await Promise.allSettled(taps)).map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(await engine.isWorkerCheckedIn(ION)).toBe(true);
  const id = await taps[0]!;
  time.passed += 2.5 * HOUR;

  // The default makes an empty ledger fail on the comparison below instead of on reading a field
  // of undefined.
  const [{ checkIn: recorded } = { checkIn: 0 }] = await entries();
  expect(Math.abs(recorded - checkIn)).toBeLessThan(1000);
  const checkOut = recorded + 2.5 * HOUR;
  await engine.updateLocalTimeEntry(id, checkOut);
  await expect(engine.updateLocalTimeEntry(id, checkOut)).rejects.toThrow(
    'Așteaptă 5 secunde înainte de a face check-out din nou',
  );
  time.passed += 6000;
  // Past the pause of five seconds the call succeeds, yet the visit keeps its first departure and
  // its 2.5 hours.
  await engine.updateLocalTimeEntry(id, checkOut + HOUR);
  expect(await entries()).toMatchObject([{ checkOut, hours: 2.5 }]);
  expect(await engine.isWorkerCheckedIn(ION)).toBe(false);

  expect(await engine.pushOfflineV2Outbox()).toMatchObject({ pushed: 2, errors: [] });
  // Both times move by the same ten minutes, so the length of the visit stays.
  expect(backend().controls.listEntries({ workerId: ION })[0]).toMatchObject({
    checkIn: recorded + clockOffset,
    checkOut: checkOut + clockOffset,
  });
});

test('the pause after a check-in is one of its own at the kiosk, and ends when the clock is set back', async () => {
  await engine.createLocalTimeEntry(ION, SITE);
  time.passed += 3000;
  // Three of the five seconds have passed, which leaves two.
  await expect(engine.createLocalTimeEntry(ION, SITE)).rejects.toThrow(/^Așteaptă 2 secunde .* check-in din nou$/);
  await expect(engine.createLocalTimeEntry(` ${ION}`, SITE, null, null, 'kiosk')).resolves.toMatch(/^entry_/);
  await offlineV2Store.clearAllData();
  // The last check-in now lies an hour ahead. A pause measured against it without care would hold
  // the worker up for that hour too.
  time.passed -= HOUR;
  await expect(engine.createLocalTimeEntry(ION, SITE)).resolves.toMatch(/^entry_/);
  // The offset is shared by the tests and no hook resets it.
  time.passed += HOUR;
});

test('two taps that both waited for their turn make one check-in', async () => {
  // Holding the mutex lets both taps queue up before either can record. The second must therefore
  // look again once its turn comes; a check made before the wait would let both through.
  await engine.acquireTimeEntryMutex();
  const taps = [1, 2].map(() => engine.createLocalTimeEntry(ION, SITE));
  engine.releaseTimeEntryMutex();
  expect((await Promise.allSettled(taps)).map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(await entries()).toHaveLength(1);
});

test('a recovered visit is closed also when the first try fails, and none is begun that cannot end', async () => {
  const checkIn = clock.now() - 30 * HOUR;
  const visit = { workerId: ION, projectId: SITE, date: toRomaniaDateKey(checkIn), checkIn, hoursWorked: 1 };
  await expect(engine.createRecoveredEntry({ ...visit, checkOut: checkIn - 1 })).rejects.toThrow(
    'offline_v2_checkout_invalid_timestamp',
  );
  // The times are checked before the check-in is written, so no open visit is left behind.
  expect(await entries()).toEqual([]);

  // The first call rejects, later ones reach the real commit. The entry below is complete only
  // because the commit is tried again.
  const failOnce = jest.fn(commitCheckOut).mockRejectedValueOnce(new Error('database is locked'));
  Object.assign(offlineV2Store, { commitCheckOut: failOnce });
  await engine.createRecoveredEntry({ ...visit, checkOut: checkIn + HOUR });
  expect(await entries()).toEqual([{ checkIn, checkOut: checkIn + HOUR, hours: 1, day: visit.date }]);
});

test('without the ledger that this phone should have, nothing is recorded', async () => {
  // Set on this engine alone, which the next test replaces.
  Object.defineProperty(engine, 'offlineV2Store', { value: null });
  const visit = { workerId: ION, projectId: SITE, date: '2024-07-01', checkIn: 1, checkOut: 2, hoursWorked: 0 };
  const tries = [
    engine.createLocalTimeEntry(ION, SITE),
    engine.createRecoveredEntry(visit),
    engine.updateLocalTimeEntry('entry', 5),
  ];
  for (const tried of tries) await expect(tried).rejects.toThrow('OfflineV2 este activ dar indisponibil local.');
  // The older queue stays empty as well: the visit is refused, not diverted there.
  expect(await offlineDb.getSyncQueueDebug()).toEqual([]);
});

// The base pointer has no date and a check-in of this moment. Each other row changes one field,
// and that alone makes the pointer count for nothing.
test.each([
  ['today, on its own', {}, true],
  ['of another worker', { workerId: 'another' }, false],
  ['of yesterday', { date: '2020-01-01' }, false],
  ['a mirror of the ledger', { offlineV2EntryId: 'entry' }, false],
])('a pointer %s says that the worker is checked in: %s', async (_, change, isCheckedIn) => {
  const session = { workerId: ION, projectId: SITE, projectName: '', checkInTime: clock.now(), ...change };
  await keyValue.setItem('@time_tracking_active_session', JSON.stringify(session));
  expect(await engine.hasActiveSessionFromStoredPointer(ION)).toBe(isCheckedIn);
  // The hooks empty the ledger but not this storage, so a pointer left here would reach the next
  // case.
  await keyValue.removeItem('@time_tracking_active_session');
});
