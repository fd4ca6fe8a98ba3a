import * as Battery from 'expo-battery';
import type { BatteryPort, BatteryState } from './battery.types';

export type * from './battery.types';

const STATES: Partial<Record<Battery.BatteryState, BatteryState>> = {
  [Battery.BatteryState.UNPLUGGED]: 'unplugged',
  [Battery.BatteryState.CHARGING]: 'charging',
  [Battery.BatteryState.FULL]: 'full',
};

const known = (level: number) => (level >= 0 ? level : null);

export const battery: BatteryPort = {
  level: async () => known(await Battery.getBatteryLevelAsync()),
  state: async () => STATES[await Battery.getBatteryStateAsync()] ?? 'unknown',
  isLowPowerMode: () => Battery.isLowPowerModeEnabledAsync(),
  onLevel(listener) {
    const subscription = Battery.addBatteryLevelListener(({ batteryLevel }) => listener(known(batteryLevel)));
    return () => subscription.remove();
  },
  onLowPowerMode(listener) {
    const subscription = Battery.addLowPowerModeListener(({ lowPowerMode }) => listener(lowPowerMode));
    return () => subscription.remove();
  },
};
