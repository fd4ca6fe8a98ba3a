import { keyValue } from '#platform/keyValue';
import type { PlainRecord } from '@/utils/plainData';
import { importObject, parsedOrNothing } from '../../formats';
import { UNSENT_LIST_KEYS } from '../payload';

type Stored = string | null;

/** An item changes with every attempt to send it, and is still the same one. */
function identityOf(item: unknown): string {
  const { deadLetterId, sampleId, id, channel } = importObject(item) ? item : ({} as PlainRecord);
  return JSON.stringify([deadLetterId ?? sampleId ?? id ?? item, channel]);
}

/** The phone's own items stay, and those of the backup that it lacks are added. What cannot be read stays too. */
function joinLists(own: Stored, saved: Stored): Stored {
  const [ownItems, savedItems] = [parsedOrNothing(own || '[]'), parsedOrNothing(saved)];
  if (!Array.isArray(ownItems)) return own;
  if (ownItems.length === 0) return saved;
  const known = new Set(ownItems.map(identityOf));
  const lacking = Array.isArray(savedItems) ? savedItems.filter((item) => !known.has(identityOf(item))) : [];
  return lacking.length > 0 ? JSON.stringify([...ownItems, ...lacking]) : own;
}

/** Writes all of them or, as far as the store allows, none. */
export async function restoreKeys(entries: [key: string, saved: unknown][]): Promise<void> {
  const changes: { key: string; before: Stored; after: Stored }[] = [];
  try {
    for (const [key, value] of entries) {
      const saved = typeof value === 'string' ? value : null;
      await keyValue.update(key, (before) => {
        const after = UNSENT_LIST_KEYS.includes(key) ? joinLists(before, saved) : saved;
        changes.push({ key, before, after });
        return after;
      });
    }
  } catch (error) {
    // What somebody else has written meanwhile is newer than what was there before.
    await Promise.allSettled(
      changes.map(({ key, before, after }) =>
        keyValue.update(key, (current) => (current === after ? before : current)),
      ),
    );
    throw error;
  }
}
