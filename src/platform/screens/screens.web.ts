import { showBackKeyToRouter } from '../web/routerBackKey';
import { showLinksToRouter } from '../web/routerLinks';
import type { ScreensPort } from './screens.types';

export type * from './screens.types';

export const screens: ScreensPort = {
  register() {
    require('expo-router/entry');
    const { router } = require('expo-router') as typeof import('expo-router');
    showLinksToRouter(router);
    showBackKeyToRouter(router);
  },
};
