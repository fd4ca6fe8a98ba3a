import { HAS_SEALED, isSealed, openText, sealText } from '../seal';
import { createQueues } from '../serialUpdates';
import type { KeyValueStore, StoreOfLists } from './keyValue.types';

/** What is sealed is read as if it were not. Nobody has to know which texts are. */
export function withSealedTexts(store: StoreOfLists): KeyValueStore {
  let isPrivate = (_key: string) => false;
  let isNoted = false;

  const open = async (entry: string | null) => (entry === null ? null : openText(entry));
  const seal = async (text: string): Promise<string> => {
    const sealed = await sealText(text, async () => (await store.getItem(HAS_SEALED)) !== null);
    if (!isNoted) await store.setItem(HAS_SEALED, 'true');
    isNoted = true;
    return sealed;
  };
  /** What the keystore holds up must not be lost. It lies in the clear until the next sealing. */
  const sealIfPossible = (text: string) => seal(text).catch(() => text);

  /**
   * Sealing takes its time, and what comes later must not be overtaken by it. Only the calls wait for one another, not
   * their ends: one that the store never answers holds up nobody.
   */
  const { enqueue, isBusy, removeAll } = createQueues();
  const sealing = new Set<Promise<unknown>>();
  const call = async <T>(key: string, begin: () => Promise<T>): Promise<T> => {
    if (!isBusy(key)) return begin();
    const begun = await enqueue(key, async () => ({ end: begin() }));
    return begun.end;
  };

  const removeItem = (key: string) => call(key, () => store.removeItem(key));

  const sealStored = async (key: string) => {
    // A first look holds up nobody, should the store not answer.
    const found = await store.getItem(key);
    if (found === null || isSealed(found)) return;
    await store.update(key, async (entry) => (entry === null || isSealed(entry) ? entry : seal(entry)));
  };

  const setItem: KeyValueStore['setItem'] = async (key, text) => {
    if (!isPrivate(key)) return call(key, () => store.setItem(key, text));
    const begun = enqueue(key, async () => {
      const sealed = await sealIfPossible(text);
      return { end: store.setItem(key, sealed) };
    });
    sealing.add(begun);
    return (await begun.finally(() => sealing.delete(begun))).end;
  };

  return {
    ...store,
    getItem: async (key) => open(await call(key, () => store.getItem(key))),
    setItem,
    setList: (key, members) =>
      isPrivate(key) ? setItem(key, `[${members.join()}]`) : call(key, () => store.setList(key, members)),
    async getAllKeys() {
      await Promise.allSettled(sealing);
      return store.getAllKeys();
    },
    removeItem,
    multiRemove: (keys) => removeAll(keys, store.multiRemove, removeItem),
    async update(key, change) {
      let next: string | null = null;
      await call(key, () =>
        store.update(key, async (entry) => {
          const text = await open(entry);
          next = await change(text);
          if (next === text) return entry;
          return next !== null && isPrivate(key) ? sealIfPossible(next) : next;
        }),
      );
      return next;
    },
    async sealWhere(isNowPrivate) {
      isPrivate = isNowPrivate;
      const failures: unknown[] = [];
      for (const key of await store.getAllKeys()) {
        if (isPrivate !== isNowPrivate) return;
        if (key === HAS_SEALED || !isPrivate(key)) continue;
        // One that can never be read must not leave all others open.
        await sealStored(key).catch((error) => failures.push(error));
      }
      if (failures.length > 0) throw failures[0];
    },
  };
}
