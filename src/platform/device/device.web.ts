import { simulatedDevice } from '../simulated/device';
import { phoneLink } from '../web/phoneLink';

export type * from './device.types';

export const device = simulatedDevice(phoneLink);
