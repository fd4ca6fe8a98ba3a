import { phoneLink } from '../node/phoneLink';
import { simulatedLocation } from '../simulated/location';
import { answeringLocation } from './answering';

export type * from './location.types';

export const location = answeringLocation(simulatedLocation(phoneLink));
