import { phoneLink } from '../node/phoneLink';
import { simulatedHaptics } from '../simulated/haptics';

export type * from './haptics.types';

export const haptics = simulatedHaptics(phoneLink);
