import { phoneLink } from '../node/phoneLink';
import { simulatedNfc } from '../simulated/nfc';

export type * from './nfc.types';

export const nfc = simulatedNfc(phoneLink);
