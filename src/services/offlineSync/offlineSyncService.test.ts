/*
 * Exercises the engine's shared state without any backend: status listeners, the sync lock, the
 * notice of a refused session, the local locks, and the helpers for repeated steps and lesser
 * errors. Time is steered through the clock, by fixing what it reads or by shortening or recording
 * its timers, so limits of minutes are tested at once.
 */
import { clock } from '#platform/clock';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { classifySyncOutcome, OfflineSyncService, recordSidecarError, retryWithBackoff } from './offlineSyncService';

test('listeners get copies, and one that fails does not silence the others', () => {
  const engine = new OfflineSyncService();
  const seen: number[] = [];
  const unsubscribe = engine.subscribe(({ pendingCount }) => seen.push(pendingCount));
  engine.subscribe((status) => {
    if (status.pendingCount === 1) throw new Error('broken screen');
  });
  const last = jest.fn();
  engine.subscribe(last);
  const logged = jest.spyOn(console, 'error').mockImplementation();

  // The array belongs to a snapshot; if the engine handed out its own, "mine" would show up in the
  // later check.
  engine.getStatus().offlineCapacityBudget.warningCodes.push('mine');
  engine.status.pendingCount = 1;
  engine.notifyListeners();
  expect(logged).toHaveBeenCalledWith('[OfflineSyncService] Status listener failed:', expect.any(Error));
  expect(last).toHaveBeenLastCalledWith(engine.getStatus());
  expect(engine.getStatus().offlineCapacityBudget.warningCodes).toEqual([]);
  unsubscribe();
  engine.notifyListeners();
  // The 0 comes from subscribing itself, which reports the present status at once; the 1 comes
  // from the notification.
  expect(seen).toEqual([0, 1]);
});

test('a pass that lost the lock cannot release that of a later one', () => {
  const engine = new OfflineSyncService();
  const now = jest.spyOn(clock, 'now').mockReturnValue(1000);
  const first = engine.takeSyncLock()!;
  expect(engine.takeSyncLock()).toBeNull();
  // Taken at 1000, the lock is 120,000 ms old here and still good; one millisecond more makes it
  // stale.
  now.mockReturnValue(121_000);
  expect(engine.isSyncLockStale()).toBe(false);
  now.mockReturnValue(121_001);
  expect(engine.isSyncLockStale()).toBe(true);
  engine.resetStaleSyncLock('sync_entry');
  const second = engine.takeSyncLock()!;
  // The number of the first pass no longer fits, so this call leaves the second pass's lock alone.
  engine.releaseSyncLock(first);
  expect(engine.status.isSyncing).toBe(true);
  engine.releaseSyncLock(second);
  // A free lock does not count as stale, even with 1e15 passed in.
  expect([engine.status.isSyncing, engine.isSyncLockStale(1e15)]).toEqual([false, false]);
  now.mockRestore();
});

test.each([
  [1, 'has to sign in again', {}],
  [0, 'goes on under a renewed session', { sessionToken: 'renewed', authValidationStatus: 'verified_online' as const }],
  [0, 'has signed in again', { sessionGeneration: 2 }],
  [0, 'has left the phone to a colleague', { workerId: 'ion' }],
])(
  'that a session was refused waits for somebody to tell, and is told %i times where its worker %s',
  (times, _, change) => {
    const engine = new OfflineSyncService();
    const tell = jest.fn();
    const ana = { workerId: 'ana', sessionGeneration: 1, sessionToken: 'first' };
    useAuthStore.setState({ ...ana, authValidationStatus: 'needs_relogin' });
    engine.notifySessionError(captureSession());
    useAuthStore.setState(change);
    // Registering null neither tells anybody nor uses up the notice. Once told, it is gone: the
    // second registration of the same function hears nothing.
    engine.setOnSessionError(null);
    engine.setOnSessionError(tell);
    engine.setOnSessionError(tell);
    expect(tell).toHaveBeenCalledTimes(times);
  },
);

test('local locks are handed on in turn, and whoever waits too long gives up', async () => {
  const setTimer = clock.setTimeout;
  // Divides each delay by 100, so that the waiter who gives up does so quickly in real time.
  const timers = jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => setTimer(run, delayMs / 100));
  const { updateMutex: lock } = new OfflineSyncService();
  expect(await lock.acquire()).toBe(true);
  const order: string[] = [];
  const waiting = ['first', 'second'].map((name) => lock.acquire().then((held) => order.push(`${name} ${held}`)));
  lock.release();
  await Promise.all(waiting);
  expect(order).toEqual(['first true', 'second false']);
  // Releases the hold of "first". The lock must then be free, not passed to "second", who has
  // given up.
  lock.release();
  expect(await lock.acquire()).toBe(true);
  timers.mockRestore();
});

test('a step is repeated with growing pauses, and its last failure is told', async () => {
  const pauses: number[] = [];
  const timers = jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => {
    // Counts in whole units of 500 ms, so a surplus below 500 ms on a pause does not change the
    // result.
    pauses.push(Math.floor(delayMs / 500));
    queueMicrotask(run);
    return {};
  });
  const step: jest.Mock<Promise<never>, []> = jest.fn(() => Promise.reject(new Error(`try ${step.mock.calls.length}`)));
  await expect(retryWithBackoff(step, 3, 500)).rejects.toThrow('try 3');
  expect(pauses).toEqual([1, 2]);
  await expect(retryWithBackoff(step, 0)).rejects.toThrow('Max retries exceeded');
  timers.mockRestore();
});

test('a pass with only lesser errors is a success', () => {
  const result = { success: true, pushed: 0, pulled: 0, activitySynced: 0, errors: [] };
  // An empty message records nothing, which is why one error is expected below and not two.
  recordSidecarError(result, 'locationSamples', '');
  recordSidecarError(result, 'locationSamples', 'disk');
  expect(result).toMatchObject({ nonFatalErrors: ['locationSamples: disk'] });
  expect(classifySyncOutcome(result)).toEqual({
    success: true,
    shouldNotifyFailure: false,
    fatalCount: 0,
    nonFatalCount: 1,
  });
});
