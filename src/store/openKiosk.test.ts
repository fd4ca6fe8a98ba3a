import { phone } from '@simulator/testing/phone';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { isKioskOpen, noteKioskLeft, noteKioskOpened } from './openKiosk';

beforeAll(sessionStoreStarted);
afterEach(() => phone.storage.setFaults([]));

test('a phone that could not be read once still says whether it is a kiosk', async () => {
  const fault = { store: 'keyValue', operation: 'read', matching: 'kiosk_opened', effect: 'fail', times: 1 } as const;
  phone.storage.setFaults([fault]);
  expect(await isKioskOpen()).toBe(false);
});

test('a full phone is a kiosk all the same, until its manager has left it or has to sign in again', async () => {
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena' });
  expect(await isKioskOpen()).toBe(false);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  await expect(noteKioskOpened()).rejects.toThrow();
  expect(await isKioskOpen()).toBe(true);
  useAuthStore.setState({ needsReLogin: true });
  expect(await isKioskOpen()).toBe(false);
  useAuthStore.setState({ needsReLogin: false });
  await expect(noteKioskLeft()).rejects.toThrow();
  expect(await isKioskOpen()).toBe(false);
});
