import { HAS_SEALED, isSealed, openText, sealText } from '../seal';
import { createQueues } from '../serialUpdates';
import type { KeyValueStore, StoreOfLists } from './keyValue.types';
import { hasLeft, LeftMembers, openMembers } from './leftMembers';

/** What is sealed is read as if it were not. Nobody has to know which texts are. */
export function withSealedTexts(store: StoreOfLists): KeyValueStore {
  let isPrivate = (_key: string) => false;
  let isNoted = false;

  /** What earlier workers have left in the lists that were read or written since those were sealed; null for nothing. */
  const left = new Map<string, LeftMembers | null>();

  const open = async (entry: string | null) => (entry === null ? null : openMembers(await openText(entry)));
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
  /** With what is only being made ready: a sealing would miss it. */
  const getAllKeys = async () => {
    await Promise.allSettled(sealing);
    return store.getAllKeys();
  };

  const sealStored = async (key: string) => {
    // A first look holds up nobody, should the store not answer.
    const found = await store.getItem(key);
    if (found === null || isSealed(found)) return;
    await store.update(key, async (entry) => (entry === null || isSealed(entry) ? entry : seal((await open(entry))!)));
  };

  /** The text is made ready while later calls wait. */
  const writeSealed = async (key: string, write: () => Promise<{ end: Promise<void> }>) => {
    const begun = enqueue(key, write);
    sealing.add(begun);
    return (await begun.finally(() => sealing.delete(begun))).end;
  };

  const findLeft = async (key: string): Promise<LeftMembers | null> => {
    const entry = await store.getItem(key);
    return hasLeft(entry) ? LeftMembers.in(entry) : null;
  };
  const readLeft = async (key: string): Promise<LeftMembers | null> => {
    if (!left.has(key)) left.set(key, await findLeft(key));
    return left.get(key)!;
  };
  const coverText = async (text: string, found: Promise<LeftMembers | null>): Promise<string> => {
    try {
      return (await (await found)?.coverText(text, seal)) ?? text;
    } catch {
      return text;
    }
  };
  const setItem: KeyValueStore['setItem'] = async (key, text) => {
    const isKnownWhole = left.get(key) === null || !text.startsWith('[');
    if (!isPrivate(key) && isKnownWhole) return call(key, () => store.setItem(key, text));
    return writeSealed(key, async () => {
      const covered = isPrivate(key) ? sealIfPossible(text) : coverText(text, readLeft(key));
      return { end: store.setItem(key, await covered) };
    });
  };
  const setList: KeyValueStore['setList'] = async (key, members) => {
    if (isPrivate(key)) return setItem(key, `[${members.join()}]`);
    if (left.get(key) === null) return call(key, () => store.setList(key, members));
    return writeSealed(key, async () => {
      const covered = await readLeft(key)
        .then((found) => found?.cover(members, seal))
        .catch(() => undefined);
      return { end: store.setList(key, covered ?? members) };
    });
  };

  return {
    ...store,
    async getItem(key) {
      const entry = await call(key, () => store.getItem(key));
      if (!isPrivate(key) && !hasLeft(entry)) left.set(key, null);
      return open(entry);
    },
    setItem,
    setList,
    getAllKeys,
    removeItem,
    multiRemove: (keys) => removeAll(keys, store.multiRemove, removeItem),
    async update(key, change) {
      let next: string | null = null;
      await call(key, () =>
        store.update(key, async (entry) => {
          const text = await open(entry);
          next = await change(text);
          if (next === text) return entry;
          if (next === null) return null;
          if (isPrivate(key)) return sealIfPossible(next);
          return hasLeft(entry) ? coverText(next, LeftMembers.in(entry)) : next;
        }),
      );
      return next;
    },
    async sealWhere(isNowPrivate) {
      for (const key of left.keys()) if (isPrivate(key) || isNowPrivate(key)) left.delete(key);
      isPrivate = isNowPrivate;
      const failures: unknown[] = [];
      for (const key of await getAllKeys()) {
        if (isPrivate !== isNowPrivate) return;
        if (key === HAS_SEALED || !isPrivate(key)) continue;
        // One that can never be read must not leave all others open.
        await sealStored(key).catch((error) => failures.push(error));
      }
      if (failures.length > 0) throw failures[0];
    },
  };
}
