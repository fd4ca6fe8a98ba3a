/*
 * Answers React Native's permission questions from the phone's permission service. Android's long
 * names are translated on the way in, and the service's status on the way out.
 */
import type { PermissionName } from '@/platform/permissions/permissions.types';
import type { Modules, Process } from '../parts';

const PERMISSIONS: Record<string, PermissionName> = {
  'android.permission.ACTIVITY_RECOGNITION': 'activityRecognition',
  'android.permission.CAMERA': 'camera',
  'android.permission.POST_NOTIFICATIONS': 'notifications',
  'android.permission.RECORD_AUDIO': 'microphone',
};

export function permissionModules({ link }: Process): Modules {
  const { permissions } = link.services;
  const nameOf = (permission: string) => {
    const name = PERMISSIONS[permission];
    // Called within async methods, so the application gets a rejected promise and not an
    // exception.
    if (!name) throw new Error(`Android knows no permission "${permission}"`);
    return name;
  };
  return {
    PermissionsAndroid: {
      checkPermission: async (permission: string) => (await permissions.get(nameOf(permission))).status === 'granted',
      async requestPermission(permission: string) {
        const { status, canAskAgain } = await permissions.request(nameOf(permission));
        if (status === 'granted') return 'granted';
        // Both are refusals; the second tells the application that asking again will show nothing,
        // so that it can point to the settings.
        return canAskAgain ? 'denied' : 'never_ask_again';
      },
      /** True after a first refusal alone. */
      async shouldShowRequestPermissionRationale(permission: string) {
        const { status, canAskAgain } = await permissions.get(nameOf(permission));
        return status === 'denied' && canAskAgain;
      },
    },
  };
}
