import { keyValue } from '#platform/keyValue';

/** Cells of its own: in those of the key-value store itself it would be no second copy. */
const cellOf = (key: string) => `@mmkv:${key}`;

/** The fast key-value adapter. This build has no faster store than the key-value store, which it shares. */
export const mmkvStorage = {
  async initialize(): Promise<void> {},
  getItem: (key: string): Promise<string | null> => keyValue.getItem(cellOf(key)),
  setItem: (key: string, text: string): Promise<void> => keyValue.setItem(cellOf(key), text),
  removeItem: (key: string): Promise<void> => keyValue.removeItem(cellOf(key)),
  isMMKVActive: (): boolean => false,
};
