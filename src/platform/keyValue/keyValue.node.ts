import { FolderOfTexts } from '../node/folderOfTexts';
import { phonePath } from '../node/phoneFolder';
import { ownStorageFaults } from '../node/storageFaults';
import { withSerialUpdates } from '../serialUpdates';
import type { KeyValueStore } from './keyValue.types';

export type * from './keyValue.types';

export function createKeyValueStore(folder: () => string, faults = ownStorageFaults): KeyValueStore {
  const texts = new FolderOfTexts(folder);
  return withSerialUpdates({
    async getItem(key) {
      await faults.strike('keyValue', 'read', key);
      return texts.read(key);
    },
    async setItem(key, value) {
      await faults.strike('keyValue', 'write', key);
      texts.write(key, value);
    },
    async removeItem(key) {
      await faults.strike('keyValue', 'write', key);
      texts.remove(key);
    },
    async multiRemove(keys) {
      for (const key of keys) {
        await faults.strike('keyValue', 'write', key);
        texts.remove(key);
      }
    },
    async getAllKeys() {
      await faults.strike('keyValue', 'read', '');
      return texts.keys();
    },
  });
}

export const keyValue = createKeyValueStore(() => phonePath('keyValue'));
