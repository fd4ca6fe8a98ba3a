import { createQueues } from '../serialUpdates';
import type { KeyValueStore, PlainKeyValueStore } from './keyValue.types';
import { isSealed, openText, sealText } from './textSeal';

/** Says that something was sealed, should the phone's keystore not find the key at once. */
const HAS_SEALED = '@sealed_texts_v1';

/** What is sealed is read as if it were not. Nobody has to know which texts are. */
export function withSealedTexts(store: PlainKeyValueStore): KeyValueStore {
  let isPrivate = (_key: string) => false;
  let isNoted = false;

  const open = async (entry: string | null) => (entry === null ? null : openText(entry));
  const seal = async (text: string): Promise<string> => {
    const sealed = await sealText(text, async () => (await store.getItem(HAS_SEALED)) !== null);
    if (!isNoted) await store.setItem(HAS_SEALED, 'true');
    isNoted = true;
    return sealed;
  };

  /** Sealing takes its time: what comes later must not be overtaken by it. */
  const { enqueue, isBusy, afterOthers } = createQueues();

  return {
    ...store,
    getItem: async (key) => open(await store.getItem(key)),
    async setItem(key, text) {
      if (isPrivate(key)) await enqueue(key, async () => store.setItem(key, await seal(text)));
      else await afterOthers(key, () => store.setItem(key, text));
    },
    removeItem: (key) => afterOthers(key, () => store.removeItem(key)),
    async multiRemove(keys) {
      await Promise.all([
        store.multiRemove(keys.filter((key) => !isBusy(key))),
        ...keys.filter(isBusy).map((key) => enqueue(key, () => store.removeItem(key))),
      ]);
    },
    async update(key, change) {
      let next: string | null = null;
      const write = () =>
        store.update(key, async (entry) => {
          const text = await open(entry);
          next = await change(text);
          if (next === text) return entry;
          return next !== null && isPrivate(key) ? seal(next) : next;
        });
      await afterOthers(key, write);
      return next;
    },
    async sealWhere(isNowPrivate) {
      isPrivate = isNowPrivate;
      for (const key of await store.getAllKeys()) {
        if (isPrivate !== isNowPrivate) return;
        if (key === HAS_SEALED || !isPrivate(key)) continue;
        // A first look holds up nobody, should the store not answer.
        const found = await store.getItem(key);
        if (found === null || isSealed(found)) continue;
        await store.update(key, async (entry) => (entry === null || isSealed(entry) ? entry : seal(entry)));
      }
    },
  };
}
