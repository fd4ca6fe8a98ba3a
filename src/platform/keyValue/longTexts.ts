import { crypto } from '#platform/crypto';
import type { PlainKeyValueStore, StoreOfLists } from './keyValue.types';
import { layOutList, lengthOf, PART_OF_LIST } from './listLayout';

/** Android writes an entry of any length, but reads none back that is longer than about 2 MB. A character takes up to 3 bytes. */
const LONGEST_ENTRY = 600_000;
/**
 * The first line of an entry whose text lies in parts. For a list it tells how many of the members in the lines below come
 * before those in the parts, and how many of each part's first members are no longer in the list.
 */
const IN_PARTS = /^in parts: (?:([ab]) (\d+)$|list (\d+)((?: [\da-f-]+:\d+)+)(?:\n|$))/;
const PART = /#part-[\da-f-]+$/;

/** The parts of each key by their names, and the members of a list that lie there, once they are known. */
type Parts = Map<string, Map<string, readonly string[] | null>>;

const partName = (key: string, id: string) => `${key}#part-${id}`;

const partNames = (key: string, set: string, count: number) =>
  Array.from({ length: count }, (_, index) => partName(key, `${set}-${index}`));

function partsOfList(entry: string | null): { id: string; from: number }[] {
  const [, , , , parts = ''] = IN_PARTS.exec(entry ?? '') ?? [];
  return [...parts.matchAll(/(\S+):(\d+)/g)].map(([, id, from]) => ({ id: id!, from: Number(from) }));
}

function namesIn(key: string, entry: string | null): string[] {
  const [, set, count] = IN_PARTS.exec(entry ?? '') ?? [];
  return set ? partNames(key, set, Number(count)) : partsOfList(entry).map(({ id }) => partName(key, id));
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
 * parts than the one before it, so that whoever is killed while writing leaves the old text whole. A list keeps the parts
 * in which nothing has changed.
 */
export function withLongTexts(store: PlainKeyValueStore): StoreOfLists {
  let known: Promise<Parts> | null = null;
  const knownParts = () => {
    known ??= listParts(store).catch((error) => {
      known = null;
      throw error;
    });
    return known;
  };
  const partsOf = async (key: string) => {
    const all = await knownParts();
    return all.get(key) ?? all.set(key, new Map()).get(key)!;
  };

  const join = async (key: string, entry: string | null): Promise<string | null> => {
    const names = namesIn(key, entry);
    if (entry === null || names.length === 0) return entry;
    const parts = await Promise.all(names.map((name) => store.getItem(name)));
    if (parts.includes(null)) throw new Error(`A part of "${key}" is missing`);
    const ofList = partsOfList(entry);
    if (ofList.length === 0) return parts.join('');
    const [first, ...members] = entry.split('\n');
    const inParts = ofList.flatMap(({ from }, index) => parts[index]!.split('\n').slice(from));
    members.splice(Number(IN_PARTS.exec(first!)![3]), 0, ...inParts);
    return `[${members.join()}]`;
  };
  /** Answers the entry for the text. */
  const split = async (key: string, text: string, before: string | null): Promise<string> => {
    if (text.length <= LONGEST_ENTRY && !IN_PARTS.test(text)) return text;
    const parts = cut(text);
    const set = IN_PARTS.exec(before ?? '')?.[1] === 'a' ? 'b' : 'a';
    const names = partNames(key, set, parts.length);
    const ofKey = await partsOf(key);
    for (const [index, name] of names.entries()) {
      ofKey.set(name, null);
      await store.setItem(name, parts[index]!);
    }
    return `in parts: ${set} ${parts.length}`;
  };
  const removeStale = async (key: string, entry: string | null): Promise<void> => {
    const ofKey = await partsOf(key);
    const named = namesIn(key, entry);
    const stale = [...ofKey.keys()].filter((name) => !named.includes(name));
    if (stale.length > 0) await store.multiRemove(stale);
    for (const name of stale) ofKey.delete(name);
  };
  /** Answers the entry for the list. */
  const splitList = async (key: string, members: readonly string[], entry: string | null): Promise<string> => {
    await removeStale(key, entry);
    const ofKey = await partsOf(key);
    const read = async (name: string) => (await store.getItem(name).catch(() => null))?.split('\n') ?? [];
    const lying = await Promise.all(
      partsOfList(entry).map(async ({ id, from }) => {
        const name = partName(key, id);
        return { id, from, members: ofKey.get(name) ?? (await read(name)) };
      }),
    );
    const { before, parts, after } = layOutList(members, lying);
    let first = `in parts: list ${before.length}`;
    for (const part of parts) {
      const id = part.id ?? crypto.randomUuid();
      const name = partName(key, id);
      ofKey.set(name, part.members);
      if (!part.id) await store.setItem(name, part.members.join('\n'));
      first += ` ${id}:${part.from}`;
    }
    return [first, ...before, ...after].join('\n');
  };
  let hasTidied = false;
  /** Nobody waits for it: what is left of a killed process goes with the next one's first write. */
  const tidy = async (written: readonly string[]): Promise<void> => {
    const all = await knownParts();
    const keys = hasTidied ? written.filter((key) => all.has(key)) : [...all.keys()];
    hasTidied = true;
    for (const key of keys) {
      await store.update(key, async (entry) => {
        await removeStale(key, entry);
        if (all.get(key)?.size === 0) all.delete(key);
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

  const setItem: PlainKeyValueStore['setItem'] = async (key, text) => {
    // Without a look at the old text, which may be as long.
    const isLong = text.length > LONGEST_ENTRY || IN_PARTS.test(text);
    const write = isLong ? store.update(key, (entry) => split(key, text, entry)) : store.setItem(key, text);
    await tidied<unknown>([key], write);
  };

  return {
    update,
    setItem,
    async setList(key, members) {
      const isWhole = lengthOf(members) < PART_OF_LIST || members.some(({ length }) => length > LONGEST_ENTRY / 2);
      if (isWhole) return setItem(key, `[${members.join()}]`);
      await store.update(key, (entry) => splitList(key, members, entry));
    },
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
    removeItem: (key) => tidied([key], store.removeItem(key)),
    multiRemove: (keys) => tidied(keys, store.multiRemove(keys)),
    getAllKeys: async () => (await store.getAllKeys()).filter((key) => !PART.test(key)),
  };
}

/** Also removes those whose key is gone. */
async function listParts(store: PlainKeyValueStore): Promise<Parts> {
  const keys = new Set(await store.getAllKeys());
  const parts: Parts = new Map();
  const lost: string[] = [];
  for (const name of keys) {
    const key = name.replace(PART, '');
    if (key === name) continue;
    if (!keys.has(key)) lost.push(name);
    else parts.set(key, (parts.get(key) ?? new Map()).set(name, null));
  }
  if (lost.length > 0) await store.multiRemove(lost);
  return parts;
}
