import type { Clock } from './clock.types';
import { createLongTimers } from './longTimers';

export type * from './clock.types';

const { setTimeout, clearTimeout, setInterval, clearInterval } = createLongTimers();

export const clock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  setTimeout,
  clearTimeout,
  setInterval,
  clearInterval,
};
