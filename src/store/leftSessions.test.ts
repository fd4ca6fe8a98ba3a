/*
 * Checks that a sign-out the server has not heard of is made up for later, and that it ends no
 * session which is still in use. Tokens wait under the secure key left_sessions until
 * endLeftSessions works through them. Each test then compares the state of the worker's last
 * session at the simulated backend with what the phone still holds, after the network or the
 * storage has been made to fail.
 */
import { phone } from '@simulator/testing/phone';
import { secureStore } from '#platform/secureStore';
import {
  ANDREI,
  COMPANY,
  ION,
  openTexts,
  secureKeys,
  signIn,
  startApplication,
  withBackend,
  withSessionOf,
} from './testing';

const backend = withBackend();

const serverSessions = (workerId: string) =>
  backend().change((db) => db.all('sessions', (one) => one.workerId === workerId).map(({ state }) => state));
const lastSession = (workerId: string) => serverSessions(workerId).at(-1);

beforeEach(() => {
  backend().change((db) => void db.patch('companies', COMPANY, { usesWorkerNotice: false }));
});

test('a worker who leaves without a network is signed out at the server once there is one', async () => {
  const app = await withSessionOf(ION);
  const token = app.session().sessionToken!;
  phone.network.disconnect();
  await app.session().logout();
  await app.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  // The token has to be kept until it can be sent, but must not turn up among the openly stored
  // texts.
  expect(openTexts()).not.toContain(token);

  phone.network.connect();
  const next = await startApplication();
  // Each fault hits one request. Neither a failed request nor a web page in place of an answer
  // counts as done, so the token must still be there for the third call, which meets no fault.
  for (const fault of [{ do: 'fail' }, { do: 'answer', body: '<html>' }] as const) {
    backend().controls.addFault({ target: '/auth/worker/logout', times: 1, fault });
    await next.endLeftSessions();
    expect(lastSession(ION)).toBe('active');
  }
  await next.endLeftSessions();
  expect(lastSession(ION)).toBe('revoked');
  expect(secureKeys()).not.toContain('left_sessions');
});

test('a withdrawn consent reaches the server before the session ends there', async () => {
  const app = await withSessionOf(ION);
  await app.session().setTrackingConsent(true, '1.0');
  phone.network.disconnect();
  await app.session().clearTrackingConsent();
  await app.session().logout();
  phone.network.connect();
  // One call has to deliver both, the withdrawal made without a network and the sign-out that
  // followed it.
  await app.endLeftSessions();
  expect(backend().change((db) => db.first('consents', (one) => one.workerId === ION)?.state)).toBe('withdrawn');
  expect(lastSession(ION)).toBe('revoked');
});

test('whoever takes the phone over ends the session of the one before, and keeps his own', async () => {
  const app = await withSessionOf(ION);
  await signIn(app, ANDREI);
  await app.endLeftSessions();
  expect([lastSession(ION), lastSession(ANDREI)]).toEqual(['revoked', 'active']);
});

test('a worker whose sign-out Android cut off at its first step stays signed in', async () => {
  const app = await withSessionOf(ION);
  // The state of a process that stopped right after noting the token: the list names a session
  // that the phone still holds. Such an entry is to be dropped, not sent.
  await secureStore.setItem('left_sessions', JSON.stringify([app.session().sessionToken]));
  await app.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  expect(secureKeys()).not.toContain('left_sessions');
});

test('a worker whose session could not be read at the start is not signed out at the server', async () => {
  const app = await withSessionOf(ION);
  await secureStore.setItem('left_sessions', JSON.stringify([app.session().sessionToken]));
  phone.storage.setFaults([{ store: 'secureStore', operation: 'read', effect: 'fail' }]);
  const next = await startApplication();
  expect(next.session().isAuthenticated).toBe(false);
  // The first call runs while the secure store cannot be read, the second once it can. Neither may
  // take an unreadable session for one that was left.
  await next.endLeftSessions();
  phone.storage.setFaults([]);
  await next.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  expect((await startApplication()).session().isAuthenticated).toBe(true);
});
