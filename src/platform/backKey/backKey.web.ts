export { simulatedBackKey as backKey } from '../simulated/backKey';
export type * from './backKey.types';
