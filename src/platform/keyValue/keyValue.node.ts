import { FolderOfTexts } from '../node/folderOfTexts';
import { phonePath } from '../node/phoneFolder';
import { ownStorageFaults } from '../node/storageFaults';
import { withSerialUpdates } from '../serialUpdates';
import type { KeyValueStore } from './keyValue.types';
import { withLongTexts } from './longTexts';

export type * from './keyValue.types';

/** A longer entry is written without a complaint. */
const LONGEST_READ_BYTES = 2_000_000;

/** Android's own store. */
export function createKeyValueEntries(folder: () => string, faults = ownStorageFaults): Omit<KeyValueStore, 'update'> {
  const texts = new FolderOfTexts(folder);
  return {
    async getItem(key) {
      await faults.strike('keyValue', 'read', key);
      const text = texts.read(key);
      if (text !== null && Buffer.byteLength(text) > LONGEST_READ_BYTES) {
        throw new Error('Row too big to fit into CursorWindow requiredPos=0, totalRows=1');
      }
      return text;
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
  };
}

export const createKeyValueStore = (folder: () => string, faults = ownStorageFaults): KeyValueStore =>
  withLongTexts(withSerialUpdates(createKeyValueEntries(folder, faults)));

export const keyValue = createKeyValueStore(() => phonePath('keyValue'));
