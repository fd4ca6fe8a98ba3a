import { BackHandler } from 'react-native';
import type { BackKeyPort } from './backKey.types';

export type * from './backKey.types';

export const backKey: BackKeyPort = {
  subscribe(handler) {
    const subscription = BackHandler.addEventListener('hardwareBackPress', handler);
    return () => subscription.remove();
  },
};
