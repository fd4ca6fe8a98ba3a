/*
 * Checks what a start makes of a work session that an earlier process left behind: whether it goes
 * on, is closed, is split at midnight or is dropped. The service runs on the simulated key-value
 * storage, the local entry database and, in one test, the ledger, while the sync service is a
 * mock. Most tests set the clock, put a snapshot under the main key, start the service and compare
 * its answer with what storage then holds.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import * as authoritySubmit from '@/services/attendanceCore/authoritySubmit';
import { useAuthStore } from '@/store/authStore';
import { type ActiveWorkSession, registerStateRecoveryPartners, StateRecoveryService } from './index';

const KEY = '@active_work_session';
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/** Midnight between 10 and 11 June 2026 in Romania. */
const MIDNIGHT = Date.UTC(2026, 5, 10, 21);
const WITH_LEDGER = 'EXPO_PUBLIC_OFFLINE_V2_ENABLED';

/**
 * The spy on the clock reads this at each call, so a test can still set the time after
 * `beforeEach` has run.
 */
let now = 0;
let service: StateRecoveryService;
const engine = {
  isWorkerCheckedIn: jest.fn<Promise<boolean>, [string]>(),
  updateLocalTimeEntry: jest.fn(),
  createRecoveredEntry: jest.fn(),
  sync: jest.fn(),
};

/**
 * By default a check-in at 10:00 on 10 June, Romanian time, with no sign of life since. The
 * changes are spread last, so they win over each default.
 */
function session(changes: Partial<ActiveWorkSession> = {}): ActiveWorkSession {
  const checkInTime = changes.checkInTime ?? MIDNIGHT - 14 * HOUR;
  return {
    workerId: 'ana',
    projectId: 'site',
    date: '2026-06-10',
    checkInTime,
    lastKnownTime: checkInTime,
    lastLatitude: 44.43,
    lastLongitude: 26.1,
    cumulativeSteps: 0,
    status: 'active',
    ...changes,
  };
}

/** What the next start of the application finds. */
function restart() {
  // Only the service object is replaced. Storage and database stay as they are, as after a killed
  // process.
  service.destroy();
  service = new StateRecoveryService();
  return service.initialize();
}

/**
 * Values go in as JSON, so even the plain text `x` is stored as valid JSON that is simply no
 * snapshot.
 */
const store = (key: string, value: unknown) => keyValue.setItem(key, JSON.stringify(value));
const stored = async () => JSON.parse((await keyValue.getItem(KEY)) ?? 'null');

beforeEach(async () => {
  // The ledger is off unless a test turns it on, so the older records are what a start searches.
  process.env[WITH_LEDGER] = 'off';
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  jest.spyOn(clock, 'now').mockImplementation(() => now);
  await keyValue.multiRemove(await keyValue.getAllKeys());
  await offlineDb.initialize();
  await offlineDb.clearAllData();
  useAuthStore.setState({ workerId: 'ana', user: { companyId: 'firm', workerId: 'ana' } as never });
  engine.isWorkerCheckedIn.mockReset().mockResolvedValue(true);
  engine.updateLocalTimeEntry.mockReset().mockResolvedValue(undefined);
  engine.sync.mockReset().mockResolvedValue({ success: true });
  // Writes a real row instead of only noting the call, so that a later start can find the entry by
  // its check-in and tests can count the rows.
  engine.createRecoveredEntry.mockReset().mockImplementation(async (entry) =>
    offlineDb.insertTimeEntry({
      worker_id: entry.workerId,
      project_id: entry.projectId,
      date: entry.checkIn,
      check_in: entry.checkIn,
      check_out: entry.checkOut,
      synced: 0,
      created_at: now,
    }),
  );
  registerStateRecoveryPartners(() => ({ offlineSyncService: engine }));
  service = new StateRecoveryService();
});

afterEach(() => {
  service.destroy();
  // A fault left in place would also hit the storage calls of the next test's setup.
  phone.storage.setFaults([]);
});

afterAll(() => offlineV2SqliteClient.destroy());

// Each row gives the moment of the start, the changes to the snapshot and the expected result. In
// the first, check-in is 12:00 on 10 June and the last sign of life lies three hours after the
// start; the estimate is 48 hours after check-in, before both. In the third, the session was last
// seen after 30 seconds, yet the estimate is a full minute after check-in. In the fourth, 10:00 to
// 12:00 gives the 2 hours.
test.each<[string, number, Partial<ActiveWorkSession>, object]>([
  [
    'two days old',
    MIDNIGHT + 37 * HOUR,
    { checkInTime: MIDNIGHT - 12 * HOUR, lastKnownTime: MIDNIGHT + 40 * HOUR },
    { recovered: true, method: 'auto', estimatedCheckOut: MIDNIGHT + 36 * HOUR, startupDisposition: 'resolved_active' },
  ],
  [
    'silent for half an hour',
    MIDNIGHT - 8 * HOUR,
    { lastKnownTime: MIDNIGHT - 8.5 * HOUR },
    { recovered: false, method: null, estimatedCheckOut: 0, startupDisposition: 'resolved_active' },
  ],
  [
    'silent since half a minute after its check-in',
    MIDNIGHT - 8 * HOUR,
    { lastKnownTime: MIDNIGHT - 14 * HOUR + 30_000 },
    { recovered: false, method: null, estimatedCheckOut: MIDNIGHT - 14 * HOUR + MINUTE },
  ],
  [
    'of yesterday morning',
    MIDNIGHT + 8 * HOUR,
    { lastKnownTime: MIDNIGHT - 12 * HOUR },
    { recovered: true, method: 'auto', estimatedCheckOut: MIDNIGHT - 12 * HOUR, estimatedHoursWorked: 2 },
  ],
])('a session %s', async (_, instant, changes, expected) => {
  now = instant;
  await store(KEY, session(changes));
  expect(await service.initialize()).toMatchObject(expected);
  // A recovered session leaves storage; one that is not recovered must stay there unchanged.
  expect(await stored()).toEqual((expected as { recovered: boolean }).recovered ? null : session(changes));
});

