/*
 * Runs the link session service against a simulated backend and phone. Helpers start a service or
 * sign one in, and a planted answer on one route then stands in for the server's own. The outcome
 * is read from the returned result, the service's state and the keys left in secure storage.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { secureStore } from '#platform/secureStore';
import { ION, secureKeys, withBackend } from '@/store/testing';
import { AuthService } from './authService';

const backend = withBackend();
const HOUR = 3_600_000;

const started: AuthService[] = [];

async function start(): Promise<AuthService> {
  const service = new AuthService();
  started.push(service);
  await service.initialize();
  return service;
}

async function signedIn(): Promise<AuthService> {
  const service = await start();
  const link = backend().controls.createSignInLink({ workerId: ION });
  // The second call starts while the first is running, so it gets the first one's result and its
  // own token is not sent.
  const both = [service.loginWithToken(link), service.loginWithToken('another')];
  expect(await Promise.all(both)).toEqual([
    { success: true, user: expect.objectContaining({ workerId: ION }) },
    { success: true, user: expect.objectContaining({ workerId: ION }) },
  ]);
  return service;
}

function answerWith(target: string, status: number, body: unknown) {
  backend().controls.addFault({ target, fault: { do: 'answer', status, body } });
}

afterEach(() => {
  // Emptying the shared list as it is read keeps a later test from destroying the same service
  // again.
  for (const service of started.splice(0)) service.destroy();
});

test('keeps its session across starts, and tells its listeners of the end', async () => {
  const service = await signedIn();
  expect(await service.refreshSession()).toBe(true);
  const next = await start();
  expect(next.getState()).toMatchObject({ isAuthenticated: true, isLoading: false, isOffline: false });
  expect(next.isSessionValid()).toBe(true);

  const heard: boolean[] = [];
  next.subscribe(({ isAuthenticated }) => heard.push(isAuthenticated));
  await next.logout();
  expect(heard).toEqual([true, false]);
  expect(secureKeys()).toEqual([]);
  // This instance still holds the token in its own memory, so the false comes from the backend's
  // answer.
  expect(await service.validateSession()).toBe(false);
});

test.each([
  [401, { valid: false }, false],
  [200, { valid: false }, false],
  [404, {}, true],
  [429, {}, true],
  [200, 'no record', true],
])('a validation answered with %d %j (session kept: %s)', async (status, body, isKept) => {
  const service = await signedIn();
  answerWith('/auth/worker/session', status, body);
  expect(await service.validateSession()).toBe(isKept);
  expect(service.isAuthenticated()).toBe(isKept);
});

// An unknown code serves as its own text, and a missing one gives the general server text. The
// last case claims success without an expiry, which is thrown as invalid and reported as
// 'network_error'.
test.each([
  [{ success: false, error: 'token_expired' }, 'token_expired', 'Linkul de acces a expirat. Cere unul nou.'],
  [{ success: false, error: 'firm_closed' }, 'firm_closed', 'firm_closed'],
  [{ success: false }, undefined, 'Eroare de server. Încearcă din nou.'],
  [{ success: true, sessionToken: 't' }, 'network_error', 'Eroare de server. Încearcă din nou.'],
])('a sign-in answered with %j', async (body, errorCode, error) => {
  const service = await start();
  answerWith('/auth/worker/login', 200, body);
  expect(await service.loginWithToken('link')).toEqual({ success: false, error, errorCode });
  expect(service.getState().isLoading).toBe(false);
});

test('sends nothing without network', async () => {
  const service = await start();
  phone.network.disconnect();
  expect(await service.loginWithToken('link')).toEqual({
    success: false,
    error: 'Nu există conexiune la internet',
    errorCode: 'network_error',
  });
});

// 0 and -5 are whole numbers that lie in the past, while "soon" turns into NaN and fails the
// whole-number check.
test.each(['0', '-5', 'soon', String(Date.now() - 1)])('a stored expiry of "%s" ends the session', async (text) => {
  await signedIn();
  await secureStore.setItem('auth_session_expires', text);
  expect((await start()).isAuthenticated()).toBe(false);
  expect(secureKeys()).toEqual([]);
});

test('a session that ends within the hour is renewed at once, then once a minute', async () => {
  const service = await signedIn();
  const delays: number[] = [];
  const timer = jest.spyOn(clock, 'setTimeout');
  // Half an hour left minus the one-hour lead is thirty minutes overdue, so the next delay is what
  // remains of the one-minute pause.
  answerWith('/auth/worker/refresh', 200, { success: true, expiresAt: clock.now() + HOUR / 2 });
  await service.refreshSession();
  // Copied before mockRestore, which wipes the recorded calls.
  delays.push(...timer.mock.calls.map(([, delay]) => delay));
  timer.mockRestore();
  expect(delays.at(-1)).toBeGreaterThan(59_000);
});
