import { type NetworkState, network } from '#platform/network';
import { saysOffline } from '@/services/foundation/phoneOnline';
import { resolveAdaptiveHeartbeatPolicy } from '@/services/foundation/reliability/heartbeat';
import type { OfflineSyncService } from './offlineSyncService';
import type { NetworkClass } from './status';
import { withBoundedTimeout } from './timing';

/** Some phones never answer. */
const READ_LIMIT_MS = 5000;

export function mapNetworkClass(state: NetworkState | null | undefined): NetworkClass {
  if (!state || saysOffline(state)) return 'offline';
  return state.type === 'wifi' || state.type === 'cellular' ? state.type : 'unknown';
}

/** Rejects with the label and "_timeout" when the phone does not answer in time. */
export function readNetworkState(label = 'network_state'): Promise<NetworkState> {
  return withBoundedTimeout(network.fetch(), READ_LIMIT_MS, label);
}

export function applyNetworkState(engine: OfflineSyncService, state: NetworkState): void {
  engine.status.isOnline = !saysOffline(state);
  engine.lastNetworkClass = mapNetworkClass(state);
}

/** For a process that was just woken, where no change of the network has been reported yet. */
export async function refreshNetworkStatus(engine: OfflineSyncService): Promise<boolean> {
  try {
    applyNetworkState(engine, await readNetworkState());
    engine.notifyListeners();
  } catch {
    // What was last known still counts.
  }
  return engine.status.isOnline;
}

/** Publishes how often this phone should report itself; the engine schedules nothing by it. */
export async function applyAdaptiveHeartbeatPolicy(engine: OfflineSyncService, _reason: string): Promise<void> {
  const { isOnline, batteryLevel, isLowBatteryMode, criticalPendingCount } = engine.status;
  const { lastNetworkClass: networkClass } = engine;
  const policy = resolveAdaptiveHeartbeatPolicy({
    isOnline,
    networkClass,
    batteryLevel,
    isLowBatteryMode,
    criticalPendingCount,
  });
  Object.assign(engine.status, {
    heartbeatIntervalSeconds: policy.intervalSeconds,
    heartbeatCadenceClass: policy.cadenceClass,
    heartbeatNetworkClass: policy.networkClass,
    heartbeatReasonCode: policy.reasonCode,
    heartbeatReason: policy.reason,
  } satisfies Partial<OfflineSyncService['status']>);
  engine.notifyListeners();
}
