import type { PlainKeyValueStore } from '../keyValue/keyValue.types';
import { FolderOfTexts } from './folderOfTexts';
import { ownStorageFaults } from './storageFaults';

/** A longer entry is written without a complaint. */
const LONGEST_READ_BYTES = 2_000_000;

/** Android's own store. */
export function createKeyValueEntries(
  folder: () => string,
  faults = ownStorageFaults,
): Omit<PlainKeyValueStore, 'update'> {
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
