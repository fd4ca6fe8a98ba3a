import { appState } from '#platform/appState';
import { device } from '#platform/device';
import { type PermissionName, permissions } from '#platform/permissions';
import { phoneSettings } from '#platform/phoneSettings';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { alertService } from '@/services/feedback/alertService';
import { waitForAppReturn } from './appReturn';
import type { PermissionKey, PermissionStatus } from './types';

const grantedIf = (isGranted: boolean): PermissionStatus => (isGranted ? 'granted' : 'denied');

async function visitSettings(open: () => Promise<unknown>): Promise<void> {
  const isBack = waitForAppReturn();
  await open();
  await isBack;
}

/** A phone without that page still has one for the application. */
const settingsActivity = (action: string, data?: string) =>
  phoneSettings
    .openActivity(action, data)
    .catch(() => phoneSettings.openApplicationPage())
    .catch(() => undefined);

/** Who has refused for good is not asked any more: his answer would be the same without a word. */
async function allowInSettings(name: PermissionName): Promise<PermissionStatus> {
  await visitSettings(() => phoneSettings.openApplicationPage());
  return (await permissions.get(name)).status;
}

/** Android tells of some who has refused them for good only once it is asked. */
async function askOrLead(name: PermissionName): Promise<PermissionStatus> {
  const { status, canAskAgain } = await permissions.request(name);
  return canAskAgain ? status : grantedIf((await allowInSettings(name)) === 'granted');
}

const wantsActivityRecognition = async () =>
  (await alertService.show({
    title: 'Recunoaștere activitate',
    message: 'Avem nevoie de senzori ca să știm că telefonul e la tine, nu uitat — pentru un pontaj corect.',
    buttons: ['Nu acum', 'Permite'],
  })) === 1;

/** How the worker is asked for each; answers what is known of it afterwards. */
const requests: Readonly<Record<PermissionKey, () => Promise<PermissionStatus>>> = {
  location: async () => (await permissions.request('locationForeground')).status,
  async locationBackground() {
    const [{ status }, { canAskAgain }] = await Promise.all([
      permissions.get('locationForeground'),
      permissions.get('locationBackground'),
    ]);
    // Without any location he is led there by the next one.
    if (status === 'granted' && !canAskAgain) return allowInSettings('locationBackground');
    return (await permissions.request('locationBackground')).status;
  },
  locationPrecise: () => allowInSettings('locationForeground'),
  async locationServices() {
    await visitSettings(() => settingsActivity('android.settings.LOCATION_SOURCE_SETTINGS'));
    return grantedIf(await permissions.locationServicesEnabled().catch(() => false));
  },
  async exactAlarms() {
    await visitSettings(() => attendanceCoreModule.requestExactAlarmAccess());
    return grantedIf((await attendanceCoreModule.getSystemPermissionStatus()).canScheduleExactAlarms);
  },
  async batteryOptimization() {
    await visitSettings(() => attendanceCoreModule.requestIgnoreBatteryOptimizations());
    return grantedIf((await attendanceCoreModule.getSystemPermissionStatus()).isIgnoringBatteryOptimizations);
  },
  async unusedAppPause() {
    const application = `package:${device.build().applicationId}`;
    await visitSettings(() => settingsActivity('android.settings.APPLICATION_DETAILS_SETTINGS', application));
    return 'undetermined';
  },
  async activityRecognition() {
    const wasRefused = (await permissions.get('activityRecognition')).status === 'denied';
    // Android asks once more, and then never again: not before the worker wants it.
    if (wasRefused && !(await wantsActivityRecognition())) return 'denied';
    return grantedIf((await askOrLead('activityRecognition').catch(() => 'denied')) === 'granted');
  },
  camera: () => askOrLead('camera'),
  async notifications() {
    const { canAskAgain } = await permissions.get('notifications');
    if (!canAskAgain) return allowInSettings('notifications');
    return (await permissions.request('notifications')).status;
  },
};

/** Asks the worker, by a question of the phone or on one of its settings pages. */
export async function askForPermission(key: PermissionKey): Promise<PermissionStatus> {
  if (appState.current() === 'background') await waitForAppReturn();
  return requests[key]();
}
