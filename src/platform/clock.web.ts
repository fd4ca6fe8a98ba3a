export type * from './clock.types';
export { simulatedClock as clock } from './simulated/time';
