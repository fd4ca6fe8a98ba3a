import * as Updates from 'expo-updates';
import type { UpdatesPort } from './updates.types';

export type * from './updates.types';

export const updates: UpdatesPort = {
  isEnabled: () => Updates.isEnabled,
  check: () => Updates.checkForUpdateAsync(),
  fetch: () => Updates.fetchUpdateAsync(),
  reload: () => Updates.reloadAsync(),
};
