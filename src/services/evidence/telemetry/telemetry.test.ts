/*
 * Runs the telemetry passes through the sync engine against the simulated backend, while a small
 * in-memory object takes the place of the diagnostics service. That object reads `health` and
 * `incidents` at the moment of the call, so a test changes what is sent by assigning to them.
 * Faults added under a backend function's name bring about refusals and incomplete answers. The
 * tests then compare the result of a pass with what arrived or stayed unsent.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import type { Fault } from '@simulator/backend/faults';
import { clock } from '#platform/clock';
import { SessionLeft } from '@/services/foundation/callFailure';
import { criticalOperationTelemetryService as journal } from '@/services/foundation/reliability/criticalTelemetry';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import { failureText } from '../failures';
import { ANDREI, HOUR, ION, MINUTE, OWNER, times, withEvidence } from '../testing';
import type { ReportedRuntimeHealth } from './types';

/**
 * Registers its own hooks here, ahead of the beforeEach below, so the engine and the signed-in
 * session are ready when that one runs.
 */
const world = withEvidence();
/**
 * The code makes the difference in these tests: worker_inactive strands a batch and
 * invalid_session does not, though both are sent with recoverable false.
 */
const refusal = (code: string): Fault => ({ do: 'fail', data: { code, recoverable: false } });

const incidentOf = (localIncidentKey: string) => ({ localIncidentKey, captureOwner: OWNER });

let health: ReportedRuntimeHealth;
let incidents: string[];

beforeEach(() => {
  [health, incidents] = [{}, ['a', 'b']];
  replaceOfflineSyncPartners({
    diagnosticsUploadService: {
      // The summary lands on the top level and not in `sync`, so the outbox counts do not touch
      // severity or signature here; tests that need them set `sync` themselves.
      getRuntimeHealthSnapshot: async (summary) => ({ ...health, ...summary }),
      getUnsyncedEnvelopes: async () => ({
        envelopes: incidents.map((key) => ({ incident: incidentOf(key) })),
        localIncidentKeys: incidents,
      }),
      // Follows the contract of the real marking: an incident goes away when its key is named and
      // its JSON equals the one that was sent.
      async markSynced(keys, { expectedSnapshots }) {
        const isSent = (key: string) =>
          keys.includes(key) && expectedSnapshots[key] === JSON.stringify(incidentOf(key));
        incidents = incidents.filter((key) => !isSent(key));
      },
    },
  });
});

describe('critical events', () => {
  const send = () => world.engine.syncCriticalOperationTelemetry();
  const capture = (count: number, owner: object) =>
    Promise.all(times(count, () => journal.captureEvent({ stage: 'x', outcome: 'info', ...owner })));
  // The journal outlives a test, so leftovers are marked first. The limit of 500 covers the 250
  // events of another worker that the first test leaves behind.
  beforeEach(() => journal.markSynced(journal.getUnsyncedEvents(500).map(({ id }) => id)));

  test('of the worker go a hundred at a time, however many older ones are of others', async () => {
    await capture(250, { ...OWNER, workerId: ANDREI });
    // With 250 older events in front, a limit applied before the choice of owner would make the
    // first pass find nothing. The expected 100, 1 and 0 show that the owner is chosen first.
    await capture(101, OWNER);
    expect([await send(), await send(), await send()]).toEqual([{ synced: 100 }, { synced: 1 }, { synced: 0 }]);
    expect(world.received('criticalEvent')).toHaveLength(101);
  });

  // The last column is the number of events still unsent. A receipt for 1 of 2 leaves both, while
  // a final refusal leaves none because the batch is marked as well.
  test.each<[string, Fault, number]>([
    [
      'critical_telemetry_batch_unacknowledged',
      { do: 'answer', body: { atomicBatchVersion: 1, synced: 1, total: 2 } },
      2,
    ],
    ['invalid_session', refusal('invalid_session'), 2],
    ['stranded:worker_inactive', refusal('worker_inactive'), 0],
  ])('after %s', async (error, fault, left) => {
    await capture(2, OWNER);
    world.fault('activityTracking:bulkIngestCriticalOperationEvents', fault);
    expect([(await send()).error, journal.getStats().unsynced]).toEqual([expect.stringContaining(error), left]);
  });
});

test('a pass tells by its own words that the session went on the way', () => {
  expect(failureText(new SessionLeft(), 'silent')).toBe('Session token no longer available');
});

