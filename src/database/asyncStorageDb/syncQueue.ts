/*
 * Keeps the queue of changes that wait to be sent to the server. Items live in
 * `db.syncQueueCache`; functions that change them edit that list in place and then save the whole
 * table, while the getters only filter or copy it. An item starts as pending, turns to processing
 * when it is picked up, and then either leaves the queue or turns to failed with one more retry.
 * Items left in processing are put back to pending by the two recovery functions.
 */
import { keyValue } from '#platform/keyValue';
import { isSyncProtectedTable, SYNC_QUEUE_MAX_RETRIES, SYNC_QUEUE_WARNING_RETRIES } from '@/utils/syncConstants';
import { isWaitOver, phoneTime } from '@/utils/time';
import type { OfflineDatabase } from './index';
import { isWriteBlocked } from './readOnlyMode';
import { saveTable } from './storedTables';
import { removeRows } from './tables';
import type { SyncQueueCount, SyncQueueItem } from './types';

const COUNTER_KEY = '@sync_queue_id_counter';
const STUCK_AFTER_MS = 300_000;

/**
 * A failed read, an absent value and text without a leading number all give 0, which the start
 * takes as a sign to derive the counter from the clock.
 */
export async function readSyncQueueCounter(): Promise<number> {
  const stored = await keyValue.getItem(COUNTER_KEY).catch(() => null);
  return Number.parseInt(stored ?? '', 10) || 0;
}

export async function queueSyncOperation(
  db: OfflineDatabase,
  operation: string,
  tableName: string,
  recordId: string,
  record: unknown,
): Promise<number> {
  // Raised and copied before the first `await`, so calls that overlap get different ids: from 41,
  // two calls take 42 and 43 even if both saves are still waiting.
  db.syncQueueIdCounter += 1;
  const id = db.syncQueueIdCounter;
  const item: SyncQueueItem = {
    id,
    operation,
    table_name: tableName,
    record_id: recordId,
    data: JSON.stringify(record),
    status: 'pending',
    retries: 0,
    last_error: null,
    created_at: phoneTime.now(),
    last_attempt: null,
  };
  // In this mode the item goes to the buffer and not into the cache, so `getPendingSyncItems` does
  // not list it. The caller gets an id just as in the normal case.
  if (db.readOnlyMode) {
    db.bufferInMemory(`sync_queue_${id}`, item);
    console.error(
      `[OfflineDB] CRITICAL: Sync queue item ${id} (${operation} ${tableName}) buffered in memory only — data at risk if app closes`,
    );
    return id;
  }
  // Not awaited, and a failure is ignored: storing the counter must not hold up or reject the
  // queueing of the item itself.
  keyValue.setItem(COUNTER_KEY, String(id)).catch(() => undefined);
  db.syncQueueCache.push(item);
  await saveTable(db, 'sync_queue');
  return id;
}

/**
 * Failed items of a protected table are offered again without limit; others stop once `retries`
 * reaches the maximum. Items in processing are left out, so that a change already picked up is not
 * offered twice.
 */
function isToBeSent({ status, table_name, retries }: SyncQueueItem): boolean {
  if (status === 'failed') return isSyncProtectedTable(table_name) || retries < SYNC_QUEUE_MAX_RETRIES;
  return status === 'pending';
}

export async function getPendingSyncItems(db: OfflineDatabase): Promise<SyncQueueItem[]> {
  // `filter` makes a new list, so sorting by age leaves the order of the cache as it is.
  return db.syncQueueCache.filter(isToBeSent).sort((one, other) => one.created_at - other.created_at);
}

export async function getFailedSyncItems(db: OfflineDatabase): Promise<SyncQueueItem[]> {
  return db.syncQueueCache.filter(({ status }) => status === 'failed');
}

export async function getHighRetryItems(db: OfflineDatabase): Promise<SyncQueueItem[]> {
  return db.syncQueueCache.filter(
    ({ status, retries }) => status === 'failed' && retries >= SYNC_QUEUE_WARNING_RETRIES,
  );
}

export async function getSyncQueueCount(db: OfflineDatabase): Promise<SyncQueueCount> {
  const count = (status: SyncQueueItem['status']) => db.syncQueueCache.filter((item) => item.status === status).length;
  // `highRetry` is a part of `failed`, so the three numbers must not be added up.
  return { pending: count('pending'), failed: count('failed'), highRetry: (await getHighRetryItems(db)).length };
}

