import { phoneLink } from '../node/phoneLink';
import { simulatedMotion } from '../simulated/motion';

export type * from './motion.types';

export const motion = simulatedMotion(phoneLink);
