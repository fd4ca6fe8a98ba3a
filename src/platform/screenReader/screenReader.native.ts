import { AccessibilityInfo } from 'react-native';
import type { ScreenReaderPort } from './screenReader.types';

export type * from './screenReader.types';

export const screenReader: ScreenReaderPort = {
  isOn: () => AccessibilityInfo.isScreenReaderEnabled(),
  subscribe(listener) {
    const subscription = AccessibilityInfo.addEventListener('screenReaderChanged', listener);
    return () => subscription.remove();
  },
};