export async function getSyncQueueDebug(db: OfflineDatabase): Promise<SyncQueueItem[]> {
  return [...db.syncQueueCache];
}

/**
 * An id that is no longer in the queue is passed over without a write. Otherwise the row itself is
 * changed, so lists handed out earlier by the getters show the change too.
 */
async function changeItem(db: OfflineDatabase, id: number, change: (item: SyncQueueItem) => void): Promise<void> {
  const item = db.syncQueueCache.find((row) => row.id === id);
  if (!item) return;
  change(item);
  await saveTable(db, 'sync_queue');
}

export function markSyncItemProcessing(db: OfflineDatabase, id: number): Promise<void> {
  return changeItem(db, id, (item) => Object.assign(item, { status: 'processing', last_attempt: phoneTime.now() }));
}

export function markSyncItemFailed(db: OfflineDatabase, id: number, error: string, isRefused?: boolean): Promise<void> {
  // `is_refused` is set on each failure, also to undefined, so a refusal noted earlier does not
  // outlive a later failure of another kind.
  return changeItem(db, id, (item) =>
    Object.assign(item, {
      status: 'failed',
      retries: item.retries + 1,
      last_error: error,
      is_refused: isRefused,
      last_attempt: phoneTime.now(),
    }),
  );
}

export async function markSyncItemComplete(db: OfflineDatabase, id: number): Promise<void> {
  removeRows(db.syncQueueCache, (item) => item.id === id);
  await saveTable(db, 'sync_queue');
}

export async function removeSyncQueueItem(db: OfflineDatabase, id: number): Promise<void> {
  const item = db.syncQueueCache.find((row) => row.id === id);
  if (!item) return;
  removeRows(db.syncQueueCache, (row) => row === item);
  await saveTable(db, 'sync_queue');
}

export async function removeSyncQueueItems(db: OfflineDatabase, ids: ReadonlySet<number>): Promise<void> {
  // One save covers the whole set, and none happens when no id matched.
  if (removeRows(db.syncQueueCache, ({ id }) => ids.has(id)) > 0) await saveTable(db, 'sync_queue');
}

async function returnToPending(
  db: OfflineDatabase,
  isStuck: (lastAttempt: number) => boolean,
  note: (age: number) => string,
): Promise<number> {
  const now = phoneTime.now();
  let count = 0;
  for (const item of db.syncQueueCache) {
    // An item without a last attempt counts as infinitely old, and `isStuck` is given 0 for it,
    // the start of the epoch. `retries` stays untouched, so being put back does not use up an
    // attempt.
    const age = item.last_attempt ? now - item.last_attempt : Number.POSITIVE_INFINITY;
    if (item.status !== 'processing' || !isStuck(item.last_attempt ?? 0)) continue;
    item.status = 'pending';
    item.last_error = note(age);
    count += 1;
  }
  if (count > 0) await saveTable(db, 'sync_queue');
  return count;
}

export async function recoverProcessingItems(db: OfflineDatabase): Promise<number> {
  const count = await returnToPending(
    db,
    (since) => isWaitOver({ since, lengthMs: STUCK_AFTER_MS }),
    (age) => `Recovered from stuck processing state (age: ${Math.round(age / 1000)}s)`,
  );
  if (count > 0) console.log(`[OfflineDB] Recovered ${count} items stuck in 'processing' state`);
  return count;
}

/**
 * Looks at no age, so an item that is being sent at this moment also becomes pending and will be
 * offered again.
 */
export async function forceResetProcessingItems(db: OfflineDatabase): Promise<number> {
  const count = await returnToPending(
    db,
    () => true,
    () => 'Force-reset from stuck processing state (fallback recovery)',
  );
  if (count > 0) console.log(`[OfflineDB] Force-reset ${count} items stuck in 'processing' state`);
  return count;
}

export async function clearSyncQueue(db: OfflineDatabase): Promise<void> {
  if (isWriteBlocked(db, 'clearSyncQueue')) return;
  removeRows(db.syncQueueCache, () => true);
  // Without this, saving a table that is still marked unread would first merge the stored rows
  // back into memory, and the cleared queue would return.
  db.unreadTables.delete('sync_queue');
  await saveTable(db, 'sync_queue');
}

export async function clearFailedSyncItems(db: OfflineDatabase): Promise<void> {
  if (isWriteBlocked(db, 'clearFailedSyncItems')) return;
  removeRows(db.syncQueueCache, ({ status }) => status === 'failed');
  await saveTable(db, 'sync_queue');
}
