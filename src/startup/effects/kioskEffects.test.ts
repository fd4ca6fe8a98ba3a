/*
 * Starts forgetKioskRoster three times over a real credential read, with the token unreadable,
 * then present, then deleted, and expects the roster to be forgotten just the last time.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { secureStore } from '#platform/secureStore';
import { kioskService } from '@/services/kiosk/kioskService';
import { useAuthStore } from '@/store/authStore';
import { forgetKioskRoster } from './kioskEffects';

test('a kiosk keeps its people while its manager only could not be read, and forgets them once he has left', async () => {
  const forget = jest.spyOn(kioskService, 'forgetRoster').mockResolvedValue(undefined);
  const read = jest.spyOn(secureStore, 'getItem');
  // This copy gets the effect past its loading check; whether somebody is signed in is read from
  // the store itself.
  const session = { ...useAuthStore.getState(), isLoading: false, isAuthenticated: false };
  const start = async () => {
    read.mockClear();
    forgetKioskRoster.start({ session } as never)?.();
    await until(() => expect(read).toHaveBeenCalled());
    await Promise.allSettled(read.mock.results.map(({ value }) => value));
    // Lets the steps after the read finish, or the check that nothing was forgotten could pass too
    // early.
    await new Promise(setImmediate);
  };
  await secureStore.setItem('session_token', 'of the manager');
  phone.storage.setFaults([{ store: 'secureStore', operation: 'read', effect: 'fail' }]);
  await start();
  phone.storage.setFaults([]);
  await start();
  expect(forget).not.toHaveBeenCalled();

  await secureStore.deleteItem('session_token');
  await start();
  await until(() => expect(forget).toHaveBeenCalledTimes(1));
  jest.restoreAllMocks();
});
