import { simulatedLocation } from '../simulated/location';
import { phoneLink } from '../web/phoneLink';

export type * from './location.types';

export const location = simulatedLocation(phoneLink);
