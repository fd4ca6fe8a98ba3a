/*
 * Runs against the one shared auth store: each test begins with ION signed in and both flags down,
 * changes the store, then compares several answers as one array, so a failure shows them together.
 */
import { sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { useAuthStore } from './authStore';
import { captureSession, isSignedIn, maySend } from './signedIn';

const ION = { companyId: 'alfa', workerId: 'ion', sessionGeneration: 3 };
const ANDREI = { ...ION, workerId: 'andrei', sessionGeneration: 4 };
const NOBODY = { companyId: null, workerId: null };

beforeAll(sessionStoreStarted);
beforeEach(() => {
  // The last table raises these flags and setState merges, so without this they could reach a
  // later case.
  useAuthStore.setState({ needsReLogin: false, upgradeRequired: false });
  signIn(ION);
});

test.each<[string, () => void, boolean]>([
  ['his token was renewed', () => useAuthStore.setState({ sessionToken: 'renewed' }), true],
  ['he has signed in anew', () => signIn({ ...ION, sessionGeneration: 4 }), false],
  ['a colleague has signed in', () => signIn(ANDREI), false],
  ['another firm has him now', () => signIn({ ...ION, companyId: 'beta' }), false],
  ['he has signed out', signOut, false],
])(
  'what began for a worker goes on, and carries the token of the moment, only while he stays: %s',
  (_, happen, stays) => {
    // Captured before the change, while the token is read after it: a renewal expects true with
    // 'renewed', but generation 3 becoming 4 expects false with null.
    const session = captureSession();
    happen();
    const { sessionToken } = useAuthStore.getState();
    expect([session.isCurrent(), session.token()]).toEqual([stays, stays ? sessionToken : null]);
  },
);

test('what belongs to nobody is nobody’s, also while nobody is signed in', () => {
  expect([isSignedIn(NOBODY), isSignedIn(null)]).toEqual([false, false]);
  signOut();
  const session = captureSession();
  // Both sides of isCurrent hold null here and would match, but isSameSignIn demands a worker id.
  expect([isSignedIn(NOBODY), isSignedIn(null), maySend(NOBODY), session.isCurrent()]).toEqual(Array(4).fill(false));
});

// The booleans are the answers without and with evenWhenEnded, which skips only hasUsableSession.
test.each([
  ['his own', {}, ION, true, true],
  ["a colleague's", {}, ANDREI, false, false],
  ['his own after the server has ended his session', { needsReLogin: true }, ION, false, true],
  ['his own under a version that the office no longer takes', { upgradeRequired: true }, ION, false, false],
])('a worker may send %s', (_, state, owner, expected, withAttendance) => {
  useAuthStore.setState(state);
  expect([maySend(owner), maySend(owner, { evenWhenEnded: true })]).toEqual([expected, withAttendance]);
});
