import * as Location from 'expo-location';
import { answeringLocation } from './answering';
import type { LocationAccuracy, Position } from './location.types';

export type * from './location.types';

const accuracies: Record<LocationAccuracy, Location.Accuracy> = {
  low: Location.Accuracy.Low,
  balanced: Location.Accuracy.Balanced,
  high: Location.Accuracy.High,
};

/** By itself the library asks the worker, at any request, to switch on Google's more exact positions. */
const WITHOUT_DIALOG = { mayShowUserSettingsDialog: false };

const positionOf = ({ coords, timestamp, mocked }: Location.LocationObject): Position => ({
  latitude: coords.latitude,
  longitude: coords.longitude,
  accuracy: coords.accuracy,
  altitude: coords.altitude,
  speed: coords.speed,
  heading: coords.heading,
  timestamp,
  mocked,
});

export const location = answeringLocation({
  current: async ({ accuracy = 'balanced' } = {}) =>
    positionOf(await Location.getCurrentPositionAsync({ accuracy: accuracies[accuracy], ...WITHOUT_DIALOG })),
  async lastKnown() {
    const found = await Location.getLastKnownPositionAsync();
    return found && positionOf(found);
  },
  async providers() {
    const { gpsAvailable = false, networkAvailable = false } = await Location.getProviderStatusAsync();
    return { gpsAvailable, networkAvailable };
  },
  watch: ({ accuracy = 'balanced', intervalMs, distanceMeters }, listener) =>
    Location.watchPositionAsync(
      {
        accuracy: accuracies[accuracy],
        timeInterval: intervalMs,
        distanceInterval: distanceMeters,
        ...WITHOUT_DIALOG,
      },
      (found) => listener(positionOf(found)),
    ),
});
