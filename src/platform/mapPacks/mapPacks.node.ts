import { phoneLink } from '../node/phoneLink';
import { simulatedMapPacks } from '../simulated/mapPacks';

export type * from './mapPacks.types';

export const mapPacks = simulatedMapPacks(phoneLink);
