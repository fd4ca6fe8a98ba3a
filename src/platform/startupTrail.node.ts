import { phoneLink } from './node/phoneLink';
import { simulatedStartupTrail } from './simulated/startupTrail';

export type * from './startupTrail.types';

export const startupTrail = simulatedStartupTrail(phoneLink);
