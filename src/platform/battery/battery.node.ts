import { phoneLink } from '../node/phoneLink';
import { simulatedBattery } from '../simulated/battery';

export type * from './battery.types';

export const battery = simulatedBattery(phoneLink);
