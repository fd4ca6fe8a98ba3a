import type { ScreensPort } from './screens.types';

export type * from './screens.types';

export const screens: ScreensPort = {
  register() {
    require('expo-router/entry');
  },
};
