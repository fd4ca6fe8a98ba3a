import { simulatedHaptics } from '../simulated/haptics';
import { phoneLink } from '../web/phoneLink';

export type * from './haptics.types';

export const haptics = simulatedHaptics(phoneLink);
