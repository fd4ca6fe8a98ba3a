/*
 * Runs the headless sync task with the engine's methods replaced and checks the one report that
 * the native core gets for each named run. The table goes through what the native outbox, the
 * network, the sync and the count of pending work may answer. Later tests cover runs that break
 * off, runs without a name and an agent that hangs. One test puts the real reading of the native
 * outbox back and works on the real local database.
 */
import '@simulator/testing/coreOnBoard';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { withNativeAttendance, work } from '@/services/offlineSync/nativeRoad/testing';
import { type NativeMaterializationResult, offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { runAttendanceCoreSyncHeadlessTask } from './backgroundSyncTask';
import { replaceAttendanceCorePartners } from './partners';
import { onBoard } from './testing';

const current = withNativeAttendance();
const completeBackgroundSyncRun = jest.fn();
const run = () => runAttendanceCoreSyncHeadlessTask({ workId: 'run-1' });
/**
 * Exactly one call is expected. A null message stands for success, and any text for a request to
 * run again.
 */
const report = (errorMessage: string | null) => [
  [{ workId: 'run-1', status: errorMessage === null ? 'success' : 'retry', errorMessage }],
];

const NOTHING_TO_COMMIT: NativeMaterializationResult = {
  pushed: 0,
  errors: [],
  deferred: false,
  deferredReason: null,
  rowResults: [],
};
const DEFERRED = { ...NOTHING_TO_COMMIT, deferred: true, deferredReason: 'deferred_to_startup_recovery' };
/**
 * Two events of the native core have just been recorded locally and are still to be sent.
 */
const COMMITTED = { ...NOTHING_TO_COMMIT, pushed: 2 };
const SENT = { success: true, errors: [] as string[] };
const refused = (error: string) => ({ success: false, errors: [error] });

/** An engine in which only the members named here do nothing of their own. */
function useEngine({ native = NOTHING_TO_COMMIT, isOnline = true, sync = SENT, left = 0, isUpToDate = false }) {
  // criticalPendingCount stays at 9 throughout, so a task that went by it instead of the retryable
  // count would not report success.
  const engine = {
    initialize: jest.fn(async () => undefined),
    materializeAttendanceCoreOutboxToLocal: jest.fn(async () => native),
    refreshNetworkStatus: jest.fn(async () => isOnline),
    isUpToDate: async () => isUpToDate,
    sync: jest.fn(async (_options: object) => sync),
    refreshPendingStatus: jest.fn(async () => ({ retryableCriticalPendingCount: left, criticalPendingCount: 9 })),
  };
  // Overwrites the methods on the shared service object itself, so the task meets them without
  // being handed an engine.
  Object.assign(offlineSyncService, engine);
  return engine;
}

/**
 * Copied at load, before a test replaces anything; beforeEach restores from it.
 */
const original = { ...offlineSyncService };

beforeEach(() => {
  Object.assign(offlineSyncService, original);
  completeBackgroundSyncRun.mockReset();
  // Catches the report to the core in the mock, which is reset for each test.
  onBoard.replaced = { completeBackgroundSyncRun };
  jest.spyOn(console, 'error').mockImplementation();
});

/**
 * A row that was not pushed. Only a message on it makes the run wait; a null one does not.
 */
const row = (errorMessage: string | null) => ({ pushed: false, errorCode: null, errorMessage }) as never;

// Each row holds the name, the engine's answers, the expected message and the number of syncs. A
// sync already at work is forgiven only when nothing new was committed, as it may have started
// before the new rows came. New attendance also overrides isUpToDate and turns being offline into
// a retry. A deferred scan counts only where no sync succeeds, and supplies the message when the
// sync gives none.
test.each<[string, Parameters<typeof useEngine>[0], string | null, number]>([
  ['all is sent', {}, null, 1],
  ['critical work is left', { left: 1 }, 'critical_attendance_backlog_remaining', 1],
  ['the count makes no sense', { left: Number.NaN }, null, 1],
  ['the open application has just sent all', { isUpToDate: true }, null, 0],
  ['new attendance right after a pass', { isUpToDate: true, native: COMMITTED }, null, 1],
  ['offline with nothing new', { isOnline: false }, null, 0],
  ['offline with new attendance', { isOnline: false, native: COMMITTED }, 'offline_after_native_materialization', 0],
  ['a sync that fails', { sync: refused('No internet connection') }, 'No internet connection', 1],
  ['a sync that fails without a word', { sync: refused('') }, 'background_sync_failed', 1],
  ['another sync at work', { sync: refused('Sync already in progress') }, null, 1],
  [
    'another sync at work that may not know the new attendance',
    { sync: refused('Sync already in progress'), native: COMMITTED },
    'Sync already in progress',
    1,
  ],
  ['a native row that cannot be recorded', { native: { ...COMMITTED, errors: ['first', 'second'] } }, 'first', 1],
  [
    'a native row that has to wait',
    { native: { ...NOTHING_TO_COMMIT, rowResults: [row(null), row('not yet')] } },
    'not yet',
    1,
  ],
  [
    'a native row that has to wait, offline',
    { native: { ...NOTHING_TO_COMMIT, rowResults: [row('not yet')] }, isOnline: false },
    'not yet',
    0,
  ],
  ['a scan of the start at work, offline', { native: DEFERRED, isOnline: false }, 'deferred_to_startup_recovery', 0],
  ['a scan of the start at work, online', { native: DEFERRED }, null, 1],
  [
    'a scan of the start at work and a sync that fails without a word',
    { native: DEFERRED, sync: refused('') },
    'deferred_to_startup_recovery',
    1,
  ],
])('%s', async (_, answers, errorMessage, syncs) => {
  const engine = useEngine(answers);
  await run();
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report(errorMessage));
  // Tells a run that skipped the sync from one whose sync went well, since both can report
  // success.
  expect(engine.sync).toHaveBeenCalledTimes(syncs);
});

