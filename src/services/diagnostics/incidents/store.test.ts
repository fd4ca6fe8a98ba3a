/*
 * Exercises the incident store against the simulated phone's key-value storage, with a clock that
 * the tests move by hand. Each test captures incidents through small helpers with default values,
 * then checks either what the store offers for sending or what is actually stored. A restart
 * replaces the store object, so whatever is found afterwards was read back from storage.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import type { DiagnosticsIncident, IncidentCapture, IncidentOwner } from './incident';
import { DiagnosticsIncidentStore } from './store';

const KEY = '@diagnostics_incident_queue_v1';
const DAY = 86_400_000;
const ION = { companyId: 'firm', workerId: 'ion' };
const ANA = { companyId: 'firm', workerId: 'ana' };

let store: DiagnosticsIncidentStore;
/**
 * Stands still unless a test moves it, so captures without a step between them share one
 * `lastSeenAt`.
 */
let now: number;

const capture = (change: Partial<IncidentCapture> = {}) =>
  store.captureIncident({
    captureOwner: ION,
    class: 'offline_sync_stall',
    severity: 'medium',
    entityType: 'sync_operation',
    entityId: 'outbox',
    reasonCode: 'stalled',
    sessionId: 'session',
    ...change,
  });
const resolve = (captureOwner = ION) =>
  store.resolveMatchingIncidents({ captureOwner, className: 'offline_sync_stall', reasonCode: 'healthy' });
const unsynced = (owner = ION, limit?: number) => store.getUnsyncedIncidents(limit, owner);
/**
 * The snapshots are built from the objects passed in, so handing over an older list plays a
 * sending during which incidents changed.
 */
const markSynced = (sent: DiagnosticsIncident[], owner: IncidentOwner = ION, isCurrent = true) =>
  store.markSynced(
    sent.map(({ localIncidentKey }) => localIncidentKey),
    {
      owner,
      isScopeCurrent: () => isCurrent,
      expectedSnapshots: Object.fromEntries(sent.map((one) => [one.localIncidentKey, JSON.stringify(one)])),
    },
  );
/**
 * Reads the stored text past the store's memory, to show what a write really left behind.
 */
const stored = async () =>
  Object.values<DiagnosticsIncident>(JSON.parse((await keyValue.getItem(KEY))!).incidentsByKey);
/** The next process, with nothing but what is stored. */
async function restart() {
  store = new DiagnosticsIncidentStore();
  await store.initialize();
}

beforeEach(async () => {
  // Faults are cleared first because the lines below use the same storage.
  phone.storage.setFaults([]);
  await keyValue.removeItem(KEY);
  now = 1e12;
  jest.spyOn(Date, 'now').mockImplementation(() => now);
  await restart();
});
afterEach(() => jest.restoreAllMocks());

test('a condition is one incident however often it is found, and one for each reason and worker', async () => {
  const first = await capture({ projectId: 'site' });
  now += 5;
  await capture({ projectId: 'site', event: 'again' });
  await capture({ reasonCode: 'other' });
  await capture({ captureOwner: ANA });
  // After this the merged count and times can only come from what was stored.
  await restart();
  expect(unsynced()).toMatchObject([
    { incidentId: first.incidentId, occurrences: 2, firstSeenAt: 1e12, lastSeenAt: now, projectId: 'site' },
    { reasonCode: 'other', occurrences: 1 },
  ]);
  expect(unsynced()[0]!.reasonEvents.map(({ event }) => event)).toEqual(['capture', 'again']);
  expect(unsynced(ANA)).toHaveLength(1);
});

test('what changes while it is sent is sent again, and nothing is marked for another worker', async () => {
  await capture();
  await capture({ reasonCode: 'other' });
  const sent = unsynced();
  // Neither call marks anything: the first says that its scope has ended, the second looks under
  // keys of a worker who owns none of these.
  await markSynced(sent, ION, false);
  await markSynced(sent, ANA);
  expect(unsynced()).toHaveLength(2);
  now += 5;
  await resolve(ANA);
  // Raises this incident to 2 occurrences, so its text no longer matches the one in `sent`, while
  // the `stalled` one still matches and is marked.
  await capture({ reasonCode: 'other' });
  await markSynced(sent);
  expect(unsynced()).toMatchObject([{ reasonCode: 'other', status: 'open', occurrences: 2 }]);
  // Closes both: the `stalled` incident was sent but is still open, so it resolves and waits once
  // more.
  await resolve();
  expect(unsynced().map(({ status }) => status)).toEqual(['resolved', 'resolved']);
  await capture();
  expect(unsynced()).toMatchObject([{ status: 'resolved' }, { status: 'resolved', occurrences: 2 }]);
  await capture({ status: 'open' });
  // Both have the same `lastSeenAt`, so the set's order decides: the `stalled` one left the set
  // when it was marked and came back behind the other.
  expect(unsynced()[1]).toMatchObject({ status: 'open', occurrences: 3 });
});

