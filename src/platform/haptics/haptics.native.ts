import * as Haptics from 'expo-haptics';
import { Vibration } from 'react-native';
import type { HapticNotice, HapticsPort, Impact } from './haptics.types';

export type * from './haptics.types';

const impacts: Record<Impact, Haptics.ImpactFeedbackStyle> = {
  light: Haptics.ImpactFeedbackStyle.Light,
  medium: Haptics.ImpactFeedbackStyle.Medium,
  heavy: Haptics.ImpactFeedbackStyle.Heavy,
};
const notices: Record<HapticNotice, Haptics.NotificationFeedbackType> = {
  success: Haptics.NotificationFeedbackType.Success,
  warning: Haptics.NotificationFeedbackType.Warning,
  error: Haptics.NotificationFeedbackType.Error,
};

function quietly(shake: () => Promise<void> | void): void {
  Promise.resolve()
    .then(shake)
    .catch(() => undefined);
}

export const haptics: HapticsPort = {
  impact: (style) => quietly(() => Haptics.impactAsync(impacts[style])),
  selection: () => quietly(() => Haptics.selectionAsync()),
  notification: (kind) => quietly(() => Haptics.notificationAsync(notices[kind])),
  vibrate: (pattern) => quietly(() => Vibration.vibrate([...pattern])),
};
