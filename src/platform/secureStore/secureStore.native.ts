import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  deleteItemAsync,
  getItemAsync,
  type SecureStoreOptions as NativeOptions,
  setItemAsync,
} from 'expo-secure-store';
import type { SecureStore, SecureStoreOptions } from './secureStore.types';

export type * from './secureStore.types';

const native = (options?: SecureStoreOptions): NativeOptions => ({
  keychainService: options?.service,
  keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
});

export const secureStore: SecureStore = {
  getItem: (key, options) => getItemAsync(key, native(options)),
  setItem: (key, value, options) => setItemAsync(key, value, native(options)),
  deleteItem: (key, options) => deleteItemAsync(key, native(options)),
};
