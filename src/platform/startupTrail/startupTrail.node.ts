import { phonePath } from '../node/phoneFolder';
import { createTrailFolder } from '../node/trailFolder';

export type * from './startupTrail.types';

export const startupTrail = createTrailFolder(() => phonePath('startupTrail'));
