import { singleFlight } from '@/utils/async';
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
  let isOpen = false;
  /** As the library does with its patch: what cannot be opened is tried again, and kept. */
  const open = singleFlight(async () => {
    for (let tries = 0; tries < 2 && !isOpen; tries += 1) {
      const failure = await Promise.resolve(faults.strike('keyValue', 'open', '')).catch((error: Error) => error);
      isOpen = failure === null;
    }
    if (!isOpen) throw new Error('Database Error');
  });
  /** Null lets the operation pass, on the caller's own turn. */
  const strike = (operation: 'read' | 'write', key: string) => {
    const meetFaults = () => faults.strike('keyValue', operation, key);
    return isOpen ? meetFaults() : open().then(meetFaults);
  };
  return {
    async getItem(key) {
      await strike('read', key);
      const text = texts.read(key);
      if (text !== null && Buffer.byteLength(text) > LONGEST_READ_BYTES) {
        throw new Error('Row too big to fit into CursorWindow requiredPos=0, totalRows=1');
      }
      return text;
    },
    async setItem(key, value) {
      await strike('write', key);
      texts.write(key, value);
    },
    async removeItem(key) {
      await strike('write', key);
      texts.remove(key);
    },
    async multiRemove(keys) {
      for (const key of keys) {
        await strike('write', key);
        texts.remove(key);
      }
    },
    async getAllKeys() {
      await strike('read', '');
      return texts.keys();
    },
  };
}
