import { createKeyedChain } from '@/utils/async';
import type { KeyValueStore } from './keyValue/keyValue.types';

/** Lets updates of one key wait for one another; keys do not wait for other keys. */
export function withSerialUpdates(store: Omit<KeyValueStore, 'update'>): KeyValueStore {
  const inTurn = createKeyedChain();
  const waiting = new Map<string, number>();

  const enqueue = async <T>(key: string, task: () => Promise<T>): Promise<T> => {
    waiting.set(key, (waiting.get(key) ?? 0) + 1);
    try {
      return await inTurn(key, task);
    } finally {
      const left = waiting.get(key)! - 1;
      if (left > 0) waiting.set(key, left);
      else waiting.delete(key);
    }
  };
  /** An update that has read already would write the older value over it. */
  const afterUpdates = (key: string, write: () => Promise<void>) => (waiting.has(key) ? enqueue(key, write) : write());

  return {
    ...store,
    setItem: (key, value) => afterUpdates(key, () => store.setItem(key, value)),
    removeItem: (key) => afterUpdates(key, () => store.removeItem(key)),
    async multiRemove(keys) {
      const busy = keys.filter((key) => waiting.has(key));
      const idle = keys.filter((key) => !busy.includes(key));
      await Promise.all([store.multiRemove(idle), ...busy.map((key) => enqueue(key, () => store.removeItem(key)))]);
    },
    update: (key, change) =>
      enqueue(key, async () => {
        const current = await store.getItem(key);
        const next = await change(current);
        if (next === null) {
          if (current !== null) await store.removeItem(key);
        } else if (next !== current) {
          await store.setItem(key, next);
        }
        return next;
      }),
  };
}
