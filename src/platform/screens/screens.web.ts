import { showBackKeyToRouter } from '../web/routerBackKey';
import { showLaunchLinkToRouter, showLinksToRouter } from '../web/routerLinks';
import type { RedirectSystemPath, ScreensPort } from './screens.types';

export type * from './screens.types';

async function openScreens(redirectSystemPath: RedirectSystemPath): Promise<void> {
  await showLaunchLinkToRouter(redirectSystemPath);
  require('expo-router/entry');
  const { router } = require('expo-router') as typeof import('expo-router');
  showLinksToRouter(router, redirectSystemPath);
  showBackKeyToRouter(router);
}

export const screens: ScreensPort = {
  register: (redirectSystemPath) => void openScreens(redirectSystemPath),
};
