/*
 * Names the permissions that a snapshot covers and tests whether the critical ones are granted.
 * The types derive from the list, so a name added there widens both snapshot and check.
 */
import type { PermissionAnswer } from '#platform/permissions';

export type PermissionStatus = PermissionAnswer['status'];

/** Automatic attendance needs every one of these. */
export const CRITICAL_PERMISSIONS = [
  'location',
  'locationBackground',
  'locationPrecise',
  'locationServices',
  'exactAlarms',
  'batteryOptimization',
  'unusedAppPause',
] as const;

export type CriticalPermission = (typeof CRITICAL_PERMISSIONS)[number];
export type PermissionKey = CriticalPermission | 'activityRecognition' | 'camera' | 'notifications';
export type PermissionSnapshot = Readonly<Record<PermissionKey, PermissionStatus>>;

export function hasRequiredAndroidPermissions(permissions: PermissionSnapshot): boolean {
  // An 'undetermined' status fails just as 'denied' does.
  return CRITICAL_PERMISSIONS.every((key) => permissions[key] === 'granted');
}
