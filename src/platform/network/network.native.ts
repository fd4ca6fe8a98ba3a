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
  /** The library tells each change twice at once, first with half of it, and tells the present state again when asked. */
  subscribe(listener) {
    let latest: NetworkState;
    let told = '';
    let isOver = false;
    const tell = () => {
      const text = JSON.stringify(latest);
      if (isOver || text === told) return;
      told = text;
      listener(latest);
    };
    const stop = NetInfo.addEventListener((state) => {
      latest = stateOf(state);
      void Promise.resolve().then(tell);
    });
    return () => {
      isOver = true;
      stop();
    };
  },
};
