/*
 * Housekeeping for the stored sync queue: it thins out superseded rows, drops stale ones and
 * discards rows on request. Each removal reads the queue first, picks ids in memory and hands them
 * over as one set. Compaction and discarding narrow the rows to the signed-in worker's own through
 * the engine's partition, while the stale cleanup judges a row by table, status and age, whoever
 * owns it. Compaction and cleanup swallow their errors; a discard lets them reach its caller.
 */
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { isStaleSyncItem } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { recount } from '../pendingCounts';

const MIN_ROWS_TO_COMPACT = 10;

function ownRows(engine: OfflineSyncService, items: readonly SyncQueueItem[]): SyncQueueItem[] {
  return engine.partitionSyncQueueItemsByWorker(items, engine.getAuthenticatedWorkerId()).replayableItems;
}

/** Of several changes of one record only the newest is sent. Attendance and new records are left alone. */
export async function compactSyncQueue(engine: OfflineSyncService): Promise<number> {
  try {
    const offlineDb = offlineSyncPartner('offlineDb');
    const own = ownRows(engine, await offlineDb.getPendingSyncItems());
    // The limit counts own rows before creates and attendance are filtered out, so nine own rows
    // return 0 even if they all change one record.
    if (own.length < MIN_ROWS_TO_COMPACT) return 0;
    // Rows with the same timestamp are ordered by the higher id, so which one survives doesn't
    // depend on the order of reading.
    const newestFirst = own
      .filter(({ operation, table_name }) => operation !== 'create' && table_name !== 'time_entries')
      .sort((one, other) => other.created_at - one.created_at || other.id - one.id);
    const seen = new Set<string>();
    // Adding a known key leaves the set's size as it was, so the test is true for the older rows
    // of a record. The left side is read before add runs, and the comparison depends on that. With
    // changes of one record created at 300, 200 and 100, the first raises the size from 0 to 1 and
    // stays; the other two are removed.
    const superseded = newestFirst.filter(
      ({ table_name, record_id }) => seen.size === seen.add(`${table_name}:${record_id}`).size,
    );
    await offlineDb.removeSyncQueueItems(new Set(superseded.map(({ id }) => id)));
    if (superseded.length > 0) {
      console.log(`[OfflineSync] Queue compaction: removed ${superseded.length} duplicate entries`);
    }
    return superseded.length;
  } catch (error) {
    console.error('[OfflineSync] Queue compaction failed:', error);
    return 0;
  }
}

/** At the start: rows that an earlier version sent and left standing. */
export async function cleanupStaleQueueItems(): Promise<void> {
  try {
    const offlineDb = offlineSyncPartner('offlineDb');
    const now = phoneTime.now();
    const stale = (await offlineDb.getSyncQueueDebug()).filter(({ table_name, status, created_at }) =>
      isStaleSyncItem(table_name, status, now - created_at),
    );
    await offlineDb.removeSyncQueueItems(new Set(stale.map(({ id }) => id)));
  } catch {
    // Nothing is removed unless every row could be judged.
  }
}

export function debugGetQueue(): Promise<SyncQueueItem[]> {
  return offlineSyncPartner('offlineDb').getSyncQueueDebug();
}

/** What others left on this phone is not the signed-in worker's to discard. */
async function discardOwnRows(
  engine: OfflineSyncService,
  operation: string,
  isMeant: (item: SyncQueueItem) => boolean,
): Promise<number> {
  const offlineDb = offlineSyncPartner('offlineDb');
  if (offlineDb.getReadOnlyMode()) {
    console.warn(`[OfflineSyncService] ${operation} refused while storage is read-only`);
    return 0;
  }
  const discarded = ownRows(engine, await offlineDb.getSyncQueueDebug()).filter(isMeant);
  await offlineDb.removeSyncQueueItems(new Set(discarded.map(({ id }) => id)));
  // Counting comes after the removal, so that it sees the queue without the discarded rows.
  await recount(engine);
  return discarded.length;
}

export async function clearSyncQueue(engine: OfflineSyncService): Promise<void> {
  await discardOwnRows(engine, 'clearSyncQueue', () => true);
}

export async function clearFailed(engine: OfflineSyncService): Promise<{ count: number; items: never[] }> {
  return { count: await discardOwnRows(engine, 'clearFailed', ({ status }) => status === 'failed'), items: [] };
}