test('the third start of a day closes a session that nobody resumes', async () => {
  // At 16:00 on the day of the check-in the date alone closes nothing, so the number of starts
  // decides.
  now = MIDNIGHT - 8 * HOUR;
  await store(KEY, session());
  const methods = [];
  for (let start = 0; start < 3; start += 1) methods.push((await restart()).method);
  expect(methods).toEqual([null, null, 'auto']);
  // The count goes with the session; otherwise the next session would begin with used-up attempts.
  expect(await keyValue.getItem('@recovery_attempt_count')).toBeNull();
});

test('a night shift is recorded as two days, each once, however often recording fails', async () => {
  // From 20:00 to 03:00, seven hours. The first day ends one millisecond before midnight, so the
  // total is 7 hours less `1 / HOUR`, which is that millisecond in hours.
  const shift = { checkInTime: MIDNIGHT - 4 * HOUR, lastKnownTime: MIDNIGHT + 3 * HOUR };
  now = MIDNIGHT + 9 * HOUR;
  await store(KEY, session(shift));
  // Queued answers are used up in order: the first entry is written as usual and the second is
  // refused. Without this line the refusal would hit the first entry.
  engine.createRecoveredEntry.mockImplementationOnce(engine.createRecoveredEntry.getMockImplementation()!);
  engine.createRecoveredEntry.mockRejectedValueOnce(new Error('busy'));
  expect(await service.initialize()).toMatchObject({
    method: 'auto_split',
    estimatedHoursWorked: 7 - 1 / HOUR,
    splitDetails: {
      firstDayEntry: { date: '2026-06-10', checkOut: MIDNIGHT - 1 },
      secondDayEntry: { date: '2026-06-11', checkIn: MIDNIGHT, hoursWorked: 3 },
    },
  });
  // With one half unrecorded the snapshot has to stay, since the next start needs it to add the
  // rest.
  expect(await stored()).toMatchObject({ status: 'active' });

  // The later starts may add only the missing day. The entry already there is not to be written
  // twice, and the snapshot goes once both exist.
  for (let start = 0; start < 2; start += 1) await restart();
  expect(offlineDb.timeEntriesCache.map(({ check_in }) => check_in)).toEqual([MIDNIGHT - 4 * HOUR, MIDNIGHT]);
  expect(await stored()).toBeNull();
});

test('a visit that the ledger holds open is never recorded beside it', async () => {
  process.env[WITH_LEDGER] = 'on';
  now = MIDNIGHT + 9 * HOUR;
  // Half a minute before midnight, so at the start the visit is of the previous day. No snapshot
  // is stored: the session can only come from the ledger.
  const checkInTime = MIDNIGHT - 30_000;
  await offlineV2Store.commitCheckIn({
    companyId: 'firm',
    workerId: 'ana',
    projectId: 'site',
    projectName: 'Site',
    checkInTs: checkInTime,
    dateKey: '2026-06-10',
    operationId: 'op_checkin_1',
    idempotencyKey: 'key-1',
    sessionGeneration: 1,
    payload: {},
  });
  expect(await service.initialize()).toMatchObject({ recovered: false, session: { checkInTime, workerId: 'ana' } });
  expect(engine.createRecoveredEntry).not.toHaveBeenCalled();
});

