/*
 * Checks when a phone counts as a kiosk and what ends that. The module under test remembers its
 * answer, so restarted loads a fresh copy to play a new process, while the stored note and the
 * session stay the same. Comparing both copies shows whether memory and storage agree.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { storeCredentials } from '@/store/auth/credentials';
import { type AuthUser, useAuthStore } from '@/store/authStore';

const NOTE = '@kiosk_opened_by_v1';
const elena = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'admin' } as AuthUser;

/** As a new process has it: nothing is left but what the phone has stored. */
function restarted(): typeof import('./openKiosk') {
  // Taken from the outer registry before the isolation begins. With instances of its own, the
  // fresh copy would see neither the session the tests set nor the storage they write to.
  const kept = ['#platform/keyValue', './signedIn', './auth/sessionEnd'].map((path) => [path, require(path)] as const);
  let kiosk!: typeof import('./openKiosk');
  jest.isolateModules(() => {
    // Unlike jest.mock, doMock is not hoisted above the code around it, so it can use the
    // variables of this loop.
    for (const [path, module] of kept) jest.doMock(path, () => module);
    kiosk = require('./openKiosk');
  });
  return kiosk;
}

beforeAll(sessionStoreStarted);
// noteKioskOpened does nothing unless somebody is signed in.
beforeEach(() => useAuthStore.setState({ isAuthenticated: true, user: elena, workerId: 'elena', needsReLogin: false }));
afterEach(async () => {
  // Lifted first, since the note could not be removed from a store that still refuses writes.
  phone.storage.setFaults([]);
  await keyValue.removeItem(NOTE);
});

test('a phone that could not be read once still says whether it is a kiosk', async () => {
  // The first read fails and leaves the answer open. The note is asked for again after a pause,
  // and the second read finds none.
  const fault = { store: 'keyValue', operation: 'read', matching: 'kiosk_opened', effect: 'fail', times: 1 } as const;
  phone.storage.setFaults([fault]);
  expect(await restarted().isKioskOpen()).toBe(false);
});

test('a full phone does not become a kiosk: after a restart it would be none', async () => {
  const kiosk = restarted();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  await expect(kiosk.noteKioskOpened()).rejects.toThrow();
  // The write rejects before the module remembers the manager, so this reads the storage and finds
  // no note.
  expect(await kiosk.isKioskOpen()).toBe(false);
});

test.each([
  ['the server refuses her session', { needsReLogin: true }],
  ['her session is over', { isAuthenticated: false, user: null, workerId: null, needsReLogin: true }],
  ['she has another role', { user: { ...elena, role: 'muncitor' } as AuthUser }],
  ['the session is being read', { isLoading: true }],
])('it stays a kiosk while %s, also after a restart, until its manager has left it', async (_, change) => {
  const kiosk = restarted();
  await kiosk.noteKioskOpened();
  useAuthStore.setState(change);
  for (const one of [kiosk, restarted()]) expect(await one.isKioskOpen()).toBe(true);
  await kiosk.noteKioskLeft();
  for (const one of [kiosk, restarted()]) expect(await one.isKioskOpen()).toBe(false);
  // The set-up before each test does not reset this field, so it would leak into the next one.
  useAuthStore.setState({ isLoading: false });
});

test('it stays a kiosk where its note lies sealed and nobody can ever open it again', async () => {
  await storeCredentials({ auth_user: JSON.stringify(elena), worker_id: 'elena' });
  // A sealed note names nobody who could be compared with the stored worker, so it is not taken
  // for an earlier manager's and still counts.
  await keyValue.setItem(NOTE, `sealed: ${'0'.repeat(80)}`);
  expect(await restarted().isKioskOpen()).toBe(true);
});

test('a phone on which a colleague has signed in since is his, as it was in earlier versions', async () => {
  await keyValue.setItem(NOTE, 'elena');
  const store = (user: AuthUser) => storeCredentials({ auth_user: JSON.stringify(user), worker_id: user.workerId });
  await store(elena);
  expect(await restarted().isKioskOpen()).toBe(true);
  // The stored worker now differs from the noted elena. That alone ends the kiosk and removes the
  // note, although noteKioskLeft was not called from here.
  await store({ ...elena, id: 'ion', workerId: 'ion' });
  expect(await restarted().isKioskOpen()).toBe(false);
  expect(await keyValue.getItem(NOTE)).toBeNull();
});
