import { battery } from '#platform/battery';

export type PowerMode = 'normal' | 'low' | 'critical';

export interface Power {
  /** From 0 to 1; null where the phone does not tell. */
  batteryLevel: number | null;
  isLowPowerMode: boolean;
}

const LOW_BATTERY_LEVEL = 0.2;
const CRITICAL_BATTERY_LEVEL = 0.15;

export function powerModeOf({ batteryLevel, isLowPowerMode }: Power): PowerMode {
  const level = batteryLevel ?? 1;
  if (level < CRITICAL_BATTERY_LEVEL) return 'critical';
  return isLowPowerMode || level < LOW_BATTERY_LEVEL ? 'low' : 'normal';
}

/** Tells the present state and then every change. Answers its stop; a phone that cannot tell says nothing. */
export async function followPower(listener: (change: Partial<Power>) => void): Promise<() => void> {
  const stops: (() => void)[] = [];
  try {
    listener({ batteryLevel: await battery.level(), isLowPowerMode: await battery.isLowPowerMode() });
    stops.push(battery.onLevel((batteryLevel) => listener({ batteryLevel })));
    stops.push(battery.onLowPowerMode((isLowPowerMode) => listener({ isLowPowerMode })));
  } catch {
    // The mode stays as it is.
  }
  return () => {
    for (const stop of stops) stop();
  };
}
