import { simulatedMotion } from '../simulated/motion';
import { phoneLink } from '../web/phoneLink';

export type * from './motion.types';

export const motion = simulatedMotion(phoneLink);
