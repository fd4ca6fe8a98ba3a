import { FolderOfTexts } from '../node/folderOfTexts';
import { phonePath } from '../node/phoneFolder';
import { ownStorageFaults } from '../node/storageFaults';
import type { SecureStore, SecureStoreOptions } from './secureStore.types';

export type * from './secureStore.types';

const PHONE_KEY = /^[\w.-]+$/;

export function createSecureStore(folder: () => string, faults = ownStorageFaults): SecureStore {
  const texts = new FolderOfTexts(folder);
  const name = (key: string, options?: SecureStoreOptions) => {
    if (!PHONE_KEY.test(key)) throw new Error(`The phone's keystore takes no key like "${key}"`);
    return options?.service ? `${options.service}/${key}` : key;
  };
  return {
    async getItem(key, options) {
      await faults.strike('secureStore', 'read', key);
      return texts.read(name(key, options));
    },
    async setItem(key, value, options) {
      await faults.strike('secureStore', 'write', key);
      texts.write(name(key, options), value);
    },
    async deleteItem(key, options) {
      await faults.strike('secureStore', 'write', key);
      texts.remove(name(key, options));
    },
  };
}

export const secureStore = createSecureStore(() => phonePath('secure'));
