import { phone } from '@simulator/testing/phone';
import { ConvexClient } from 'convex/browser';
import { secureStore } from '#platform/secureStore';
import { webSocket } from '#platform/webSocket';
import { convex, createBackendClient } from '@/services/foundation/convex';
import {
  ANDREI,
  type Application,
  COMPANY,
  ION,
  openTexts,
  secureKeys,
  signIn,
  startApplication,
  withBackend,
} from './testing';

const backend = withBackend();

const serverSessions = (workerId: string) =>
  backend().change((db) => db.all('sessions', (one) => one.workerId === workerId).map(({ state }) => state));
const lastSession = (workerId: string) => serverSessions(workerId).at(-1);

async function signedIn(workerId: string): Promise<Application> {
  const app = await startApplication();
  await signIn(app, workerId);
  return app;
}

beforeEach(() => {
  backend().change((db) => void db.patch('companies', COMPANY, { usesWorkerNotice: false }));
  // The client of the application stays connected for good; a test has to end.
  jest.spyOn(convex, 'mutation').mockImplementation(async (name, args) => {
    const connection = new ConvexClient(backend().address, { webSocketConstructor: webSocket, logger: false });
    try {
      return await createBackendClient(() => connection).mutation(name, args);
    } finally {
      await connection.close();
    }
  });
});

test('a worker who leaves without a network is signed out at the server once there is one', async () => {
  const app = await signedIn(ION);
  const token = app.session().sessionToken!;
  phone.network.disconnect();
  await app.session().logout();
  await app.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  expect(openTexts()).not.toContain(token);

  phone.network.connect();
  const next = await startApplication();
  backend().controls.addFault({ target: '/auth/worker/logout', times: 1, fault: { do: 'fail' } });
  await next.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  await next.endLeftSessions();
  expect(lastSession(ION)).toBe('revoked');
  expect(secureKeys()).not.toContain('left_sessions');
});

test('a withdrawn consent reaches the server before the session ends there', async () => {
  const app = await signedIn(ION);
  await app.session().setTrackingConsent(true, '1.0');
  phone.network.disconnect();
  await app.session().clearTrackingConsent();
  await app.session().logout();
  phone.network.connect();
  await app.endLeftSessions();
  expect(backend().change((db) => db.first('consents', (one) => one.workerId === ION)?.state)).toBe('withdrawn');
  expect(lastSession(ION)).toBe('revoked');
});

test('whoever takes the phone over ends the session of the one before, and keeps his own', async () => {
  const app = await signedIn(ION);
  await signIn(app, ANDREI);
  await app.endLeftSessions();
  expect([lastSession(ION), lastSession(ANDREI)]).toEqual(['revoked', 'active']);
});

test('a worker whose sign-out Android cut off at its first step stays signed in', async () => {
  const app = await signedIn(ION);
  await secureStore.setItem('left_sessions', JSON.stringify([app.session().sessionToken]));
  await app.endLeftSessions();
  expect(lastSession(ION)).toBe('active');
  expect(secureKeys()).not.toContain('left_sessions');
});
