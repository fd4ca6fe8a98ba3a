import { appState } from '#platform/appState';
import { device } from '#platform/device';
import { notifications } from '#platform/notifications';
import { type PermissionName, permissions } from '#platform/permissions';
import { phoneSettings } from '#platform/phoneSettings';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { waitForAppReturn } from './appReturn';
import type { PermissionKey, PermissionStatus } from './types';

const askedFor = (name: PermissionName) => async () => (await permissions.request(name)).status;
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

/** How the worker is asked for each; answers what is known of it afterwards. */
const requests: Readonly<Record<PermissionKey, () => Promise<PermissionStatus>>> = {
  location: askedFor('locationForeground'),
  locationBackground: askedFor('locationBackground'),
  async locationPrecise() {
    await visitSettings(() => phoneSettings.openApplicationPage());
    return (await permissions.get('locationForeground')).status;
  },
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
    const explanation = {
      title: 'Recunoaștere activitate',
      message: 'Avem nevoie de senzori ca să știm că telefonul e la tine, nu uitat — pentru un pontaj corect.',
      button: 'Permite',
      refusal: 'Nu acum',
    };
    const answer = await permissions.request('activityRecognition', explanation).catch(() => null);
    return grantedIf(answer?.status === 'granted');
  },
  camera: askedFor('camera'),
  async notifications() {
    const service = notifications.service();
    // Who has refused twice is not asked any more: his answer would be the same without a word.
    if ((await permissions.get('notifications')).canAskAgain) return (await service?.requestPermission()) ?? 'denied';
    await visitSettings(() => phoneSettings.openApplicationPage());
    return (await service?.permission()) ?? 'denied';
  },
};

/** Asks the worker, by a question of the phone or on one of its settings pages. */
export async function askForPermission(key: PermissionKey): Promise<PermissionStatus> {
  if (appState.current() === 'background') await waitForAppReturn();
  return requests[key]();
}
