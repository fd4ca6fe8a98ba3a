/*
 * Reads the phone's place and its permission on behalf of a component. The permission is looked up
 * once at mount, without a prompt, while the place and the prompt wait for a call. Failures end up
 * in the state or in the returned value and do not reject. The two other hooks return constants
 * and touch no platform service.
 */
import { useCallback, useEffect, useState } from 'react';
import { type Position, location as phoneLocation } from '#platform/location';
import { permissions } from '#platform/permissions';
import { errorText } from '@/utils/errorText';

/** Where the phone is, asked for on demand while the component is shown. */
export function useLocation() {
  const [location, setLocation] = useState<Position | null>(null);
  const [isLoading, setLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** Null until the phone has answered. */
  const [hasPermission, setHasPermission] = useState<boolean | null>(null);

  useEffect(() => {
    let isShown = true;
    // An answer that comes after unmounting is ignored.
    const note = (isGranted: boolean) => isShown && setHasPermission(isGranted);
    // A read that fails counts as no permission, so hasPermission leaves null either way.
    permissions.get('locationForeground').then(
      ({ status }) => note(status === 'granted'),
      () => note(false),
    );
    return () => {
      isShown = false;
    };
  }, []);

  const getCurrentLocation = useCallback(async (): Promise<Position | null> => {
    setLoading(true);
    // Only the error is cleared. The former place stays, so after a failure the caller has both
    // the last place and the reason.
    setError(null);
    try {
      const position = await phoneLocation.current({ accuracy: 'balanced' });
      setLocation(position);
      return position;
    } catch (failure) {
      setError(errorText(failure));
      return null;
    } finally {
      setLoading(false);
    }
  }, []);

  const requestPermissions = useCallback(async (): Promise<boolean> => {
    // A request that rejects becomes null and then counts as a refusal.
    const answer = await permissions.request('locationForeground').catch(() => null);
    const isGranted = answer?.status === 'granted';
    setHasPermission(isGranted);
    return isGranted;
  }, []);

  return { location, isLoading, error, hasPermission, getCurrentLocation, requestPermissions };
}

/**
 * One object for all callers, so its functions keep their identity between renders and can stand
 * in dependency lists.
 */
const IDLE = {
  isTracking: false,
  currentSite: null,
  // False tells the caller that no tracking has begun.
  startTracking: async () => false,
  stopTracking: async () => undefined,
  setSiteBoundaries: (_sites: readonly unknown[]) => undefined,
};

/** Components never track: the native attendance core alone does. */
export const useBackgroundLocation = () => IDLE;

/**
 * All callers get this same object with its array and its Map, so none of them may write to it.
 */
const NO_HISTORY = {
  history: [],
  isLoading: false,
  totalDistance: 0,
  timeAtSites: new Map<string, number>(),
  formattedDistance: '0 m',
};

/** No history of a worker's places is kept for components. */
export const useLocationHistory = (_options?: unknown) => NO_HISTORY;
