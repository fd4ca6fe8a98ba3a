import { phoneLink } from '../node/phoneLink';
import { simulatedPhoneSettings } from '../simulated/phoneSettings';

export type * from './phoneSettings.types';

export const phoneSettings = simulatedPhoneSettings(phoneLink);
