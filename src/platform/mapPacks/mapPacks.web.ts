import { simulatedMapPacks } from '../simulated/mapPacks';
import { phoneLink } from '../web/phoneLink';

export type * from './mapPacks.types';

export const mapPacks = simulatedMapPacks(phoneLink);
