/*
 * Keeps each text in two places, and for critical keys also in a backup file. A write counts as
 * done when at least one place took it; a read asks the fastest place first and repairs those that
 * had no answer. Reads, writes and removals of one key take turns, so none sees another half done.
 * Places that failed to drop an old value are remembered in memory and passed over until they are
 * written or cleared. The backup directory is made by initialize, which the other methods don't
 * call themselves.
 */
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { createKeyedChain, singleFlight } from '@/utils/async';
import { errorText } from '@/utils/errorText';
import { withTimeLimit } from '@/utils/timeLimit';
import { mmkvStorage } from './mmkvStorage';

/**
 * Only these keys are written to the backup file as well.
 */
const CRITICAL_KEYS = [
  '@offline_time_entries',
  '@offline_sync_queue',
  '@time_tracking_active_session',
  '@pontaj_current_session',
  '@sync_queue_id_counter',
];
const HASH_PREFIX = '@dual_write_integrity_hash_';
/** A place that is silent must not keep the others from answering. */
const PLACE_LIMIT_MS = 3000;

interface Place {
  name: string;
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
}

function backupDirectory(): string {
  return `${files.documentsDirectory() ?? ''}critical_backup/`;
}

function fileOf(key: string): string {
  return `${backupDirectory()}${encodeURIComponent(key)}.json`;
}

/**
 * The spread copies own properties only, and the methods then run with this object as their
 * "this".
 */
const ADAPTER: Place = { name: 'adapter', ...mmkvStorage };
const KEY_VALUE: Place = {
  name: 'key-value store',
  getItem: (key) => keyValue.getItem(key),
  setItem: (key, text) => keyValue.setItem(key, text),
  removeItem: (key) => keyValue.removeItem(key),
};
const FILE: Place = {
  name: 'file',
  // Asks for existence first, so a missing file is a plain null and not a read failure with a
  // warning.
  getItem: async (key) => ((await files.exists(fileOf(key))) ? files.readText(fileOf(key)) : null),
  setItem: (key, text) => files.writeText(fileOf(key), text),
  removeItem: (key) => files.remove(fileOf(key)),
};

/** The fastest first. */
const PLACES = [ADAPTER, KEY_VALUE, FILE];

