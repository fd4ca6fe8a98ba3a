import { simulatedLocation } from '../simulated/location';
import { phoneLink } from '../web/phoneLink';
import { answeringLocation } from './answering';

export type * from './location.types';

export const location = answeringLocation(simulatedLocation(phoneLink));
