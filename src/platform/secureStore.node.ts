import { FolderOfTexts } from './node/folderOfTexts';
import { phonePath } from './node/phoneFolder';
import type { SecureStore, SecureStoreOptions } from './secureStore.types';

export type * from './secureStore.types';

export function createSecureStore(folder: () => string): SecureStore {
  const texts = new FolderOfTexts(folder);
  const name = (key: string, options?: SecureStoreOptions) => (options?.service ? `${options.service}/${key}` : key);
  return {
    async getItem(key, options) {
      return texts.read(name(key, options));
    },
    async setItem(key, value, options) {
      texts.write(name(key, options), value);
    },
    async deleteItem(key, options) {
      texts.remove(name(key, options));
    },
  };
}

export const secureStore = createSecureStore(() => phonePath('secure'));
