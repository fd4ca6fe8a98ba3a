/*
 * Checks that the location hook keeps its last place when a later request fails, and that it
 * survives a failing permission read.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { location } from '#platform/location';
import { permissions } from '#platform/permissions';
import { useLocation } from './useLocation';

test('a phone that refuses its place leaves the last one, and says why', async () => {
  const place = {
    latitude: 44.4,
    longitude: 26.1,
    accuracy: 10,
    altitude: null,
    speed: null,
    heading: null,
    timestamp: 1,
  };
  // The rejected read must end as false, not stay null.
  jest.spyOn(permissions, 'get').mockRejectedValue(new Error('no answer'));
  jest.spyOn(permissions, 'request').mockResolvedValue({ status: 'granted', canAskAgain: true });
  // The first request succeeds and the second fails, so the order of the two calls below matters.
  jest.spyOn(location, 'current').mockResolvedValueOnce(place).mockRejectedValueOnce(new Error('refused'));
  const { result } = renderHook(useLocation);
  await waitFor(() => expect(result.current.hasPermission).toBe(false));
  await act(async () => expect(await result.current.requestPermissions()).toBe(true));

  await act(async () => expect(await result.current.getCurrentLocation()).toEqual(place));
  await act(async () => expect(await result.current.getCurrentLocation()).toBeNull());
  // The permission comes from the request above; a failed reading of the place does not take it
  // back.
  expect(result.current).toMatchObject({ location: place, isLoading: false, error: 'refused', hasPermission: true });
});
