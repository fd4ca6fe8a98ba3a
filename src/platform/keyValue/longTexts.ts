import type { PlainKeyValueStore } from './keyValue.types';

/** Android writes an entry of any length, but reads none back that is longer than about 2 MB. A character takes up to 3 bytes. */
const LONGEST_ENTRY = 600_000;
const IN_PARTS = /^in parts: ([ab]) (\d+)$/;
const PART = /#part-[ab]-\d+$/;

type PartNames = Map<string, Set<string>>;

const partNames = (key: string, set: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${key}#part-${set}-${index}`);

function namesIn(key: string, entry: string | null): string[] {
  const found = IN_PARTS.exec(entry ?? '');
  return found ? partNames(key, found[1]!, Number(found[2])) : [];
}

/** A character outside the basic plane is a pair, which no part may tear. */
function cut(text: string): string[] {
  const parts: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = start + LONGEST_ENTRY;
    if (/[\ud800-\udbff]/.test(text[end - 1] ?? '')) end -= 1;
    parts.push(text.slice(start, end));
    start = end;
  }
  return parts;
}

/**
 * Lets a text of any length be read back: a long one lies in parts, and its own entry names them. A new text has other
 * parts than the one before it, so that whoever is killed while writing leaves the old text whole.
 */
export function withLongTexts(store: PlainKeyValueStore): PlainKeyValueStore {
  let known: Promise<PartNames> | null = null;
  const knownParts = () => {
    known ??= listParts(store).catch((error) => {
      known = null;
      throw error;
    });
    return known;
  };

  const join = async (key: string, entry: string | null): Promise<string | null> => {
    const names = namesIn(key, entry);
    if (names.length === 0) return entry;
    const parts = await Promise.all(names.map((name) => store.getItem(name)));
    if (parts.includes(null)) throw new Error(`A part of "${key}" is missing`);
    return parts.join('');
  };
  /** Answers the entry for the text. */
  const split = async (key: string, text: string, before: string | null): Promise<string> => {
    if (text.length <= LONGEST_ENTRY && !IN_PARTS.test(text)) return text;
    const parts = cut(text);
    const set = IN_PARTS.exec(before ?? '')?.[1] === 'a' ? 'b' : 'a';
    const names = partNames(key, set, parts.length);
    const ofKey = await knownParts().then((all) => all.get(key) ?? all.set(key, new Set()).get(key)!);
    for (const [index, name] of names.entries()) {
      ofKey.add(name);
      await store.setItem(name, parts[index]!);
    }
    return `in parts: ${set} ${parts.length}`;
  };
  /** Nobody waits for it: what is left of a killed process goes with the next one. */
  const tidy = async (keys: readonly string[]): Promise<void> => {
    const all = await knownParts();
    for (const key of keys.filter((one) => all.has(one))) {
      await store.update(key, async (entry) => {
        const named = namesIn(key, entry);
        const ofKey = all.get(key) ?? new Set();
        const stale = [...ofKey].filter((name) => !named.includes(name));
        if (stale.length > 0) await store.multiRemove(stale);
        for (const name of stale) ofKey.delete(name);
        if (ofKey.size === 0) all.delete(key);
        return entry;
      });
    }
  };
  const tidied = async <T>(keys: readonly string[], work: Promise<T>): Promise<T> => {
    const answer = await work;
    tidy(keys).catch(() => undefined);
    return answer;
  };
  const update: PlainKeyValueStore['update'] = async (key, change) => {
    let next: string | null = null;
    const write = store.update(key, async (entry) => {
      const text = await join(key, entry);
      next = await change(text);
      if (next === text) return entry;
      return next === null ? null : split(key, next, entry);
    });
    await tidied([key], write);
    return next;
  };

  return {
    update,
    async getItem(key) {
      let text = await store.getItem(key);
      if (!IN_PARTS.test(text ?? '')) return text;
      // In turn with the writes, which replace parts.
      await store.update(key, async (entry) => {
        text = await join(key, entry);
        return entry;
      });
      return text;
    },
    async setItem(key, text) {
      // Without a look at the old text, which may be as long.
      const isLong = text.length > LONGEST_ENTRY || IN_PARTS.test(text);
      const write = isLong ? store.update(key, (entry) => split(key, text, entry)) : store.setItem(key, text);
      await tidied<unknown>([key], write);
    },
    removeItem: (key) => tidied([key], store.removeItem(key)),
    multiRemove: (keys) => tidied(keys, store.multiRemove(keys)),
    getAllKeys: async () => (await store.getAllKeys()).filter((key) => !PART.test(key)),
  };
}

/** Also removes those whose key is gone. */
async function listParts(store: PlainKeyValueStore): Promise<PartNames> {
  const keys = new Set(await store.getAllKeys());
  const parts: PartNames = new Map();
  const lost: string[] = [];
  for (const name of keys) {
    const key = name.replace(PART, '');
    if (key === name) continue;
    if (!keys.has(key)) lost.push(name);
    else parts.set(key, (parts.get(key) ?? new Set()).add(name));
  }
  if (lost.length > 0) await store.multiRemove(lost);
  return parts;
}
