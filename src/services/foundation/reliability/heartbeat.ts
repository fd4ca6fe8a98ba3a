/*
 * Chooses how many seconds pass between heartbeats and says why, from the connection, the battery
 * and the state of the sync. The battery is classed first, then the cases are tried from most to
 * least pressing and the first match returns. Being offline or nearly empty outranks recovery of
 * unsent work, and recovery outranks saving a merely low battery. Nothing is stored between calls,
 * so the same input gives the same policy.
 */
import { isSyncTrouble } from './syncTruth';

export type HeartbeatNetworkClass = 'wifi' | 'cellular' | 'unknown' | 'offline';
export type HeartbeatBatteryClass = 'critical' | 'low' | 'normal' | 'unknown';
export type HeartbeatCadenceClass = 'offline_buffer' | 'conservative' | 'aggressive' | 'balanced';

interface BatteryInput {
  /** From 0 to 1. */
  batteryLevel?: number | null;
  isLowBatteryMode?: boolean | null;
}

export interface AdaptiveHeartbeatInput extends BatteryInput {
  isOnline: boolean;
  networkClass?: HeartbeatNetworkClass | null;
  criticalPendingCount?: number | null;
  syncTruthCode?: string | null;
}

export interface AdaptiveHeartbeatPolicy {
  intervalSeconds: number;
  cadenceClass: HeartbeatCadenceClass;
  networkClass: HeartbeatNetworkClass;
  batteryClass: HeartbeatBatteryClass;
  reasonCode: string;
  reason: string;
}

/**
 * The "other" figure serves an unknown or offline network.
 */
type SecondsByNetwork = { wifi: number; cellular: number; other: number };

const AGGRESSIVE: SecondsByNetwork = { wifi: 45, cellular: 60, other: 60 };
const BALANCED: SecondsByNetwork = { wifi: 60, cellular: 90, other: 120 };
const CONSERVATIVE: SecondsByNetwork = { wifi: 180, cellular: 240, other: 210 };
const RAREST: SecondsByNetwork = { wifi: 300, cellular: 300, other: 300 };

export function classifyHeartbeatBatteryClass({ batteryLevel, isLowBatteryMode }: BatteryInput): HeartbeatBatteryClass {
  // The mode is read before the level, so a level of 0.1 in this mode gives "low".
  if (isLowBatteryMode) return 'low';
  // A missing, null, NaN or infinite level becomes "unknown", which matches no battery case below
  // and so leaves the interval to the other inputs.
  if (typeof batteryLevel !== 'number' || !Number.isFinite(batteryLevel)) return 'unknown';
  // Both limits are inclusive: 0.15 is critical, 0.25 is low and 0.26 is normal.
  if (batteryLevel <= 0.15) return 'critical';
  return batteryLevel <= 0.25 ? 'low' : 'normal';
}

/** How often the phone reports itself, weighing unsent attendance against battery and network. */
export function resolveAdaptiveHeartbeatPolicy(input: AdaptiveHeartbeatInput): AdaptiveHeartbeatPolicy {
  // Being offline overrides the reported class, so a stale "wifi" with isOnline false still counts
  // as offline.
  const networkClass = input.isOnline ? (input.networkClass ?? 'unknown') : 'offline';
  const batteryClass = classifyHeartbeatBatteryClass(input);
  const choose = (
    cadenceClass: HeartbeatCadenceClass,
    seconds: SecondsByNetwork,
    reasonCode: string,
    reason: string,
  ) => ({
    intervalSeconds: networkClass === 'wifi' || networkClass === 'cellular' ? seconds[networkClass] : seconds.other,
    cadenceClass,
    networkClass,
    batteryClass,
    reasonCode,
    reason,
  });

  if (networkClass === 'offline') {
    return choose(
      'offline_buffer',
      RAREST,
      'offline_no_transport',
      'Fara internet: heartbeat local rar, sincronizare la reconectare.',
    );
  }
  // Stands before the recovery cases, so even a failed sync keeps the 300 seconds here.
  if (batteryClass === 'critical') {
    return choose(
      'conservative',
      RAREST,
      'critical_battery_protection',
      'Baterie critica: heartbeat rar pentru a pastra aplicatia activa.',
    );
  }
  if (isSyncTrouble(input.syncTruthCode)) {
    return choose(
      'aggressive',
      AGGRESSIVE,
      'sync_error_recovery',
      'Eroare de sincronizare: heartbeat accelerat pentru recuperare.',
    );
  }
  // Rounding down makes 0.5 count as nothing pending; null and NaN also fall through.
  if (Math.floor(input.criticalPendingCount ?? 0) > 0) {
    return choose(
      'aggressive',
      AGGRESSIVE,
      'critical_queue_recovery',
      'Pontaje critice in asteptare: heartbeat accelerat pentru confirmare server.',
    );
  }
  // Reached when nothing urgent waits: a low battery on wifi gets 180 seconds, but 45 if a
  // critical item is pending.
  if (batteryClass === 'low') {
    return choose(
      'conservative',
      CONSERVATIVE,
      'low_battery_mode',
      'Baterie redusa: heartbeat conservator pentru autonomie.',
    );
  }
  // Takes the aggressive seconds under the balanced class, so cellular gets 60 instead of the
  // steady 90.
  if (input.syncTruthCode === 'local_only_pending_sync') {
    return choose(
      'balanced',
      AGGRESSIVE,
      'pending_server_sync_recovery',
      'Sesiune locala in asteptare: heartbeat usor accelerat pana la confirmare.',
    );
  }
  return choose(
    'balanced',
    BALANCED,
    'steady_state_monitoring',
    'Flux stabil: heartbeat echilibrat pentru latenta si consum.',
  );
}
