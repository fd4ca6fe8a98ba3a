/*
 * Arranges the phone permissions into groups for display and derives from a snapshot what is still
 * missing. The groups, the asking order and the critical labels are separate lists over the same
 * keys, so a new permission may have to be entered in several of them. Both functions count
 * anything other than 'granted' as missing, and both take the critical keys from
 * CRITICAL_PERMISSIONS.
 */
import type { IconName } from '@/components/Icon';
import { copy } from '@/i18n';
import {
  CRITICAL_PERMISSIONS,
  type CriticalPermission,
  type PermissionKey,
  type PermissionSnapshot,
} from '@/services/workerSession/permissionState';

export interface PermissionGroup {
  key: 'location' | 'reliability' | 'extra';
  title: string;
  explanation: string;
  icon: IconName;
  items: readonly PermissionKey[];
}

export const PERMISSION_GROUPS: readonly PermissionGroup[] = [
  {
    key: 'location',
    title: 'Locație',
    explanation: 'Pentru recunoașterea sosirii și plecării de la locul de muncă.',
    icon: 'location-outline',
    items: ['location', 'locationBackground', 'locationPrecise', 'locationServices'],
  },
  {
    key: 'reliability',
    title: 'Funcționare în fundal',
    explanation: 'Permite aplicației să înregistreze pontajul când ecranul este stins.',
    icon: 'flash-outline',
    items: ['exactAlarms', 'batteryOptimization', 'unusedAppPause'],
  },
  {
    key: 'extra',
    title: 'Notificări și opțiuni',
    explanation: 'Alerte despre ore și mesaje, și recunoașterea activității.',
    icon: 'notifications-outline',
    items: ['notifications', 'activityRecognition'],
  },
];

/**
 * Flattened group by group, so it follows the order of display, which differs from the order in
 * ENABLE_ALL.
 */
export const SHOWN_PERMISSIONS = PERMISSION_GROUPS.flatMap(({ items }) => items);

/** Each takes the worker out of the application, so they come after all others. */
export const SETTINGS_PAGE_KEYS: readonly PermissionKey[] = ['exactAlarms', 'locationServices', 'unusedAppPause'];

/** What "enable everything" asks for, in this order. */
export const ENABLE_ALL: readonly PermissionKey[] = [
  'location',
  'locationBackground',
  'locationPrecise',
  'notifications',
  'activityRecognition',
  'batteryOptimization',
  ...SETTINGS_PAGE_KEYS,
];

/**
 * The Record type makes the compiler demand a label for each critical key. The labels stay
 * untranslated here and pass through copy when they are read.
 */
const CRITICAL_LABELS: Readonly<Record<CriticalPermission, string>> = {
  location: 'Locație',
  locationBackground: 'Locație mereu',
  locationPrecise: 'Locație precisă',
  locationServices: 'Locația pornită',
  exactAlarms: 'Alarme exacte',
  batteryOptimization: 'Baterie fără restricții',
  unusedAppPause: 'Fără suspendare automată',
};

/** What automatic attendance still waits for. */
export function describeMissingCritical(permissions: PermissionSnapshot): string[] {
  return CRITICAL_PERMISSIONS.filter((key) => permissions[key] !== 'granted').map((key) => copy(CRITICAL_LABELS[key]));
}

export interface GroupState {
  criticalMissing: boolean;
  allDone: boolean;
}

export function stateOfGroup(
  { items }: PermissionGroup,
  permissions: PermissionSnapshot,
  verificationFailed: boolean,
): GroupState {
  const missing = items.filter((key) => permissions[key] !== 'granted');
  // Widened so that includes accepts any permission key, not just a critical one.
  const critical: readonly PermissionKey[] = CRITICAL_PERMISSIONS;
  // The two flags are not opposites: with only 'notifications' denied, the 'extra' group has
  // nothing critical missing and yet is not done. A failed verification blocks allDone but leaves
  // criticalMissing as the snapshot gives it.
  return {
    criticalMissing: missing.some((key) => critical.includes(key)),
    allDone: !verificationFailed && missing.length === 0,
  };
}
