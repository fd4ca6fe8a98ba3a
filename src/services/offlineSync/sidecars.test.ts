/*
 * Checks when `runSyncSidecar` starts a task, what becomes of its result or error, and what
 * happens when it takes too long. The auth store answers with the shared `session` object, which
 * each test sets before it calls the service and which a task may change while it runs.
 */
import { clock } from '#platform/clock';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from './offlineSyncService';
import type { SidecarResult } from './sidecars';

const SIGNED_IN = { isAuthenticated: true, sessionToken: 'token', needsReLogin: false };

let session: Partial<AuthState>;
jest.spyOn(useAuthStore, 'getState').mockImplementation(() => session as AuthState);
/**
 * Taken before the spy replaces it; otherwise the mock would call itself without end.
 */
const setTimer = clock.setTimeout;
// Delays shrink a hundredfold, so a limit of 5000 ms would pass in 50 ms.
jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => setTimer(run, delayMs / 100));

test.each<[string, Partial<AuthState>, () => SidecarResult | Promise<SidecarResult>, SidecarResult, runs: number]>([
  ['nobody is signed in', { sessionToken: ' ' }, () => ({ synced: 4 }), { synced: 0 }, 0],
  ['a sign-in is due', { needsReLogin: true }, () => ({ synced: 4 }), { synced: 0 }, 0],
  ['it succeeds', {}, () => ({ synced: 4 }), { synced: 4 }, 1],
  ['it fails', {}, () => ({ synced: 1, error: 'disk' }), { synced: 1, error: 'disk' }, 1],
  ['it breaks off', {}, () => Promise.reject(new Error('disk')), { synced: 0, error: 'disk' }, 1],
  [
    'the session ends meanwhile',
    {},
    () => {
      // Changes the very object that `getState` returns, so the session is good when the task
      // starts and over when its result comes back. The count of 2 is kept and the error dropped.
      session.needsReLogin = true;
      return { synced: 2, error: 'session_expired' };
    },
    { synced: 2 },
    1,
  ],
  [
    'the server refuses it in words that repeat the token',
    {},
    () => ({ synced: 1, error: 'bad sessionToken=abc123' }),
    { synced: 1, error: 'bad sessionToken=[REDACTED]' },
    1,
  ],
  ['it takes too long', {}, () => new Promise(() => undefined), { synced: 0, error: 'samples_sidecar_timeout' }, 1],
])('evidence when %s', async (_, state, send, result, runs) => {
  // A fresh copy for each case, so that a task which sets `needsReLogin` does not spoil
  // `SIGNED_IN` for the next one.
  session = { ...SIGNED_IN, ...state };
  const task = jest.fn(send);
  expect(await new OfflineSyncService().runSyncSidecar('samples', task)).toEqual(result);
  expect(task).toHaveBeenCalledTimes(runs);
});

test('support reads which evidence waits for a new sign-in', async () => {
  session = { ...SIGNED_IN };
  const noted = jest.spyOn(authTransitionTelemetryService, 'captureEvent');
  await new OfflineSyncService().runSyncSidecar('samples', () => {
    session.needsReLogin = true;
    return { synced: 0, error: 'session_expired' };
  });
  // The outer array must match in length, too: exactly one event is noted.
  expect(noted.mock.calls).toMatchObject([
    [{ eventCode: 'sidecar_session_blocked', metadata: { channel: 'samples', reason: 'needs_relogin' } }],
  ]);
});

test('a pass that outlasts its limit is not begun a second time beside itself', async () => {
  session = { ...SIGNED_IN };
  const engine = new OfflineSyncService();
  let finish!: (result: SidecarResult) => void;
  const slow = jest.fn(
    () =>
      new Promise<SidecarResult>((resolve) => {
        finish = resolve;
      }),
  );
  const next = jest.fn(async () => ({ synced: 2 }));
  const late = { synced: 0, error: 'samples_sidecar_timeout' };
  expect(await engine.runSyncSidecar('samples', slow)).toEqual(late);
  // `slow` is still pending, so `next` is not started and the caller gets the timeout result
  // again. The block holds for this channel only, as 'others' shows.
  expect(await engine.runSyncSidecar('samples', next)).toEqual(late);
  expect(await engine.runSyncSidecar('others', next)).toEqual({ synced: 2 });
  // Frees the channel. The late count of 1 is not added to the next pass, which reports its own 2.
  finish({ synced: 1 });
  expect(await engine.runSyncSidecar('samples', next)).toEqual({ synced: 2 });
  // `next` was handed over three times but ran twice: for 'others', and for 'samples' once `slow`
  // had finished.
  expect([slow, next].map(({ mock }) => mock.calls.length)).toEqual([1, 2]);
});