test('while the stored incidents cannot be read nothing is written over them, and what is found meanwhile joins them', async () => {
  await capture();
  await capture({ reasonCode: 'over' });
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail' }]);
  await restart();
  now += 5;
  // The restarted store could not load, so this counts in memory only and is kept to be repeated
  // on the stored queue.
  await capture();
  await capture({ reasonCode: 'new' });
  phone.storage.setFaults([]);
  expect(await stored()).toHaveLength(2);
  // The first change after reads work again loads the two stored incidents, repeats the two missed
  // captures on them, giving `stalled` 1 + 1 = 2, and then adds its own.
  await capture({ reasonCode: 'last' });
  const counts = (await stored()).map(({ reasonCode, occurrences }) => [reasonCode, occurrences]);
  expect(counts).toEqual([
    ['stalled', 2],
    ['over', 1],
    ['new', 1],
    ['last', 1],
  ]);

  // This text can be read but not parsed, which counts as loaded: the queue begins empty and the
  // next capture writes over it.
  await keyValue.setItem(KEY, '{"incidents');
  await restart();
  await capture();
  expect(await stored()).toHaveLength(1);
});

test('only the newest 50 that are nobody’s are kept, and none of them is ever sent', async () => {
  await capture();
  for (let number = 0; number < 52; number += 1) {
    // A distinct time for each makes the order certain: of 0 to 51, the two oldest go and 2 to 51
    // stay.
    now += 1;
    await capture({ captureOwner: null, reasonCode: `${number}` });
  }
  expect((await stored()).map(({ reasonCode }) => reasonCode)).toEqual([
    'stalled',
    ...Array.from({ length: 50 }, (_, at) => `${at + 2}`),
  ]);
  expect(unsynced(ION, 500)).toHaveLength(1);
});

test('when too many wait, minor ones that are over become one; open, grave and protected ones stay', async () => {
  for (const reasonCode of ['a', 'b']) {
    await capture({ reasonCode, status: 'resolved' });
    await capture({ reasonCode, status: 'resolved' });
  }
  await capture({ class: 'db_locked', status: 'resolved' });
  await capture({ reasonCode: 'grave', severity: 'high', status: 'resolved' });
  // Four resolved incidents and 147 open ones make 151, so `a` and `b` fold into one entry and 150
  // remain. The last capture makes 151 again, and nothing left may be folded.
  for (let number = 0; number < 148; number += 1) await capture({ entityId: `${number}` });
  const all = unsynced(ION, 500);
  expect(all).toHaveLength(151);
  expect(all.find(({ class: name }) => name === 'overflow_offline_sync_stall')).toMatchObject({
    localIncidentKey: 'overflow::offline_sync_stall',
    status: 'open',
    occurrences: 4,
    captureOwner: ION,
  });
  expect(all.filter(({ status }) => status === 'resolved')).toHaveLength(2);
  // A limit of 0 gives the default of 100, and one above the maximum of 500 still returns all 151.
  expect([unsynced(ION, 0).length, unsynced(ION, 9999).length]).toEqual([100, 151]);
});

test('settled incidents go after 30 days, and all but the newest 50', async () => {
  for (let number = 0; number < 60; number += 1) {
    now += 1;
    await capture({ entityId: `${number}`, status: 'resolved' });
  }
  await capture({ entityId: 'open' });
  // Marking settles the 60 resolved incidents, and the ten oldest go at once. The open one is sent
  // as well but is not settled.
  await markSynced(unsynced(ION, 500));
  expect((await stored()).map(({ entityId }) => entityId)).toEqual([
    ...Array.from({ length: 50 }, (_, at) => `${at + 10}`),
    'open',
  ]);
  // Number 59 is now one millisecond short of thirty days old and stays; number 58, seen a
  // millisecond earlier, is exactly thirty days old and goes.
  now += 30 * DAY - 1;
  await restart();
  // Loading prunes in memory only; it takes a change to store the shortened queue.
  await capture({ entityId: 'new' });
  expect((await stored()).map(({ entityId }) => entityId)).toEqual(['59', 'open', 'new']);
});
