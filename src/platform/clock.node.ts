import type { Clock } from './clock.types';
import { longTimers } from './longTimers';

export type * from './clock.types';

export const clock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  ...longTimers,
};
