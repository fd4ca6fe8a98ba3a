import { simulatedUpdates } from './simulated/updates';
import type { UpdatesPort } from './updates.types';
import { phoneLink } from './web/phoneLink';

export type * from './updates.types';

export const updates: UpdatesPort = {
  ...simulatedUpdates(phoneLink),
  reload: async () => location.reload(),
};
