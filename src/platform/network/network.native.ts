import NetInfo, { type NetInfoState } from '@react-native-community/netinfo';
import type { NetworkPort, NetworkState } from './network.types';

export type * from './network.types';

const stateOf = ({ isConnected, isInternetReachable, type, details }: NetInfoState): NetworkState => ({
  isConnected,
  isInternetReachable,
  type,
  isExpensive: details?.isConnectionExpensive,
});

export const network: NetworkPort = {
  fetch: async () => stateOf(await NetInfo.fetch()),
  subscribe: (listener) => NetInfo.addEventListener((state) => listener(stateOf(state))),
};
