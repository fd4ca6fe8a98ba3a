import { simulatedPhoneSettings } from '../simulated/phoneSettings';
import { phoneLink } from '../web/phoneLink';

export type * from './phoneSettings.types';

export const phoneSettings = simulatedPhoneSettings(phoneLink);
