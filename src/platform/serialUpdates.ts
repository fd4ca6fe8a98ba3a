import { createKeyedChain } from '../utils/async';
import type { KeyValueStore } from './keyValue.types';

/** Lets updates of one key wait for one another; keys do not wait for other keys. */
export function withSerialUpdates(store: Omit<KeyValueStore, 'update'>): KeyValueStore {
  const inTurn = createKeyedChain();
  return {
    ...store,
    update: (key, change) =>
      inTurn(key, async () => {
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
