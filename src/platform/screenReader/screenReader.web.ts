import { simulatedScreenReader } from '../simulated/screenReader';
import { phoneLink } from '../web/phoneLink';

export type * from './screenReader.types';

export const screenReader = simulatedScreenReader(phoneLink);
