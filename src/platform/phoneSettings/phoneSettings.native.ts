import { applicationId } from 'expo-application';
import { ResultCode, startActivityAsync } from 'expo-intent-launcher';
import { Linking } from 'react-native';
import type { LockAnswer, PhoneSettingsPort } from './phoneSettings.types';

export type * from './phoneSettings.types';

/** Those of the application's own activity, which app.config.js adds. */
const LOCK_ANSWERS: Readonly<Record<number, LockAnswer>> = {
  [ResultCode.Success]: 'opened',
  [ResultCode.FirstUser]: 'none',
};

export const phoneSettings: PhoneSettingsPort = {
  openApplicationPage: () => Linking.openSettings(),
  async openActivity(action, data) {
    await startActivityAsync(action, { data });
  },
  async openMakersPage(packageName, className) {
    await startActivityAsync('android.intent.action.MAIN', { packageName, className });
  },
  async askForLock() {
    const className = `${applicationId}.PhoneLockActivity`;
    const { resultCode } = await startActivityAsync('android.intent.action.MAIN', { className });
    return LOCK_ANSWERS[resultCode] ?? 'refused';
  },
};
