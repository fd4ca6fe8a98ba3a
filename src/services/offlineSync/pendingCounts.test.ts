/*
 * Checks the counts of waiting work against a simulated phone, its real ledger and the legacy
 * queue. Before each test the storage faults are lifted, the legacy database is emptied, and a
 * worker signs in on a new engine. The tests then record visits or queue rows, ask for a recount
 * and read the status, some of them replacing one engine member to make it slow or failing. The
 * table at the end tests the capacity levels alone, without an engine.
 */
import './testing/backendAddress';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { resolveOfflineCapacityWarning } from './capacityWarning';
import { OfflineSyncService, replaceOfflineSyncPartners } from './offlineSyncService';
import { ANDREI, COMPANY, HOUR, ION, recordVisit, withSyncEngine } from './testing';

const { signIn } = withSyncEngine();
let engine: OfflineSyncService;

replaceOfflineSyncPartners({ offlineDb });

beforeEach(async () => {
  // Has to come first: a fault left by an earlier test would otherwise strike the clearing and the
  // sign-in below.
  phone.storage.setFaults([]);
  engine = new OfflineSyncService();
  await offlineDb.clearAllData();
  await signIn();
});

test('a phone on which nothing waits says so', async () => {
  await engine.updatePendingCounts();
  const { offlineCapacityBudget, ...status } = engine.getStatus();
  // Picks the counters by the ending of their name, so a counter added later is covered too, and a
  // failure lists the ones that are not zero.
  expect(Object.entries(status).filter(([name, value]) => name.endsWith('Count') && value !== 0)).toEqual([]);
  expect(offlineCapacityBudget).toMatchObject({ outboxDepth: 0, retryHeat: 0, warningLevel: 'ok', warningCodes: [] });
});

test("the worker's own work is counted apart from that of others", async () => {
  await recordVisit({ checkIn: clock.now() - 3 * HOUR, checkOut: clock.now() - HOUR });
  await recordVisit({ workerId: ANDREI, checkIn: clock.now() - HOUR, checkOut: null });
  const database = await offlineV2SqliteClient.getDb();
  // Touches the rows of both workers. The signed-in worker's two rows get 3 and 2 retries, an
  // average of 2.5.
  await database.run(`UPDATE outbox_v2 SET retry_count = CASE event_type WHEN 'checkout_update' THEN 3 ELSE 2 END`);
  await database.run(`UPDATE outbox_v2 SET state = 'retrying', last_error_code = 'upgrade_required'`);
  for (const [table, worker_id] of [
    ['daily_logs', ION],
    ['device_telemetry', ION],
    ['time_entries', ANDREI],
  ] as const) {
    await offlineDb.queueSyncOperation('create', table, table, { company_id: COMPANY, worker_id });
  }
  const [log, telemetry] = await offlineDb.getSyncQueueDebug();
  // Three failures for the first row and one for the second give 4 legacy retries. With 2.5 × 2 =
  // 5 from the ledger that makes 9 over 4 rows, the retryHeat of 2.25 expected below.
  for (let n = 0; n < 3; n += 1) await offlineDb.markSyncItemFailed(log!.id, 'refused');
  await offlineDb.markSyncItemFailed(telemetry!.id, 'refused');

  await engine.updatePendingCounts();
  // The preserved rows are one legacy row, one outbox row and one open entry of the other worker.
  // Of the two failed legacy rows one is critical, which with two ledger rows makes 3.
  expect(engine.getStatus()).toMatchObject({
    pendingCount: 2,
    failedCount: 2,
    waitingForUpdateCount: 2,
    criticalPendingCount: 3,
    retryableCriticalPendingCount: 3,
    foreignWorkerSyncQueueCount: 1,
    foreignWorkerOfflineV2OutboxCount: 1,
    foreignWorkerPreservedRowsCount: 3,
    offlineCapacityBudget: { outboxDepth: 4, legacyDepth: 2, offlineV2Depth: 2, retryHeat: 2.25 },
  });
});

test('who comes by every few seconds has it counted anew only when something can have changed', async () => {
  // The number of calls shows whether a recount took place; the pending count alone would look the
  // same either way.
  const read = jest.spyOn(engine.offlineV2Store!, 'getOutboxCountsForWorker');
  const comeBy = async () => {
    await engine.materializeAttendanceCoreOutboxToLocal();
    return [engine.getStatus().pendingCount, read.mock.calls.length];
  };
  expect([await comeBy(), await comeBy()]).toEqual([
    [0, 1],
    [0, 1],
  ]);
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  expect([await comeBy(), await comeBy()]).toEqual([
    [1, 2],
    [1, 2],
  ]);
  // Exactly the limit, which already counts as too old. The clock stands still from here on, so
  // the recount after this one is owed to the queued row and not to age.
  jest.spyOn(clock, 'monotonic').mockReturnValue(clock.monotonic() + 60_000);
  expect(await comeBy()).toEqual([1, 3]);
  await offlineDb.queueSyncOperation('create', 'daily_logs', 'log', { company_id: COMPANY, worker_id: ION });
  expect(await comeBy()).toEqual([2, 4]);
});

