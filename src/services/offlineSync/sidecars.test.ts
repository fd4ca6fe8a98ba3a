import { clock } from '#platform/clock';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from './offlineSyncService';
import { isPotentialSidecarSessionError, type SidecarResult } from './sidecars';

const OLD = { isAuthenticated: true, sessionToken: 'old', needsReLogin: false };

let session: Partial<AuthState>;
jest.spyOn(useAuthStore, 'getState').mockImplementation(() => session as AuthState);
const setTimer = clock.setTimeout;
jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => setTimer(run, delayMs / 100));

const refreshTo = (changes: Partial<AuthState>, accepted: boolean) => async () => {
  Object.assign(session, changes);
  return accepted;
};
const sessionError = 'HTTP 401';

/** What the task answers or throws at each run, in turn. */
async function runSidecar(outcomes: (SidecarResult | Error | 'hangs')[]) {
  const engine = new OfflineSyncService();
  const noted = jest.fn(async (_code: string) => undefined);
  Object.assign(engine, { captureAuthTransition: noted });
  const task = jest.fn((): Promise<SidecarResult> => {
    const outcome = outcomes[task.mock.calls.length - 1]!;
    if (outcome === 'hangs') return new Promise(() => undefined);
    return outcome instanceof Error ? Promise.reject(outcome) : Promise.resolve(outcome);
  });
  const result = await engine.runSyncSidecar('locationSamples', task);
  return { result, runs: task.mock.calls.length, noted: noted.mock.calls.map(([code]) => code) };
}

test.each<[string, Partial<AuthState>, Parameters<typeof runSidecar>[0], Awaited<ReturnType<typeof runSidecar>>]>([
  ['nobody is signed in', { sessionToken: ' ' }, [], { result: { synced: 0 }, runs: 0, noted: [] }],
  ['a sign-in is due', { ...OLD, needsReLogin: true }, [], { result: { synced: 0 }, runs: 0, noted: [] }],
  ['it succeeds', OLD, [{ synced: 4 }], { result: { synced: 4 }, runs: 1, noted: [] }],
  [
    'it fails for a reason of its own',
    OLD,
    [{ synced: 1, error: 'disk' }],
    { result: { synced: 1, error: 'disk' }, runs: 1, noted: [] },
  ],
  [
    'a new token helps',
    { ...OLD, refreshSession: refreshTo({ sessionToken: 'new' }, false) },
    [{ synced: 0, error: sessionError }, { synced: 3 }],
    { result: { synced: 3 }, runs: 2, noted: ['sidecar_session_refresh_retry'] },
  ],
  [
    'the session has ended for good',
    { ...OLD, refreshSession: refreshTo({ needsReLogin: true }, false) },
    [{ synced: 2, error: sessionError }],
    { result: { synced: 2 }, runs: 1, noted: ['sidecar_session_blocked'] },
  ],
  [
    'the session cannot be renewed now',
    { ...OLD, refreshSession: () => Promise.reject(new Error('offline')) },
    [new Error(sessionError)],
    { result: { synced: 0, error: sessionError }, runs: 1, noted: ['sidecar_session_refresh_failed'] },
  ],
  [
    'the second try fails too',
    { ...OLD, refreshSession: refreshTo({}, true) },
    [new Error(sessionError), new Error('disk')],
    { result: { synced: 0, error: 'disk' }, runs: 2, noted: ['sidecar_session_refresh_retry'] },
  ],
  [
    'the server refuses the second try in words that repeat the token',
    { ...OLD, refreshSession: refreshTo({}, true) },
    [
      { synced: 0, error: sessionError },
      { synced: 1, error: 'bad sessionToken=abc123' },
    ],
    { result: { synced: 1, error: 'bad sessionToken=[REDACTED]' }, runs: 2, noted: ['sidecar_session_refresh_retry'] },
  ],
  [
    'it takes too long',
    OLD,
    ['hangs'],
    { result: { synced: 0, error: 'locationSamples_sidecar_timeout' }, runs: 1, noted: [] },
  ],
])('evidence when %s', async (_, state, outcomes, expected) => {
  session = { ...state };
  expect(await runSidecar(outcomes)).toEqual(expected);
});

test('a pass that outlasts its limit is not begun a second time beside itself', async () => {
  session = { ...OLD };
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
  expect(await engine.runSyncSidecar('samples', next)).toEqual(late);
  expect(await engine.runSyncSidecar('others', next)).toEqual({ synced: 2 });
  finish({ synced: 1 });
  expect(await engine.runSyncSidecar('samples', next)).toEqual({ synced: 2 });
  expect([slow, next].map(({ mock }) => mock.calls.length)).toEqual([1, 2]);
});

test.each<[unknown, boolean]>([
  [{ data: { code: 'invalid_session' } }, true],
  [{ data: { code: 'rejected', sessionCode: 'revoked' } }, true],
  ['session_superseded', true],
  ['Invalid session', true],
  ['invalid-session', true],
  ['http_401', true],
  ['status 401.', true],
  ['row 4010', false],
  ['[CONVEX M(samples:upload)] [Request ID: 1]\nServer Error', true],
  ['Server Error', false],
  ['invalid data in session', false],
])('%j may be a matter of the session: %s', (error, may) => {
  expect(isPotentialSidecarSessionError(error)).toBe(may);
});
