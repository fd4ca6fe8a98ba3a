/*
 * Keeps one reading of the phone's permissions and offers the calls that renew it. Readings pass
 * through checkAllPermissions, which takes a whole snapshot and lets stateOf derive the summary
 * flags, so the flags belong to the snapshot they stand beside. A check that shows loading runs at
 * mounting and after an answered request; a quiet one runs when the application becomes active
 * again, which also picks up changes made in the phone's settings. requestAllPermissions goes
 * through GUIDED one question at a time and ends with a fresh reading.
 */
import { useCallback, useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { phoneSettings } from '#platform/phoneSettings';
import { alertService } from '@/services/feedback/alertService';
import {
  askForPermission,
  hasRequiredAndroidPermissions,
  PERMISSION_DESCRIPTIONS,
  type PermissionKey,
  type PermissionSnapshot,
  readPermissionSnapshot,
} from '@/services/workerSession/permissionState';
import { sleep } from '@/utils/timeLimit';
import { useLatest } from './useLatest';

interface PermissionsState {
  permissions: PermissionSnapshot;
  isLoading: boolean;
  allGranted: boolean;
  criticalGranted: boolean;
  importantGranted: boolean;
  /** The last check failed: `permissions` still holds the reading before it. */
  verificationFailed: boolean;
  iosAutomaticLocationAvailable: boolean;
}

const KEYS = Object.keys(PERMISSION_DESCRIPTIONS) as PermissionKey[];
/**
 * The order here is the order in which the worker is asked. A key of PERMISSION_DESCRIPTIONS that
 * is absent from this list is not asked for by requestAllPermissions, yet still counts towards
 * allGranted.
 */
const GUIDED: readonly PermissionKey[] = [
  'location',
  'locationPrecise',
  'locationBackground',
  'activityRecognition',
  'camera',
  'notifications',
];
const PAUSE_BETWEEN_QUESTIONS_MS = 500;

/**
 * Until the first reading every key is undetermined rather than denied, and isLoading tells the
 * two situations apart.
 */
const unchecked: PermissionsState = {
  permissions: Object.fromEntries(KEYS.map((key) => [key, 'undetermined'])) as unknown as PermissionSnapshot,
  isLoading: true,
  allGranted: false,
  criticalGranted: false,
  importantGranted: false,
  verificationFailed: false,
  iosAutomaticLocationAvailable: false,
};

/**
 * Builds the whole state anew, so a successful reading also clears an earlier verificationFailed.
 */
const stateOf = (permissions: PermissionSnapshot): PermissionsState => ({
  permissions,
  isLoading: false,
  allGranted: KEYS.every((key) => permissions[key] === 'granted'),
  criticalGranted: hasRequiredAndroidPermissions(permissions),
  importantGranted: permissions.activityRecognition === 'granted',
  verificationFailed: false,
  iosAutomaticLocationAvailable: false,
});

const openSettings = () => void phoneSettings.openApplicationPage().catch(() => undefined);

const requestIosAutoAttendanceUpgrade = async () => ({
  success: false,
  location: false,
  locationBackground: false,
  locationPrecise: false,
  locationServices: false,
  reason: 'unsupported_platform',
});

/** What the phone allows, read again whenever the worker comes back to the application. */
export function usePermissions() {
  const [state, setState] = useState(unchecked);
  const latest = useLatest(state);

  // Answers null instead of rejecting, so callers may leave the promise unwatched. On failure the
  // old snapshot and its flags stay, and only isLoading and verificationFailed change.
  const checkAllPermissions = useCallback(async ({ quiet = false } = {}): Promise<PermissionSnapshot | null> => {
    if (!quiet) setState((previous) => ({ ...previous, isLoading: true }));
    try {
      const permissions = await readPermissionSnapshot();
      setState(stateOf(permissions));
      return permissions;
    } catch (error) {
      console.error('Error checking permissions:', error);
      setState((previous) => ({ ...previous, isLoading: false, verificationFailed: true }));
      return null;
    }
  }, []);

  const requestPermission = useCallback(
    async (key: PermissionKey): Promise<boolean> => {
      try {
        const status = await askForPermission(key);
        // The answer covers one key, so the whole snapshot is read again before the promise
        // resolves. The result still rests on the answer itself: if this reading fails, a granted
        // key gives true.
        await checkAllPermissions();
        return status === 'granted';
      } catch (error) {
        console.error(`Error requesting ${key} permission:`, error);
        return false;
      }
    },
    [checkAllPermissions],
  );

  const requestAllPermissions = useCallback(async (): Promise<PermissionSnapshot | null> => {
    // The list is fixed from the state at the start and not filtered again between questions.
    // Called before the first reading, when nothing is granted yet, it goes through all six keys.
    const { permissions } = latest.current;
    for (const key of GUIDED.filter((one) => permissions[one] !== 'granted')) {
      await explainAndRequest(key, requestPermission);
      await sleep(PAUSE_BETWEEN_QUESTIONS_MS);
    }
    return checkAllPermissions();
  }, [checkAllPermissions, latest, requestPermission]);

  useEffect(() => {
    void checkAllPermissions();
    return appState.subscribe((present) => {
      // What stands is not taken from under his hands for it.
      if (present === 'active') void checkAllPermissions({ quiet: true });
    });
  }, [checkAllPermissions]);

  return {
    ...state,
    checkAllPermissions,
    requestPermission,
    requestAllPermissions,
    requestIosAutoAttendanceUpgrade,
    openSettings,
    PERMISSION_DESCRIPTIONS,
  };
}

async function explainAndRequest(key: PermissionKey, request: (key: PermissionKey) => Promise<boolean>): Promise<void> {
  const { title, description, critical } = PERMISSION_DESCRIPTIONS[key];
  const answer = await alertService.show({
    title,
    message: `${description}\n\nVrei să acorzi această permisiune?`,
    buttons: ['Nu acum', 'Permite'],
  });
  // The order matters: "Nu acum" (0) ends it without a request, a granted request needs nothing
  // more, and after a refusal only a critical permission leads to the second question. An answer
  // other than 0 counts as consent to ask.
  if (answer === 0 || (await request(key)) || !critical) return;
  const next = await alertService.show({
    title: 'Permisiune necesară',
    message: `${title} este necesară pentru funcționarea aplicației. Te rugăm să o activezi din setările telefonului.`,
    buttons: ['Anulează', 'Deschide Setări'],
  });
  if (next === 1) openSettings();
}