/** In base 36, over the UTF-16 units of the text. */
export function simpleHash(text: string): string {
  let hash = 0;
  // Math.imul and | 0 keep the value a signed 32-bit integer. For "abc" it goes 97, 3105, 96354,
  // which is "22ci" in base 36. Hashes are stored, so another formula would make verifyIntegrity
  // reject texts that are intact.
  for (let index = 0; index < text.length; index += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return hash.toString(36);
}

function limited<T>(work: Promise<T>): Promise<T> {
  return withTimeLimit(work, PLACE_LIMIT_MS, 'storage_timeout');
}

/** Keeps a text in several places, so that one that fails loses nothing. */
export class DualWriteStorage {
  private initialized = false;
  private readonly inTurn = createKeyedChain();
  /** Places that hold an older value of a key than the others, and could not be made to forget it. */
  private readonly outdated = new Set<string>();

  readonly initialize = singleFlight(async () => {
    if (this.initialized) return;
    await mmkvStorage.initialize();
    try {
      if (!(await limited(files.exists(backupDirectory())))) await limited(files.makeDirectory(backupDirectory()));
    } catch (error) {
      // Only a warning, because the other two places work without the directory.
      console.warn('[DualWrite] Failed to create backup directory:', error);
    }
    // Set after mmkvStorage is ready; if that fails, the flag stays false.
    this.initialized = true;
    console.log('[DualWrite] Initialized');
  });

  isCriticalKey(key: string): boolean {
    return CRITICAL_KEYS.includes(key);
  }

  /** What the first place answers that has the key; the faster ones get a copy. */
  getItem(key: string): Promise<string | null> {
    return this.inTurn(key, async () => {
      const faster: Place[] = [];
      for (const place of PLACES) {
        // An outdated place is treated as if it lacked the key. It thereby joins those that get a
        // copy, and a successful copy clears its mark.
        const text = this.isOutdated(place, key) ? null : await this.ask(place, key);
        // Compared with null, so that an empty text counts as found.
        if (text === null) {
          faster.push(place);
          continue;
        }
        if (place === FILE) console.log(`[DualWrite] Restored ${key} from filesystem backup`);
        // A failed copy is ignored, since the text has been found and can be answered anyway.
        for (const target of faster) await this.write(target, key, text).catch(() => undefined);
        return text;
      }
      return null;
    });
  }

  setItem(key: string, text: string): Promise<void> {
    return this.inTurn(key, async () => {
      const places = this.placesOf(key);
      const failed: Place[] = [];
      const notes: string[] = [];
      for (const place of places) {
        try {
          await this.write(place, key, text);
        } catch (error) {
          failed.push(place);
          notes.push(`${place.name}: ${errorText(error)}`);
        }
      }
      // Nothing is forgotten in this case: the places keep the previous value, which remains the
      // answer after the error.
      if (failed.length === places.length) {
        console.error(`[DualWrite] ALL writes failed for ${key}:`, notes);
        throw new Error(`All storage writes failed for ${key}`);
      }
      if (failed.length === 0) return;
      console.warn(`[DualWrite] Partial write failure for ${key}:`, notes);
      // If the adapter missed the new text but the key-value store took it, the next read would
      // get the old one from the adapter, which is asked first.
      for (const place of failed) await this.forget(place, key);
    });
  }

  removeItem(key: string): Promise<void> {
    return this.inTurn(key, async () => {
      // forget swallows its errors, so a removal succeeds even if a place refuses; that place is
      // marked instead.
      for (const place of this.placesOf(key)) await this.forget(place, key);
    });
  }

  async verifyIntegrity(key: string): Promise<boolean> {
    try {
      const text = await this.getItem(key);
      // A missing or empty text passes without a look at the hash, and so does a text that has no
      // hash.
      if (!text) return true;
      const hash = await limited(keyValue.getItem(HASH_PREFIX + key));
      return hash === null || hash === simpleHash(text);
    } catch {
      return false;
    }
  }

  /**
   * setItem doesn't update the hash. Whoever stored one has to call this again with the new text,
   * or verifyIntegrity will answer false.
   */
  async storeIntegrityHash(key: string, text: string): Promise<void> {
    try {
      const hash = simpleHash(text);
      await limited(keyValue.setItem(HASH_PREFIX + key, hash));
      if (mmkvStorage.isMMKVActive()) await limited(mmkvStorage.setItem(HASH_PREFIX + key, hash));
    } catch (error) {
      console.warn(`[DualWrite] Failed to store hash for ${key}:`, error);
    }
  }

  private placesOf(key: string): Place[] {
    return this.isCriticalKey(key) ? PLACES : PLACES.filter((place) => place !== FILE);
  }

  private isOutdated(place: Place, key: string): boolean {
    return this.outdated.has(`${place.name} ${key}`);
  }

  /**
   * A failure or a timeout becomes null, so the read moves on to the next place.
   */
  private async ask(place: Place, key: string): Promise<string | null> {
    try {
      return await limited(place.getItem(key));
    } catch (error) {
      const fault = place === FILE ? `Filesystem read failed for ${key}` : `No answer of the ${place.name} for ${key}`;
      console.warn(`[DualWrite] ${fault}:`, error);
      return null;
    }
  }

  private async write(place: Place, key: string, text: string): Promise<void> {
    await limited(place.setItem(key, text));
    // Reached only when the write succeeded; a place that failed keeps its mark.
    this.outdated.delete(`${place.name} ${key}`);
  }

  /** A value that was replaced or removed must not be the next answer. */
  private async forget(place: Place, key: string): Promise<void> {
    try {
      await limited(place.removeItem(key));
      this.outdated.delete(`${place.name} ${key}`);
    } catch {
      this.outdated.add(`${place.name} ${key}`);
    }
  }
}

/**
 * Turns and marks belong to an instance. A second one would neither wait for this one nor know
 * which places are outdated.
 */
export const dualWriteStorage = new DualWriteStorage();
export default dualWriteStorage;
