export { simulatedClock as clock } from '../simulated/time';
export type * from './clock.types';
