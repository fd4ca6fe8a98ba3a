import AsyncStorage from '@react-native-async-storage/async-storage';
import { withSerialUpdates } from '../serialUpdates';
import { withLongTexts } from './longTexts';
import { withSealedTexts } from './sealedTexts';

export type * from './keyValue.types';

export const keyValue = withSealedTexts(
  withLongTexts(
    withSerialUpdates({
      getItem: (key) => AsyncStorage.getItem(key),
      setItem: (key, value) => AsyncStorage.setItem(key, value),
      removeItem: (key) => AsyncStorage.removeItem(key),
      multiRemove: (keys) => AsyncStorage.multiRemove(keys),
      getAllKeys: async () => [...(await AsyncStorage.getAllKeys())],
    }),
  ),
);
