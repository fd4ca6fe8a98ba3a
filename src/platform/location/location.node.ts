import { phoneLink } from '../node/phoneLink';
import { simulatedLocation } from '../simulated/location';

export type * from './location.types';

export const location = simulatedLocation(phoneLink);
