import type { ScreensPort } from './screens.types';

export type * from './screens.types';

/** A process without a screen, as the phone starts one for background work. */
export const screens: ScreensPort = {
  register() {},
};
