import { simulatedUpdates } from '../simulated/updates';
import { phoneLink } from '../web/phoneLink';
import type { UpdatesPort } from './updates.types';

export type * from './updates.types';

export const updates: UpdatesPort = {
  ...simulatedUpdates(phoneLink),
  reload: async () => location.reload(),
};