describe('a worker who closes the session by hand', () => {
  const closeByHand = async () => {
    const open = session({ localEntryId: 'entry' });
    await store(KEY, open);
    await service.manualRecoverSession(open, now);
    // The status is read from the very object that was handed in, so a failed closing must leave
    // that object active too, not just the stored copy.
    return { isClosed: (await stored()) === null, status: open.status };
  };
  const CLOSED = { isClosed: true, status: 'recovered' };
  const OPEN = { isClosed: false, status: 'active' };

  test.each([
    [false, CLOSED],
    [true, CLOSED],
  ])('checked in: %s', async (isCheckedIn, expected) => {
    engine.isWorkerCheckedIn.mockResolvedValue(isCheckedIn);
    expect(await closeByHand()).toEqual(expected);
    // Only a worker who is still checked in has a local entry to check out. The position is passed
    // as one text, latitude first.
    if (isCheckedIn) {
      expect(engine.updateLocalTimeEntry).toHaveBeenCalledWith('entry', now, '44.43,26.1', 'Recovered from crash');
    }
  });

  test.each<[string, () => void]>([
    ['the check-out fails', () => engine.updateLocalTimeEntry.mockRejectedValue(new Error('locked'))],
    ['the sync fails', () => engine.sync.mockRejectedValue(new Error('broken'))],
    [
      'the native core refuses',
      () => {
        // Both answers hold for one call only, so the refusal does not reach later tests.
        jest.spyOn(authoritySubmit, 'isMobileNativeAttendanceAuthorityActive').mockReturnValueOnce(true);
        const refusal = { accepted: false, operationId: 'op' };
        jest.spyOn(authoritySubmit, 'submitNativeAuthorityCheckOut').mockResolvedValueOnce(refusal as never);
      },
    ],
  ])('is still checked in when %s', async (_, prepare) => {
    prepare();
    expect(await closeByHand()).toEqual(OPEN);
  });
});

test.each<[string, Record<string, unknown>, unknown]>([
  ['a whole temporary copy behind a broken one', { [KEY]: 'x', [`${KEY}_temp`]: session() }, session()],
  ['a whole backup', { [`${KEY}_temp`]: { ...session(), date: ' ' }, [`${KEY}_backup`]: session() }, session()],
  ["another worker's", { [KEY]: session({ workerId: 'ion' }) }, null],
  ["the native core's own", { [KEY]: session({ workerId: 'native_attendance_core' }) }, null],
  ['none of the known states', { [KEY]: { ...session(), status: 'open' } }, null],
])('a start that finds %s', async (_, copies, expected) => {
  // The start falls on the moment of the check-in, so a sound snapshot is neither old nor silent
  // and must come back as it was.
  now = MIDNIGHT - 14 * HOUR;
  for (const [key, value] of Object.entries(copies)) await store(key, value);
  // `toEqual` ignores keys that are undefined, such as the clock offset which parsing adds.
  expect((await service.initialize()).session).toEqual(expected);
  expect(await stored()).toEqual(expected);
  // A copy is either moved to the main key or removed as unusable, so no companion key may be
  // left.
  expect((await keyValue.getAllKeys()).filter((key) => key.startsWith(`${KEY}_`))).toEqual([]);
});

test('a snapshot that cannot be read now is there at the next start', async () => {
  now = MIDNIGHT - 14 * HOUR;
  await store(KEY, session());
  // Fails a single read. A text that could not be read is skipped, not removed, which lets the
  // second start find it.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: KEY, times: 1, effect: 'fail' }]);
  await service.initialize();
  expect((await restart()).session).toEqual(session());
});

test('an ended session does not come back with a save that was under way', async () => {
  now = MIDNIGHT - 14 * HOUR;
  // Latitude 91 is out of range and becomes 0, while the valid longitude is kept.
  await service.startSession('ana', 'site', 'Site', 91, 26, null, null, 'entry');
  expect(await stored()).toMatchObject({ lastLatitude: 0, lastLongitude: 26, offlineV2EntryId: 'entry' });
  await expect(service.startSession('ana', 'other', 'Other')).rejects.toThrow(
    'recovery_mirror_active_session_conflict',
  );
  // The same entry id makes this the running session: name and position are updated, but the
  // project stays `site`. The call before it, without an id, was refused as a conflict.
  await service.startSession('ana', 'other', 'New name', 44, 26, null, null, 'entry');
  expect(service.getCurrentSession()).toMatchObject({ projectId: 'site', projectName: 'New name', lastLatitude: 44 });

  // Deliberately not awaited, so that the ending begins while this save is under way. Removal has
  // to come after it in the queue.
  const saving = service.updateSession(44.5, 26.5, 7);
  await service.endSession();
  await saving;
  expect(await stored()).toBeNull();
});

test('an open entry of earlier versions becomes the session, unless there are two', async () => {
  now = MIDNIGHT - 10 * HOUR;
  const entry = { worker_id: 'ana', project_id: 'site', date: now, check_in: now, synced: 0, created_at: now } as const;
  // Longitude 181 is out of range and becomes 0; the latitude beside it is still used.
  await offlineDb.insertTimeEntry({ ...entry, id: 'one', location: '44.43,181' });
  expect((await service.initialize()).session).toEqual(
    session({ checkInTime: now, localEntryId: 'one', lastLongitude: 0 }),
  );
  // Without the snapshot the next start has to go by the entries again, and with two open ones it
  // picks neither.
  await keyValue.removeItem(KEY);
  await offlineDb.insertTimeEntry({ ...entry, id: 'two' });
  expect(await restart()).toMatchObject({
    session: null,
    startupDisposition: 'resolved_none',
  });
});

test('a save that comes while the session is discarded does not bring it back', async () => {
  now = MIDNIGHT - 14 * HOUR;
  await service.startSession('ana', 'site', 'Bloc A');
  // Here the removal is asked for first and the save follows in the same turn, the reverse of the
  // order tested with `endSession`.
  await Promise.all([service.discardRecovery(), service.updateSession(44.43, 26.1, 10)]);
  expect(await stored()).toBeNull();
});
