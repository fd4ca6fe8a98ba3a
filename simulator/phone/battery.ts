/*
 * Answers the application's battery reads from a kept reading, and emits an event to the host when
 * a change alters the level or the low-power mode.
 */
import type { BatteryReading, PhoneServices } from '@/platform/simulated/protocol';
import type { ApplicationHost } from './applicationHost';
import type { Keep } from './parts';

/** It runs down only when somebody says so. */
export function createBattery(keep: Keep, host: ApplicationHost) {
  const kept = keep<BatteryReading>('battery', { level: 0.8, isPluggedIn: false, isLowPowerMode: false });
  const service: PhoneServices['battery'] = { read: async () => kept.value };
  return {
    service,
    control: {
      state: () => kept.value,
      set(next: Partial<BatteryReading>) {
        // A change replaces the held object, so this one still has the old values: setting level
        // 0.8 over 0.8 emits nothing.
        const before = kept.value;
        kept.change(next);
        const { level, isLowPowerMode } = kept.value;
        if (level !== before.level) host.emit('batteryLevel', level);
        if (isLowPowerMode !== before.isLowPowerMode) host.emit('lowPowerMode', isLowPowerMode);
      },
    },
  };
}
