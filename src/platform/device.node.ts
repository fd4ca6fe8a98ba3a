import type { DevicePort } from './device.types';
import { phoneLink } from './node/phoneLink';
import { simulatedDevice } from './simulated/device';

export type * from './device.types';

export const device: DevicePort = {
  ...simulatedDevice(phoneLink),
  environment: () => process.env,
};
