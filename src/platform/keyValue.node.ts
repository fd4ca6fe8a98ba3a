import type { KeyValueStore } from './keyValue.types';
import { FolderOfTexts } from './node/folderOfTexts';
import { phonePath } from './node/phoneFolder';
import { withSerialUpdates } from './serialUpdates';

export type * from './keyValue.types';

export function createKeyValueStore(folder: () => string): KeyValueStore {
  const texts = new FolderOfTexts(folder);
  return withSerialUpdates({
    async getItem(key) {
      return texts.read(key);
    },
    async setItem(key, value) {
      texts.write(key, value);
    },
    async removeItem(key) {
      texts.remove(key);
    },
    async multiRemove(keys) {
      for (const key of keys) texts.remove(key);
    },
    async getAllKeys() {
      return texts.keys();
    },
  });
}

export const keyValue = createKeyValueStore(() => phonePath('keyValue'));
