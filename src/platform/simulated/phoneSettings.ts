/*
 * Asks the phone to open its settings pages or to ask for a lock, and returns each call's promise,
 * so the caller learns of a failure.
 */
import type { PhoneSettingsPort } from '../phoneSettings/phoneSettings.types';
import type { PhoneLink } from './phoneLink';

export const simulatedPhoneSettings = (link: () => PhoneLink): PhoneSettingsPort => ({
  openApplicationPage: () => link().services.phoneSettings.openApplicationPage(),
  openActivity: (action, data) => link().services.phoneSettings.openActivity(action, data),
  openMakersPage: (packageName, className) => link().services.phoneSettings.openMakersPage(packageName, className),
  askForLock: () => link().services.phoneSettings.askForLock(),
});
