import { sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { useAuthStore } from './authStore';
import { captureSession, isSignedIn, maySend } from './signedIn';

const ION = { companyId: 'alfa', workerId: 'ion', sessionGeneration: 3 };
const ANDREI = { ...ION, workerId: 'andrei', sessionGeneration: 4 };
const NOBODY = { companyId: null, workerId: null };

beforeAll(sessionStoreStarted);
beforeEach(() => {
  useAuthStore.setState({ needsReLogin: false, upgradeRequired: false });
  signIn(ION);
});

test.each<[string, () => void, { isCurrent: boolean; isSameSignIn: boolean }]>([
  ['nothing happened', () => undefined, { isCurrent: true, isSameSignIn: true }],
  [
    'his token was renewed',
    () => useAuthStore.setState({ sessionToken: 'renewed' }),
    { isCurrent: false, isSameSignIn: true },
  ],
  ['he has signed in anew', () => signIn({ ...ION, sessionGeneration: 4 }), { isCurrent: false, isSameSignIn: false }],
  ['a colleague has signed in', () => signIn(ANDREI), { isCurrent: false, isSameSignIn: false }],
  ['another firm has him now', () => signIn({ ...ION, companyId: 'beta' }), { isCurrent: false, isSameSignIn: false }],
  ['he has signed out', signOut, { isCurrent: false, isSameSignIn: false }],
])("what began under a worker's session knows that %s", (_, happen, expected) => {
  const session = captureSession();
  happen();
  expect({ isCurrent: session.isCurrent(), isSameSignIn: session.isSameSignIn() }).toEqual(expected);
});

test('what belongs to nobody is nobody’s, also while nobody is signed in', () => {
  expect([isSignedIn(NOBODY), isSignedIn(null)]).toEqual([false, false]);
  signOut();
  const session = captureSession();
  expect([isSignedIn(NOBODY), isSignedIn(null), maySend(NOBODY), session.isCurrent(), session.isSameSignIn()]).toEqual(
    Array(5).fill(false),
  );
});

test.each([
  ['his own', {}, ION, true, true],
  ["a colleague's", {}, ANDREI, false, false],
  ['his own after the server has ended his session', { needsReLogin: true }, ION, false, true],
  ['his own under a version that the office no longer takes', { upgradeRequired: true }, ION, false, false],
])('a worker may send %s', (_, state, owner, expected, withAttendance) => {
  useAuthStore.setState(state);
  expect([maySend(owner), maySend(owner, { evenWhenEnded: true })]).toEqual([expected, withAttendance]);
});
