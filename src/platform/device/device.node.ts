import { phoneLink } from '../node/phoneLink';
import { simulatedDevice } from '../simulated/device';
import type { DevicePort } from './device.types';

export type * from './device.types';

export const device: DevicePort = {
  ...simulatedDevice(phoneLink),
  environment: () => process.env,
};
