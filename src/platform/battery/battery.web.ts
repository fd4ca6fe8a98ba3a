import { simulatedBattery } from '../simulated/battery';
import { phoneLink } from '../web/phoneLink';

export type * from './battery.types';

export const battery = simulatedBattery(phoneLink);
