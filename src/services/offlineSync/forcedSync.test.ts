/*
 * Checks the forced synchronisation, the retry of failed work and the summary that a sign-out
 * gets, on a simulated phone. Before each test the storage faults are lifted, the database and two
 * stored lists are emptied, and a new engine is made for a signed-in worker. Where the sending
 * itself does not matter, the engine's sync is replaced by a stub, so that just the steps around
 * it run. The summary tests put rows into the different stores and compare the counts that come
 * out.
 */
import './testing/backendAddress';
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { OfflineSyncService, replaceOfflineSyncPartners } from './offlineSyncService';
import type { SyncResult } from './syncResult';
import { ANDREI, COMPANY, HOUR, ION, outboxRows, recordVisit, SITE, withSyncEngine } from './testing';

const { signIn } = withSyncEngine();
const SENT: SyncResult = { success: true, pushed: 1, pulled: 0, activitySynced: 0, errors: [] };
/**
 * Taken at load time, before a test spies on the clock: a mock that called clock.setTimeout would
 * call itself without end.
 */
const { setTimeout: setTimer } = clock;
let engine: OfflineSyncService;

replaceOfflineSyncPartners({ offlineDb });

beforeEach(async () => {
  // Comes first, because a read fault left by an earlier test would also hit the clearing below.
  phone.storage.setFaults([]);
  engine = new OfflineSyncService();
  await offlineDb.clearAllData();
  await keyValue.multiRemove(['@time_tracking_active_session', '@sync_queue_dead_letter_v1']);
  await signIn();
});

/**
 * The visit has no check-out, so it also stays open in the ledger after its last outbox row became
 * a dead letter.
 */
async function giveUpVisit(): Promise<void> {
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  const { outboxId } = (await outboxRows()).at(-1)!;
  await offlineV2Store.moveOutboxToDeadLetter({ outboxId, reasonCode: 'max_retries_exceeded', reasonMessage: 'lost' });
}

test('three taps synchronise once, and what was given up gets another chance before', async () => {
  await giveUpVisit();
  // Only an online engine replays dead letters before it sends.
  engine.status.isOnline = true;
  const states: string[] = [];
  const sync = jest.fn(async () => {
    // The states are noted at the moment of sending: "pending" proves that the replay was over by
    // then.
    states.push(...(await outboxRows()).map(({ state }) => state));
    return SENT;
  });
  Object.assign(engine, { sync });
  expect(await Promise.all([1, 2, 3].map(() => engine.forceSync()))).toEqual([SENT, SENT, SENT]);
  expect(states).toEqual(['pending']);
  // One call for three taps, since the second and third get the promise kept in forceSyncInFlight.
  expect(sync.mock.calls).toEqual([[{ forceReplay: true }]]);
  expect(engine.forceSyncInFlight).toBeNull();
});

test('a run that never ends is told as a failure', async () => {
  // Shortens just the limit of the forced sync, from 60 seconds to 50 milliseconds. Other delays
  // keep their length.
  jest
    .spyOn(clock, 'setTimeout')
    .mockImplementation((run, delayMs) => setTimer(run, delayMs === 60_000 ? 50 : delayMs));
  Object.assign(engine, { sync: () => new Promise(() => undefined) });
  expect(await engine.forceSync()).toMatchObject({ success: false, errors: ['manual_force_sync_timeout'] });
  expect(engine.status.lastError).toBe('manual_force_sync_timeout');
});

test('without a network, failed work is at least made ready', async () => {
  await giveUpVisit();
  await engine.retryFailed();
  expect(await outboxRows()).toMatchObject([{ state: 'pending' }]);
  // Offline, retryFailed counts anew only when the replay brought something back, here one row.
  expect(engine.status.pendingCount).toBe(1);
});

describe('what a sign-out learns', () => {
  const nothing = {
    legacyCritical: 0,
    expiredCritical: 0,
    offlineV2Critical: 0,
    offlineV2DeadLetter: 0,
    offlineV2NeedsReview: 0,
    totalCritical: 0,
    hasCritical: false,
    complete: true,
  };

  test('everything critical of everybody in the older queue, and of this worker in the ledger', async () => {
    expect(await engine.getCriticalUnsyncedSummary(ION)).toEqual(nothing);
    await recordVisit({ checkIn: clock.now() - 3 * HOUR, checkOut: clock.now() - 2 * HOUR });
    const { outboxId } = (await outboxRows()).at(-1)!;
    await offlineV2Store.moveOutboxToDeadLetter({ outboxId, reasonCode: 'refused', reasonMessage: 'refused' });
    await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
    await recordVisit({ workerId: ANDREI, checkIn: clock.now() - HOUR, checkOut: null });
    for (const table of ['device_telemetry', 'daily_logs']) {
      await offlineDb.queueSyncOperation('create', table, table, { company_id: COMPANY, worker_id: ANDREI });
    }
    // The older queue is counted without asking for the worker, so Andrei's one critical row is in
    // it, and his ledger visit is not in the 4. Those 4 include the dead letter, and the open
    // visit on top of its own row. The total is 1 + 4 = 5.
    expect(await engine.getCriticalUnsyncedSummary(ION)).toEqual({
      ...nothing,
      legacyCritical: 1,
      offlineV2Critical: 4,
      offlineV2DeadLetter: 1,
      offlineV2NeedsReview: 1,
      totalCritical: 5,
      hasCritical: true,
    });
  });

  test('a pointer to a visit that is nowhere else', async () => {
    const session = { workerId: ION, projectId: SITE, checkInTime: clock.now(), offlineV2EntryId: 'gone' };
    await keyValue.setItem('@time_tracking_active_session', JSON.stringify(session));
    expect(await engine.getCriticalUnsyncedSummary(ION)).toMatchObject({ totalCritical: 1, complete: true });
  });

  test('what the native core still has to hand over, which the ledger has to know again', async () => {
    const list = jest.spyOn(attendanceCoreModule, 'listUnresolvedAttendanceOutbox').mockResolvedValue([{} as never]);
    // The row is an empty object and still counts, as native rows are counted without a look
    // inside.
    expect(await engine.getCriticalUnsyncedSummary(ION)).toMatchObject({ totalCritical: 1, complete: true });
    list.mockRestore();
  });

  test.each([
    ['the ledger', { store: 'databases' }, { hasCritical: true, totalCritical: 1, offlineV2Critical: 0 }],
    ['the expired-token queue', { store: 'keyValue', matching: 'expired_token' }, { hasCritical: false }],
  ] as const)('that %s could not be read', async (_, fault, expected) => {
    // An unreadable ledger adds one to the total while its own count stays 0. An unreadable
    // expired-token queue adds nothing, and only "complete" tells of it.
    phone.storage.setFaults([{ operation: 'read', effect: 'fail', ...fault }]);
    expect(await engine.getCriticalUnsyncedSummary(ION)).toMatchObject({ ...expected, complete: false });
  });
});
