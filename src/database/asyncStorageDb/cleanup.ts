/*
 * Empties the tables of the store, wholly or for chosen workers, and rereads them from storage. A
 * full clearing forgets memory first and then removes each table's keys behind the writes already
 * queued for them, while a purge drops acknowledged rows from memory and saves what is left. Both
 * void the backup file before storage changes, or a later start could bring the deleted rows back.
 */
import { trimmedOrNull } from '@/utils/plainData';
import { isSyncProtectedTable } from '@/utils/syncConstants';
import { dualWriteStorage } from '../dualWriteStorage';
import { withStorage } from '../limitedStorage';
import { voidCriticalDataBackup } from './criticalBackup';
import type { OfflineDatabase } from './index';
import { isWriteBlocked } from './readOnlyMode';
import { activityFlag, locationFlag } from './samples/records';
import { ensureTableRead, loadTable, saveTable } from './storedTables';
import { companionsOf, emptyTable, removeRows, TABLE_NAMES, TABLES, type TableName } from './tables';
import type { PurgedLegacyRows } from './types';

const REMOVAL_LIMIT_MS = 10_000;

export async function invalidateCache(db: OfflineDatabase, table?: string): Promise<void> {
  // A name that is no table matches nothing, so nothing is read. The first read that fails ends
  // the loop, and the caller is not told.
  const names = TABLE_NAMES.filter((name) => table === undefined || name === table);
  try {
    for (const name of names) await loadTable(db, name);
  } catch (error) {
    console.error('[OfflineDB] Cache invalidation failed:', error);
  }
}

/** Behind whatever is still being written, so that nothing of it comes back. */
function removeTable(db: OfflineDatabase, name: TableName, isBackupVoid: Promise<void>): Promise<void> {
  const { key } = TABLES[name];
  return db.writeQueues(key, async () => {
    // Awaited inside the queue: the removal takes its place at once, yet no key goes before the
    // attempt to void the backup has ended.
    await isBackupVoid;
    // The companions first: a temporary value without a main one would be taken for an unfinished write.
    await withStorage(REMOVAL_LIMIT_MS, (storage) => storage.multiRemove([...companionsOf(key), key]));
    // The integrity check leaves a copy of its own.
    if (dualWriteStorage.isCriticalKey(key)) await dualWriteStorage.removeItem(key);
  });
}

/** Forgets every table of every owner. */
export async function clearAllData(db: OfflineDatabase): Promise<void> {
  if (isWriteBlocked(db, 'clearAllData')) return;
  for (const name of TABLE_NAMES) {
    emptyTable(db, name);
    // Nothing in storage is to be merged any more; a table still marked unread would be read again
    // before its next write.
    db.unreadTables.delete(name);
  }
  db.memoryBuffer.clear();
  const isBackupVoid = voidCriticalDataBackup();
  await Promise.all(TABLE_NAMES.map((name) => removeTable(db, name, isBackupVoid)));
  console.log('[OfflineDB] All data cleared');
}

/** Clears everything, unless anybody's attendance is open or not sent yet. Answers whether it did. */
export async function clearAllDataWhenSent(db: OfflineDatabase): Promise<boolean> {
  await db.initialize();
  // clearAllData returns without a sign when writes are blocked, and the answer here would then be
  // true with nothing removed.
  if (db.readOnlyMode) return false;
  // An unread table may look empty in memory and pass for sent.
  await Promise.all((['time_entries', 'sync_queue'] as const).map((name) => ensureTableRead(db, name)));
  const isUnsent =
    db.timeEntriesCache.some((entry) => entry.synced !== 1 || !entry.check_out) ||
    db.syncQueueCache.some((item) => isSyncProtectedTable(String(item.table_name)));
  if (isUnsent) return false;
  await db.clearAllData();
  return true;
}

/** Deletes what the server has received of workers who left this phone. */
export async function purgeWorkers(
  db: OfflineDatabase,
  companyId: string,
  workerIds: string[],
): Promise<PurgedLegacyRows> {
  const nothing = { workerIds: [], timeEntryRowsDeleted: 0, syncQueueRowsDeleted: 0, locationSampleRowsDeleted: 0 };
  if (isWriteBlocked(db, 'purgeWorkers')) return nothing;
  const company = trimmedOrNull(companyId);
  const workers = new Set(workerIds.map(trimmedOrNull).filter((id) => id !== null));
  if (!company || workers.size === 0) return nothing;

  // No queue row is deleted, but the export below writes nothing while the queue or the time
  // entries are unread.
  const tables = ['time_entries', 'sync_queue', 'location_samples'] as const;
  await Promise.all(tables.map((name) => ensureTableRead(db, name)));
  await voidCriticalDataBackup();
  const isOwned = (row: { company_id?: string | null; worker_id: string }) =>
    row.company_id === company && workers.has(row.worker_id);
  const timeEntryRowsDeleted = removeRows(db.timeEntriesCache, (entry) => isOwned(entry) && entry.synced === 1);
  // Both halves must be acknowledged: a sample with location flag 1 and activity flag 0 stays.
  const locationSampleRowsDeleted = removeRows(
    db.locationSamplesCache,
    (sample) =>
      isOwned(sample) &&
      locationFlag(sample) === 1 &&
      activityFlag(sample) === 1 &&
      sample.pending_sqlite_backfill !== 1 &&
      sample.rawRetentionVersion == null,
  );
  await Promise.all(tables.map((name) => saveTable(db, name)));
  // The new backup has its own timestamp, so the void mark no longer fits it. With nothing unsent,
  // no file is written and the old one stays void.
  await db.exportCriticalDataBackup();
  return { workerIds: [...workers], timeEntryRowsDeleted, syncQueueRowsDeleted: 0, locationSampleRowsDeleted };
}

export async function close(db: OfflineDatabase): Promise<void> {
  db.initialized = false;
  console.log('[OfflineDB] Database closed');
}
