import { simulatedUpdates } from './simulated/updates';
import { phoneLink } from './web/phoneLink';

export type * from './updates.types';

export const updates = simulatedUpdates(phoneLink);
