import { simulatedNfc } from '../simulated/nfc';
import { phoneLink } from '../web/phoneLink';

export type * from './nfc.types';

export const nfc = simulatedNfc(phoneLink);
