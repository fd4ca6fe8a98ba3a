export type * from './modelRunner.types';
export { withoutModels as modelRunner } from './withoutModels';
