import type { NetworkState } from '#platform/network';
import type { NetworkClass } from './status';

type Reachability = Pick<NetworkState, 'isConnected' | 'isInternetReachable'>;

/** A phone that does not know whether the internet answers counts as online as long as it is connected. */
export function isOnline(state: Reachability | null | undefined): boolean {
  return state?.isConnected === true && state.isInternetReachable !== false;
}

export function mapNetworkClass(state: NetworkState | null | undefined): NetworkClass {
  if (!state || !isOnline(state)) return 'offline';
  return state.type === 'wifi' || state.type === 'cellular' ? state.type : 'unknown';
}
