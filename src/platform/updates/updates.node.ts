import { phoneLink } from '../node/phoneLink';
import { simulatedUpdates } from '../simulated/updates';

export type * from './updates.types';

export const updates = simulatedUpdates(phoneLink);
