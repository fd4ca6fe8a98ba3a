/*
 * Reads each fact about the device from the link's local state at the moment of asking, without a
 * call to the phone, so an update of that state shows in the next answer.
 */
import type { DevicePort } from '../device/device.types';
import type { PhoneLink } from './phoneLink';

export const simulatedDevice = (link: () => PhoneLink): DevicePort => ({
  os: () => link().state.device.os,
  hardware: () => link().state.device.hardware,
  isPhysical: () => link().state.device.isPhysical,
  environmentName: () => link().state.device.environmentName,
  build: () => link().state.device.build,
  update: () => link().state.device.update,
  configurationExtras: () => link().state.device.configurationExtras,
  environment: () => link().state.device.environment,
  languages: () => link().state.device.languages,
});
