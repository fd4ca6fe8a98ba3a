/*
 * Reduces a permission answer to whether the phone may use a precise position, and names where
 * that is known from.
 */
import type { PermissionAnswer } from '#platform/permissions';

export interface ForegroundLocationPrecision {
  preciseGranted: boolean;
  locationPrecision: 'precise' | 'approximate' | 'unknown';
  source: 'android_runtime_permission' | 'unknown';
}

/** An approximate position cannot tell one work site from the next. */
export function resolveForegroundLocationPrecision({
  status,
  accuracy,
}: PermissionAnswer): ForegroundLocationPrecision {
  // A granted permission without a known accuracy counts as unknown, so preciseGranted is true
  // only for "fine".
  if (status !== 'granted' || (accuracy !== 'fine' && accuracy !== 'coarse')) {
    return { preciseGranted: false, locationPrecision: 'unknown', source: 'unknown' };
  }
  const preciseGranted = accuracy === 'fine';
  return {
    preciseGranted,
    locationPrecision: preciseGranted ? 'precise' : 'approximate',
    source: 'android_runtime_permission',
  };
}
