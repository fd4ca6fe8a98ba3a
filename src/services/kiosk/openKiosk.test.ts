/*
 * Checks that the answer to who has the kiosk open comes from memory when the note can be neither
 * written nor removed.
 */
import { phone } from '@simulator/testing/phone';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { isKioskOpen, noteKioskLeft, noteKioskOpened } from './openKiosk';

afterEach(() => phone.storage.setFaults([]));

test('a full phone is a kiosk all the same, until its manager has left it', async () => {
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena' });
  expect(await isKioskOpen()).toBe(false);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  await expect(noteKioskOpened()).rejects.toThrow();
  // The memory was set before the write that rejected, so the answer holds although nothing was
  // stored.
  expect(await isKioskOpen()).toBe(true);
  await expect(noteKioskLeft()).rejects.toThrow();
  expect(await isKioskOpen()).toBe(false);
});
