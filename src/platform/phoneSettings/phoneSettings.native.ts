import { startActivityAsync } from 'expo-intent-launcher';
import { Linking } from 'react-native';
import type { PhoneSettingsPort } from './phoneSettings.types';

export type * from './phoneSettings.types';

export const phoneSettings: PhoneSettingsPort = {
  openApplicationPage: () => Linking.openSettings(),
  async openActivity(action, data) {
    await startActivityAsync(action, { data });
  },
  async openMakersPage(packageName, className) {
    await startActivityAsync('android.intent.action.MAIN', { packageName, className });
  },
};
