/*
 * Decides whether map packs may be downloaded now. checkOfflineEligibility reads network and
 * battery together and passes them to isDownloadEligible, which holds the rules and touches no
 * device.
 */
import { battery } from '#platform/battery';
import { network } from '#platform/network';

export type OfflineEligibility =
  | { eligible: true; reason: 'ok' }
  | { eligible: false; reason: 'offline' | 'metered' | 'low_battery' | 'eligibility_error' };

const MIN_BATTERY_LEVEL = 0.3;

/** The map is never paid for with the worker's mobile data, nor with the battery that his attendance needs. */
export function isDownloadEligible(phone: {
  isConnected: boolean;
  /** Or any other connection that costs nothing. */
  isWifi: boolean;
  isCharging: boolean;
  /** 0 to 1; null when unknown. */
  batteryLevel: number | null;
  minBatteryLevel?: number;
}): OfflineEligibility {
  const { isConnected, isWifi, isCharging, batteryLevel, minBatteryLevel = MIN_BATTERY_LEVEL } = phone;
  // The first failing check names the reason, so an offline phone with a low battery reports
  // 'offline'.
  if (!isConnected) return { eligible: false, reason: 'offline' };
  if (!isWifi) return { eligible: false, reason: 'metered' };
  // Charging outweighs any level. Otherwise the level must be known and at least the minimum: 0.3
  // passes, 0.25 and null do not.
  const hasPower = isCharging || (batteryLevel !== null && batteryLevel >= minBatteryLevel);
  return hasPower ? { eligible: true, reason: 'ok' } : { eligible: false, reason: 'low_battery' };
}

export async function checkOfflineEligibility(): Promise<OfflineEligibility> {
  try {
    // A battery reading that fails becomes null and is judged as unknown, whereas a failing
    // network query ends in the catch below.
    const [connection, batteryLevel, state] = await Promise.all([
      network.fetch(),
      battery.level().catch(() => null),
      battery.state().catch(() => null),
    ]);
    return isDownloadEligible({
      isConnected: connection.isConnected === true,
      isWifi: connection.type === 'wifi' || connection.isExpensive === false,
      isCharging: state === 'charging' || state === 'full',
      batteryLevel,
    });
  } catch {
    return { eligible: false, reason: 'eligibility_error' };
  }
}
