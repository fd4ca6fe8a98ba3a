import { createKeyedChain } from '@/utils/async';
import type { PlainKeyValueStore } from './keyValue/keyValue.types';

/** One queue a key, which says whether somebody waits in it. */
export function createQueues() {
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
  const isBusy = (key: string) => waiting.has(key);
  const afterOthers = <T>(key: string, task: () => Promise<T>) => (isBusy(key) ? enqueue(key, task) : task());
  /** Keys for which nobody waits go at once, and together. */
  const removeAll = async (
    keys: readonly string[],
    removeTogether: PlainKeyValueStore['multiRemove'],
    removeInTurn: (key: string) => Promise<void>,
  ) => {
    const busy = keys.filter(isBusy);
    const idle = keys.filter((key) => !busy.includes(key));
    await Promise.all([removeTogether(idle), ...busy.map(removeInTurn)]);
  };
  return { enqueue, isBusy, afterOthers, removeAll };
}

/** Lets updates of one key wait for one another; keys do not wait for other keys. */
export function withSerialUpdates(store: Omit<PlainKeyValueStore, 'update'>): PlainKeyValueStore {
  /** An update that has read already would write the older value over what comes meanwhile. */
  const { enqueue, afterOthers, removeAll } = createQueues();
  const removeItem = (key: string) => afterOthers(key, () => store.removeItem(key));

  return {
    ...store,
    setItem: (key, value) => afterOthers(key, () => store.setItem(key, value)),
    removeItem,
    multiRemove: (keys) => removeAll(keys, store.multiRemove, removeItem),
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
