/*
 * Stands in for Android's alerts and permission requests. Alerts that the application shows are
 * stacked in one list, which the returned functions read: texts gives their titles and messages,
 * and press answers the newest one and removes it. Permission requests put nothing on that list;
 * they go to the phone's permission service, and its answer is translated into Android's words.
 */
import type { PermissionName } from '@/platform/permissions/permissions.types';
import { type Modules, nothing, type Process } from '../parts';

interface Alert {
  title?: string;
  message?: string;
  buttonPositive?: string;
  buttonNegative?: string;
  buttonNeutral?: string;
}

const BUTTONS = { buttonPositive: -1, buttonNegative: -2, buttonNeutral: -3 } as const;
const PERMISSIONS: Record<string, PermissionName> = {
  'android.permission.ACTIVITY_RECOGNITION': 'activityRecognition',
  'android.permission.CAMERA': 'camera',
  'android.permission.POST_NOTIFICATIONS': 'notifications',
  'android.permission.RECORD_AUDIO': 'microphone',
};

/** Android's own dialogs over the application. */
export function createDialogs({ link, enter }: Process) {
  const open: { alert: Alert; choose(button: number): void }[] = [];
  const permissions = link.services.permissions;
  const nameOf = (permission: string) => {
    const name = PERMISSIONS[permission];
    if (!name) throw new Error(`Android knows no permission "${permission}"`);
    return name;
  };

  const modules: Modules = {
    DialogManagerAndroid: {
      getConstants: () => ({ buttonClicked: 'buttonClicked', dismissed: 'dismissed', ...BUTTONS }),
      showAlert(alert: Alert, _onError: unknown, onAction: (action: string, button: number) => void = nothing) {
        // The callback runs later, when a button is pressed from outside the application, so it
        // goes through enter like other calls into it.
        open.push({ alert, choose: enter((button) => onAction('buttonClicked', button)) });
      },
    },
    PermissionsAndroid: {
      checkPermission: async (permission: string) => (await permissions.get(nameOf(permission))).status === 'granted',
      async requestPermission(permission: string) {
        const { status, canAskAgain } = await permissions.request(nameOf(permission));
        if (status === 'granted') return 'granted';
        // A refusal that may not be asked again has its own word in Android, which is how the
        // application can tell the two apart.
        return canAskAgain ? 'denied' : 'never_ask_again';
      },
      /** Android offers an explanation after the first refusal. */
      async shouldShowRequestPermissionRationale(permission: string) {
        const { status, canAskAgain } = await permissions.get(nameOf(permission));
        return status === 'denied' && canAskAgain;
      },
    },
  };
  return {
    modules,
    texts: () => open.flatMap(({ alert: { title, message } }) => [title, message]).filter((text) => text !== undefined),
    isOpen: () => open.length > 0,
    /** Presses a button of the newest dialog. */
    press(label: string) {
      // With no dialog open, alert stays undefined, no label matches, and the error below is
      // thrown before choose is needed.
      const { alert, choose } = open.at(-1) ?? {};
      const button = Object.entries(BUTTONS).find(([name]) => alert?.[name as keyof typeof BUTTONS] === label);
      if (!button) throw new Error(`No dialog has a button "${label}"`);
      // Removed before the application hears of it, so that a dialog which its handler opens in
      // turn stays on the list.
      open.pop();
      choose!(button[1]);
    },
  };
}