test('a run that breaks off tells the core and the phone, without the secrets of the failure', async () => {
  const failure = new Error('refused: sessionToken=abc123');
  useEngine({}).sync.mockRejectedValue(failure);
  // The same error object has to come out, so the phone sees the run fail, while the report to the
  // core carries the text with the token blanked.
  await expect(run()).rejects.toBe(failure);
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report('refused: sessionToken=[REDACTED]'));
});

test('a run without a name does its work and answers to nobody', async () => {
  const engine = useEngine({});
  // A number is no usable name, so nobody can be told of the outcome, though the work is still
  // done.
  await runAttendanceCoreSyncHeadlessTask({ workId: 7 });
  engine.initialize.mockRejectedValue(new Error('no start'));
  await expect(runAttendanceCoreSyncHeadlessTask({})).rejects.toThrow('no start');
  // The one sync belongs to the first run; the second broke off in initialize.
  expect(engine.sync).toHaveBeenCalledTimes(1);
  expect(completeBackgroundSyncRun).not.toHaveBeenCalled();
});

test('pending work that cannot be counted is no success', async () => {
  // The sync itself went well here; not knowing what is left is enough to ask for another run.
  useEngine({}).refreshPendingStatus.mockRejectedValue(new Error('locked'));
  await run();
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report('attendance_delivery_status_unavailable'));
});

test('a working day of the native core is recorded, and asks for another run until the server has it', async () => {
  work(current.phone);
  const engine = useEngine({});
  const { materializeAttendanceCoreOutboxToLocal } = original;
  // Has to follow useEngine, which had replaced this method as well. The sync stays a mock, so the
  // rows are recorded for real but not sent.
  Object.assign(offlineSyncService, { materializeAttendanceCoreOutboxToLocal });
  const database = await offlineV2SqliteClient.getDb();
  // Counts the real outbox each time it is asked, so the report follows what the sync has done to
  // the rows.
  engine.refreshPendingStatus.mockImplementation(async () => {
    const pending = await database.first<{ rows: number }>(
      "SELECT count(*) AS rows FROM outbox_v2 WHERE state <> 'done'",
    );
    return { retryableCriticalPendingCount: pending!.rows, criticalPendingCount: 0 };
  });

  await run();
  // Both rows are still open because the mocked sync touches nothing, hence the request for
  // another run.
  expect(await database.all('SELECT event_type FROM outbox_v2')).toHaveLength(2);
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report('critical_attendance_backlog_remaining'));

  // The first report is cleared away, so that the second run is checked for exactly one of its
  // own.
  completeBackgroundSyncRun.mockClear();
  // Stands for a server that has taken everything: the rows are done before the task counts what
  // is left.
  engine.sync.mockImplementation(async () => {
    await database.run("UPDATE outbox_v2 SET state = 'done'");
    return SENT;
  });
  await run();
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report(null));
});

test('an agent whose wake never ends holds the attendance back for ten seconds only', async () => {
  // The promise never settles, so only a time limit in the task can get the run past it.
  const wake = jest.fn().mockReturnValueOnce(new Promise(() => undefined));
  replaceAttendanceCorePartners({ handleMobileAgentRelease1Wake: wake });
  // The real function is kept before the spy takes its place; otherwise the mock would call
  // itself.
  const { setTimeout } = clock;
  // Only a timer of exactly ten seconds fires at once, and others keep their length. The test thus
  // need not wait, and it would hang if the limit were another.
  const timers = jest.spyOn(clock, 'setTimeout').mockImplementation((go, ms) => setTimeout(go, ms === 10_000 ? 0 : ms));
  useEngine({});
  await run();
  // Put back before the expectations, so that a failing one does not leave the shortened timer to
  // later tests.
  timers.mockRestore();
  expect(wake).toHaveBeenCalledTimes(1);
  expect(completeBackgroundSyncRun.mock.calls).toEqual(report(null));
});
