import { simulatedStartupTrail } from './simulated/startupTrail';
import { phoneLink } from './web/phoneLink';

export type * from './startupTrail.types';

export const startupTrail = simulatedStartupTrail(phoneLink);
