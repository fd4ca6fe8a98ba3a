/*
 * Holds the day's rows of the older phone database in a small store that a view can watch. Showing
 * it starts a load; keeping the server's entries writes them to the database and then reads the
 * day again, so the store mirrors the database and not the server's answer. All store changes pass
 * through one gate that is open only while the store is shown.
 */
import { createStore } from 'zustand/vanilla';
import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import { phoneTime } from '@/utils/time';
import type { DisplayTimeEntry } from '../timeEntryDisplay';
import { toStoredTimeEntry } from './storedEntries';

export {
  type AttendancePresence,
  type EntryOfTodaySources,
  findEntryOfToday,
  findLivePresence,
} from './entryOfToday';
export { recordCheckIn, recordCheckOut, redactLocationForLog } from './recording';
export { showStoredTimeEntries } from './storedEntries';

/** Today's entries in the older store, for a phone without the attendance ledger. */
export class StoredTimeEntries {
  readonly store = createStore(() => ({ rows: [] as OfflineTimeEntry[], isLoading: true }));
  private isShown = false;

  /** Answers the end, after which a late answer comes to nothing. */
  show(): () => void {
    this.isShown = true;
    const load = async () => {
      await offlineDb.initialize();
      await this.reload();
    };
    // Loading ends after a failure too, or the view would wait for ever.
    load()
      .catch((error) => console.error('[useOfflineTimeEntries] Error loading local:', error))
      .finally(() => this.change({ isLoading: false }));
    return () => {
      this.isShown = false;
    };
  }

  /**
   * A failed read rejects to the caller here, whereas show and keep log it.
   */
  async reload(): Promise<void> {
    this.change({ rows: await offlineDb.getTimeEntriesByDate(phoneTime.now()) });
  }

  /** Keeps what the server sent, except where the phone has changes that the server lacks. */
  async keep(served: readonly DisplayTimeEntry[]): Promise<void> {
    try {
      const rows = await offlineDb.getTimeEntriesByDate(phoneTime.now());
      // Only unsent rows that already have a server id can clash. With e1 unsent and e2 synced,
      // the set holds e1 alone.
      const unsent = new Set(rows.flatMap(({ synced, convex_id }) => (synced === 0 && convex_id ? [convex_id] : [])));
      // Entries are written one after another. If one fails, those before it stay stored, but the
      // rows are not reloaded.
      for (const entry of served) {
        if (unsent.has(entry._id ?? '')) {
          console.log('[useOfflineTimeEntries] Skipping cache - local has pending changes:', entry._id);
        } else {
          await offlineDb.insertTimeEntry(toStoredTimeEntry(entry));
        }
      }
      await this.reload();
    } catch (error) {
      console.error('[useOfflineTimeEntries] Error caching entries:', error);
    }
  }

  setLoading(isLoading: boolean): void {
    this.change({ isLoading });
  }

  private change(state: { rows?: OfflineTimeEntry[]; isLoading?: boolean }): void {
    // Only the store is guarded: a keep that finishes after the end has still written to the
    // database.
    if (this.isShown) this.store.setState(state);
  }
}