test('of the core’s log only curated lines and members are sent, and only by a build that asks for it', async () => {
  // The blank and the number drop out of siteIds, the reason loses its spaces, and latitude is in
  // no list of permitted members.
  const payload = { reason: ' late ', siteIds: ['a', ' ', 3], count: 3, latitude: 44.4, operationId: 'op' };
  world.core.diagnose(OWNER, 'attendance_direct_boot_started', payload);
  world.core.diagnose(OWNER, 'chatter', payload);
  world.core.diagnose(OWNER, ' ');
  expect(await world.engine.syncAttendanceDiagnostics()).toEqual({ synced: 0 });

  // The pass before this sent nothing, so the entry with the curated code is still there for the
  // next one.
  world.buildWith({ ATTENDANCE_DIAG_SYNC: 'true' });
  expect(await world.engine.syncAttendanceDiagnostics()).toEqual({ synced: 1 });
  expect(world.received('diagnostic').map((entry) => [entry.linkage, entry.payload])).toEqual([
    ['linked', { reason: 'late', siteIds: ['a'], count: 3, operationId: 'op' }],
  ]);
  expect(world.core.diagnostics.countOf(ION)).toBe(1);
});

describe('runtime health', () => {
  const send = () => world.engine.syncRuntimeHealthSnapshot();
  const failed = (failedItems: number) => ({ sync: { failedItems } });
  const aged = (lastLocationAgeMs: number) => ({ providerRuntime: { lastLocationAgeMs } });

  test('goes once while nothing changes, and on every pass only of a build that asks for it, with the state of the outbox', async () => {
    expect([await send(), await send()]).toEqual([{ synced: 1 }, { synced: 0 }]);
    world.buildWith({ ATTENDANCE_HEALTH_EXT: 'false' });
    expect([await send(), await send()]).toEqual([{ synced: 1 }, { synced: 1 }]);
    // Three uploads leave a single record, since the backend call replaces the latest one.
    expect(world.received('runtimeHealth')).toMatchObject([{ queueDepth: 0, failedItems: 0 }]);
  });

  // Each row gives the first snapshot, the pause, the second snapshot and how many uploads the
  // second pass makes. Five hours lie within the healthy wait of six and seven do not; a clock set
  // back also ends the wait. An age of 900_000 turns 'stale' and is sent at once. Failed items of
  // 2 and 4 share the class '<5' and wait out the 15 minutes, whereas 5 falls into '<20' and goes
  // immediately.
  test.each<[ReportedRuntimeHealth, number, ReportedRuntimeHealth, number]>([
    [aged(1000), 5 * HOUR, aged(800_000), 0],
    [aged(1000), 7 * HOUR, aged(1000), 1],
    [aged(1000), -7 * HOUR, aged(1000), 1],
    [aged(1000), 0, aged(900_000), 1],
    [failed(2), 14 * MINUTE, failed(4), 0],
    [failed(2), 16 * MINUTE, failed(2), 1],
    [failed(4), 0, failed(5), 1],
  ])('when coalesced, %j followed after %i ms by %j is sent %i more times', async (first, pause, second, synced) => {
    world.buildWith({ ATTENDANCE_HEALTH_EXT: 'true' });
    // The stored record outlives a test. A hash peculiar to each case keeps its first snapshot
    // from matching the record of the case before, and both snapshots of a case share it.
    const summaryHash = expect.getState().currentTestName;
    health = { ...first, summaryHash };
    await send();
    world.moveTo(clock.now() + pause);
    health = { ...second, summaryHash };
    expect(await send()).toEqual({ synced });
  });

  test('does not count as sent while its counters are not confirmed', async () => {
    health = { nativeRuntimeCounterObservation: { zeroFixBurstCount: 1 } };
    // Three faults use up the three attempts of one pass. The second pass gets a genuine answer
    // and uploads, which shows that the failed one recorded nothing.
    world.fault('mobileRuntimeHealth:upsertLatest', { do: 'answer', body: {} }, 3);
    expect([(await send()).error, await send()]).toEqual([
      'native_runtime_counter_observation_unacknowledged',
      { synced: 1 },
    ]);
  });
});

// The last column lists the keys still unsent. In the row with a foreign key, 'a' stays too,
// although the backend named it, because the answer is rejected as a whole.
test.each<[string, Fault | null, object, string[]]>([
  ['all accepted', null, { synced: 2 }, []],
  ['one accepted', { do: 'answer', body: { acceptedLocalIncidentKeys: ['b'] } }, { synced: 1 }, ['a']],
  [
    'a foreign key',
    { do: 'answer', body: { acceptedLocalIncidentKeys: ['a', 'c'] } },
    { error: 'diagnostics_incident_batch_unacknowledged' },
    ['a', 'b'],
  ],
  ['a dead session', refusal('invalid_session'), { synced: 0 }, ['a', 'b']],
  ['a refusal for good', refusal('worker_inactive'), { error: 'stranded:worker_inactive' }, []],
])('incidents after %s', async (_, fault, result, left) => {
  if (fault) world.fault('mobileDiagnostics:bulkIngestIncidentEnvelopes', fault);
  expect(await world.engine.syncDiagnosticsIncidents()).toMatchObject(result);
  expect(incidents).toEqual(left);
});