test('samples that were sent after the end of their pass leave the banner at once', async () => {
  const waiting = jest.spyOn(offlineDb, 'countUnsyncedActivitySamples');
  const shown: number[] = [];
  engine.subscribe(({ activitySamplesPending }) => shown.push(activitySamplesPending));
  for (const count of [3, 3, 0]) {
    waiting.mockResolvedValue(count);
    await engine.refreshActivitySamplesPendingCount();
  }
  // The first 0 arrives with the subscription itself. The second 3 changes nothing and is not
  // announced.
  expect(shown).toEqual([0, 3, 0]);
});

test('a native core that does not answer may hold attendance', async () => {
  // Replaced on the instance, so the other engines keep their own. The failed listing counts as
  // one row and lifts the level from ok to warning.
  Object.assign(engine, { getNativeAttendanceOutboxRows: () => Promise.reject(new Error('silent')) });
  await engine.updatePendingCounts();
  expect(engine.getStatus()).toMatchObject({
    pendingCount: 1,
    criticalPendingCount: 1,
    retryableCriticalPendingCount: 1,
    offlineCapacityBudget: { outboxDepth: 1, warningLevel: 'warning', warningCodes: ['native_outbox_read_failed'] },
  });
});

test('unsent attendance does not vanish from the counts when the ledger cannot be read', async () => {
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  await engine.updatePendingCounts();
  // Set only after a good recount, so that there is a known 1 to keep. A recount that took the
  // unreadable ledger for an empty one would show 0.
  phone.storage.setFaults([{ store: 'databases', operation: 'read', effect: 'fail' }]);
  await engine.updatePendingCounts();
  expect(engine.getStatus()).toMatchObject({ pendingCount: 1, criticalPendingCount: 1 });
});

test('a recount that a later one has overtaken changes nothing', async () => {
  let answer = (): void => undefined;
  const slow = new Promise<never[]>((resolve) => {
    // The promise runs this function at once, so answer is the real release before anyone can call
    // it.
    answer = () => resolve([]);
  });
  const { getNativeAttendanceOutboxRows } = engine;
  const readSlowly = jest.fn(() => slow);
  Object.assign(engine, { getNativeAttendanceOutboxRows: readSlowly });
  const overtaken = engine.updatePendingCounts();
  // By now the first recount has read the ledger, still without the visit, and hangs in the native
  // listing. Recording the visit earlier would let it find 1 as well, and the test would prove
  // nothing.
  await until(() => expect(readSlowly).toHaveBeenCalled());
  Object.assign(engine, { getNativeAttendanceOutboxRows });
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  await engine.updatePendingCounts();
  answer();
  await overtaken;
  expect(engine.status.pendingCount).toBe(1);
});

/**
 * Just calm enough for ok, as the first row of the table confirms. Each further row changes one or
 * two measures, so its codes come from those alone.
 */
const calm = {
  isOnline: true,
  outboxDepth: 119,
  oldestPendingAgeMs: 0,
  retryHeat: 1.99,
  highRetryCount: 4,
  gpsArchivePendingPoints: 19_999,
};

// The same age is critical online but only a warning offline. With several codes the gravest sets
// the level, and their order is checked too.
test.each([
  [{}, 'ok', []],
  [{ outboxDepth: 120 }, 'warning', ['capacity_depth_warning']],
  [{ outboxDepth: 300 }, 'critical', ['capacity_depth_critical']],
  [{ oldestPendingAgeMs: 25 * HOUR }, 'critical', ['capacity_age_critical']],
  [{ oldestPendingAgeMs: 25 * HOUR, isOnline: false }, 'warning', ['capacity_age_warning']],
  [{ retryHeat: 2, highRetryCount: 15 }, 'critical', ['capacity_retry_heat_warning', 'capacity_high_retry_critical']],
  [{ gpsArchivePendingPoints: 30_000 }, 'critical', ['gps_archive_points_critical']],
])('a backlog with %j is %s', (change, warningLevel, warningCodes) => {
  expect(resolveOfflineCapacityWarning({ ...calm, ...change })).toEqual({ warningLevel, warningCodes });
});
