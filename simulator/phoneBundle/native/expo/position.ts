/*
 * Serves location and its permissions from the simulated phone in the shapes that Expo's package
 * expects. A single position is the answer to its call, while a watch emits events that carry the
 * number JavaScript chose for it, until that number is removed. The notification modules shape
 * their permission answers here too.
 */
import type { LocationAccuracy, Position } from '@/platform/location/location.types';
import type { PermissionAnswer, PermissionName } from '@/platform/permissions/permissions.types';
import { simulatedLocation } from '@/platform/simulated/location';
import type { Modules, Process } from '../parts';

interface Options {
  accuracy?: number;
  timeInterval?: number;
  distanceInterval?: number;
}
type Watch = Awaited<ReturnType<ReturnType<typeof simulatedLocation>['watch']>>;

const BALANCED = 3;
/**
 * An accuracy of 3, or none, gives 'balanced'; 2 gives 'low' and 4 gives 'high'.
 */
const accuracyOf = ({ accuracy = BALANCED }: Options): LocationAccuracy =>
  accuracy === BALANCED ? 'balanced' : accuracy < BALANCED ? 'low' : 'high';

/**
 * `granted` follows from the status, so 'undetermined' counts as not granted. The `android` part
 * is there only if the answer has an accuracy, since spreading undefined adds nothing.
 */
export const permissionAnswer = ({ status, canAskAgain, accuracy }: PermissionAnswer) => ({
  status,
  canAskAgain,
  granted: status === 'granted',
  expires: 'never',
  ...(accuracy && { android: { accuracy } }),
});
/**
 * Whatever is neither the time nor `mocked` goes into `coords`.
 */
const locationOf = ({ timestamp, mocked, ...coords }: Position) => ({ coords, timestamp, mocked });

export function positionModules({ link }: Process): Modules {
  const location = simulatedLocation(() => link);
  const { permissions } = link.services;
  const watches = new Map<number, Watch>();
  const get = (name: PermissionName) => async () => permissionAnswer(await permissions.get(name));
  const request = (name: PermissionName) => async () => permissionAnswer(await permissions.request(name));

  const ExpoLocation = {
    getForegroundPermissionsAsync: get('locationForeground'),
    getBackgroundPermissionsAsync: get('locationBackground'),
    requestForegroundPermissionsAsync: request('locationForeground'),
    requestBackgroundPermissionsAsync: request('locationBackground'),
    hasServicesEnabledAsync: () => permissions.locationServicesEnabled(),
    getProviderStatusAsync: async () => ({
      ...(await location.providers()),
      locationServicesEnabled: await permissions.locationServicesEnabled(),
    }),
    getCurrentPositionAsync: async (options: Options) =>
      locationOf(await location.current({ accuracy: accuracyOf(options) })),
    async getLastKnownPositionAsync() {
      const found = await location.lastKnown();
      // If no position is known, the empty answer is passed on instead of being taken apart.
      return found && locationOf(found);
    },
    async watchPositionImplAsync(
      this: { emit(event: string, data: unknown): void },
      watchId: number,
      options: Options,
    ) {
      const { timeInterval: intervalMs, distanceInterval: distanceMeters } = options;
      // All watches share one event name, so `watchId` is what lets JavaScript tell their
      // positions apart.
      const watch = await location.watch({ accuracy: accuracyOf(options), intervalMs, distanceMeters }, (position) =>
        this.emit('Expo.locationChanged', { watchId, location: locationOf(position) }),
      );
      watches.set(watchId, watch);
    },
    async removeWatchAsync(watchId: number) {
      // A number that is unknown or already removed does nothing.
      watches.get(watchId)?.remove();
      watches.delete(watchId);
    },
  };
  return { ExpoLocation };
}
