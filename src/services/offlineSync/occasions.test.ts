/*
 * Checks when a sync is tried and tried again, on a faked clock that starts at zero and with a
 * random source that returns 0, so that no jitter shifts the instants. Each test gets a fresh
 * engine and replaces single operations on that instance; the code under test meets the
 * replacements because it calls its helpers through the engine.
 */
import { crypto } from '#platform/crypto';
import { sleep } from '@/utils/timeLimit';
import { OfflineSyncService } from './offlineSyncService';

const SECOND = 1000;
let engine: OfflineSyncService;

beforeEach(() => {
  jest.useFakeTimers({ now: 0 });
  jest.spyOn(crypto, 'random').mockReturnValue(0);
  jest.spyOn(console, 'warn').mockImplementation();
  engine = new OfflineSyncService();
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

// The waits are 5 × 3^0 = 5 s and 5 × 3^1 = 15 s, which puts the tries at 0, 5 and 20. In the
// third row the answer "d" is not asked for.
test.each<[string, (string | null)[], number[]]>([
  ['is not repeated once it worked', [null], [0]],
  ['is repeated while the network is weak', ['No internet connection', 'Sync already in progress', null], [0, 5, 20]],
  ['is given up after three times', ['a', 'b', 'c', 'd'], [0, 5, 20]],
  ['is left to the next occasion after a time-out', ['Mutation timeout — server may have succeeded, will retry'], [0]],
  ['is left to the worker when the session has ended', ['Invalid session token'], [0]],
])('a sync after a reconnection %s', async (_, answers, expected) => {
  const instants: number[] = [];
  const sync = async () => {
    const error = answers[instants.length];
    instants.push(Date.now() / SECOND);
    return { errors: error ? [error] : [] };
  };
  const retrying = Object.assign(engine, { sync }).syncWithReconnectRetry();
  await jest.advanceTimersByTimeAsync(60 * SECOND);
  await retrying;
  expect(instants).toEqual(expected);
});

test('what waited for a worker is sent after the pass that the start of the engine began, however long it takes', async () => {
  const order: string[] = [];
  Object.assign(engine, {
    initialize: async () => order.push(`pass ${engine.takeSyncLock()}`),
    forceSync: async () => order.push('forced'),
  });
  const done = engine.startAndForceSync();
  await jest.advanceTimersByTimeAsync(30 * SECOND);
  expect(order).toEqual(['pass 1']);
  engine.releaseSyncLock(1);
  engine.notifyListeners();
  await done;
  expect([order, engine.listeners.size]).toEqual([['pass 1', 'forced'], 0]);

  const next = engine.startAndForceSync();
  // Pass 2 is not released here, so the forced sync gets through only because the wait for a
  // running pass has a limit.
  await jest.advanceTimersByTimeAsync(120 * SECOND);
  await next;
  expect(order.slice(2)).toEqual(['pass 2', 'forced']);
});

test('a worker who signs in during a forced sync gets one of his own', async () => {
  let forced = 0;
  const forceSyncOnce = async () => {
    forced += 1;
    // Before its pass takes the lock, it gives the rows of the worker before him another chance.
    await sleep(SECOND);
  };
  Object.assign(engine, { initialized: true, forceSyncOnce });
  const both = Promise.all([engine.forceSync(), engine.startAndForceSync()]);
  // Two runs of one second, the second starting when the first has ended, just fit.
  await jest.advanceTimersByTimeAsync(2 * SECOND);
  await both;
  expect(forced).toBe(2);
});
