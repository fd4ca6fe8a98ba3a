/*
 * Lets one read of the kiosk entry fail and waits for false: a single fault must not leave the
 * hook's answer at null.
 */
import { phone } from '@simulator/testing/phone';
import { renderHook, waitFor } from '@testing-library/react-native';
import { useIsKioskOpen } from './useIsKioskOpen';

test('a phone that could not be read once still says whether it is a kiosk', async () => {
  phone.storage.setFaults([
    { store: 'keyValue', operation: 'read', matching: 'kiosk_opened', effect: 'fail', times: 1 },
  ]);
  const { result } = renderHook(() => useIsKioskOpen(true));
  await waitFor(() => expect(result.current).toBe(false));
});
