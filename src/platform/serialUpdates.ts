import type { KeyValueStore } from './keyValue.types';

/** Lets updates of one key wait for one another; keys do not wait for other keys. */
export function withSerialUpdates(store: Omit<KeyValueStore, 'update'>): KeyValueStore {
  const tails = new Map<string, Promise<unknown>>();
  return Object.assign(store, {
    update(key: string, change: Parameters<KeyValueStore['update']>[1]) {
      const turn = (tails.get(key) ?? Promise.resolve()).then(async () => {
        const current = await store.getItem(key);
        const next = await change(current);
        if (next === null) {
          if (current !== null) await store.removeItem(key);
        } else if (next !== current) {
          await store.setItem(key, next);
        }
        return next;
      });
      const settled = turn.catch(() => undefined);
      tails.set(key, settled);
      settled.then(() => {
        if (tails.get(key) === settled) tails.delete(key);
      });
      return turn;
    },
  });
}
