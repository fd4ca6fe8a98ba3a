import NetInfo from '@react-native-community/netinfo';
import type { NetworkPort } from './network.types';

export type * from './network.types';

export const network: NetworkPort = {
  fetch: () => NetInfo.fetch(),
  subscribe: (listener) => NetInfo.addEventListener(listener),
};
