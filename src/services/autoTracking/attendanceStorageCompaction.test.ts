/*
 * Checks which session keys are chosen for removal, and then a whole run against the key-value
 * storage. The run is given one key generation too many, an overlong list, a text that is no JSON
 * and an overfull incident queue. A second run straight after must leave the storage alone.
 */
import { keyValue } from '#platform/keyValue';
import { compactAttendanceAsyncStorage, selectStalePontajStorageKeys } from './attendanceStorageCompaction';

const EVENTS = '@critical_operation_telemetry_events';
const INCIDENTS = '@diagnostics_incident_queue_v1';
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);
const stored = async (key: string) => JSON.parse((await keyValue.getItem(key))!);
const configs = (...scopes: string[]) => scopes.map((scope) => `@pontaj_config:${scope}`);

// Two generations are kept for each owner and base key. A generation that is no number ranks below
// the numbers, so "session" goes while 9 and 10 stay.
test.each([
  ['the oldest of three generations', configs('c:w:3', 'c:w:1', 'c:w:2'), configs('c:w:1')],
  ['the one from before any was known', configs('c:w:session', 'c:w:9', 'c:w:10'), configs('c:w:session')],
  ['a generation with a colon before a number', configs('c:w:a:b', 'c:w:1', 'c:w:2'), configs('c:w:a:b')],
  ['none of different workers or values', [...configs('c:w:1', 'c:v:2', 'd:w:3'), '@pontaj_current_session:c:w:4'], []],
  ['none without a whole owner', [...configs('c:w', ':w:1', 'c: :2', 'c:w:'), '@pontaj_config', '@other:c:w:1'], []],
])('of the session keys %s goes', (_name, keys, stale) => {
  expect(selectStalePontajStorageKeys(keys)).toEqual(stale);
});

test('a run frees the phone of old keys and long lists, and the next one waits', async () => {
  const incident = (lastSeenAt: number, unsynced: boolean) => ({ lastSeenAt, unsynced });
  const unsyncedKeys = numbers(160).map((index) => `u${index}`);
  // A higher index was seen later. Of 160 unsynced incidents u10 to u159 should stay, and of 100
  // others s50 to s99.
  const incidentsByKey = Object.fromEntries([
    ...unsyncedKeys.map((key, index) => [key, incident(index, true)]),
    ...numbers(100).map((index) => [`s${index}`, incident(index, false)]),
  ]);
  for (const key of configs('c:w:1', 'c:w:2', 'c:w:3')) await keyValue.setItem(key, '{}');
  await keyValue.setItem(EVENTS, JSON.stringify(numbers(751)));
  await keyValue.setItem('@transition_evidence_v1', 'broken');
  await keyValue.setItem(INCIDENTS, JSON.stringify({ incidentsByKey, unsyncedKeys, version: 1 }));

  // Two calls at once, as different callers may make them.
  await Promise.all([compactAttendanceAsyncStorage('start'), compactAttendanceAsyncStorage()]);

  expect((await keyValue.getAllKeys()).filter((key) => key.startsWith('@pontaj')).sort()).toEqual(
    configs('c:w:2', 'c:w:3'),
  );
  // One element over the limit of 750, so only the first, the number 0, is dropped.
  expect(await stored(EVENTS)).toEqual(numbers(751).slice(1));
  expect(await keyValue.getItem('@transition_evidence_v1')).toBe('broken');
  const queue = await stored(INCIDENTS);
  expect(queue.version).toBe(1);
  // The kept keys are written newest first, the reverse of the order they were stored in.
  expect(queue.unsyncedKeys).toEqual(unsyncedKeys.slice(10).reverse());
  expect(Object.keys(queue.incidentsByKey).sort()).toEqual(
    [...unsyncedKeys.slice(10), ...numbers(50).map((index) => `s${index + 50}`)].sort(),
  );

  // The list is overlong again, but the interval since the last run has not passed, so all 751
  // elements remain.
  await keyValue.setItem(EVENTS, JSON.stringify(numbers(751)));
  await compactAttendanceAsyncStorage();
  expect(await stored(EVENTS)).toHaveLength(751);
});
