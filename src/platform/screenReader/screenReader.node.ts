import { phoneLink } from '../node/phoneLink';
import { simulatedScreenReader } from '../simulated/screenReader';

export type * from './screenReader.types';

export const screenReader = simulatedScreenReader(phoneLink);
