/*
 * Answers each battery question from a fresh reading by the phone, and passes on its events for
 * level and low power mode.
 */
import type { BatteryPort } from '../battery/battery.types';
import type { PhoneLink } from './phoneLink';

export const simulatedBattery = (link: () => PhoneLink): BatteryPort => {
  const read = () => link().services.battery.read();
  return {
    level: async () => (await read()).level,
    async state() {
      const { level, isPluggedIn } = await read();
      if (!isPluggedIn) return 'unplugged';
      // Plugged in, only a level of exactly 1 is full: 0.99 gives 'charging'.
      return level === 1 ? 'full' : 'charging';
    },
    isLowPowerMode: async () => (await read()).isLowPowerMode,
    onLevel: (listener) => link().on('batteryLevel', listener),
    onLowPowerMode: (listener) => link().on('lowPowerMode', listener),
  };
};
