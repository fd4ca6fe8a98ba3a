/*
 * Keeps rows of the older sync queue in a separate stored list until their worker is signed in
 * again, gives them back then, and clears those that are not critical. Changes run through one
 * update function, whose callback gets the stored rows and returns those to keep. Rows reach their
 * new place before they leave the old one, and their identity keeps a row that stands in both from
 * being taken twice. An update that fails is logged or answered with zeros, and the pending count
 * is renewed after the work.
 */
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { recount } from '../pendingCounts';
import { normalizeWorkerScopeId } from '../session';
import { splitExpiredTokenQueue } from './ownership';
import { requeue } from './requeue';
import {
  getSyncQueueItemCompanyId,
  getSyncQueueItemWorkerId,
  identityOf,
  isCriticalRow,
  parseSyncQueueItemData,
} from './rows';
import { readExpiredTokenQueue, updateExpiredTokenQueue } from './storedLists';

export interface ExpiredTokenQueueStats {
  total: number;
  critical: number;
}

/** Keeps rows for the next sign-in of their worker. They leave the queue only once they stand here. */
export async function moveToExpiredTokenQueue(
  engine: OfflineSyncService,
  items: readonly SyncQueueItem[],
  { removeFromMainQueue = false }: { removeFromMainQueue?: boolean } = {},
): Promise<void> {
  if (items.length === 0) return;
  try {
    let added: SyncQueueItem[] = [];
    let total = 0;
    await updateExpiredTokenQueue((stored) => {
      const known = new Set(stored.map(identityOf));
      // The size is read before the add, so a row passes only if its identity is new. With A
      // stored and A, B, B given, one B is added.
      added = items.filter((item) => known.size < known.add(identityOf(item)).size);
      total = stored.length + added.length;
      return added.length > 0 ? [...stored, ...added] : stored;
    });
    if (removeFromMainQueue) {
      // Removes all the given rows, also those that were already known here; otherwise they would
      // stay in both places.
      await offlineSyncPartner('offlineDb').removeSyncQueueItems(new Set(items.map(({ id }) => id)));
    }
    console.log(`[OfflineSync] Moved ${added.length}/${items.length} item(s) to expired token queue (total: ${total})`);
    await recount(engine);
  } catch (error) {
    // A failed save gets here before the removal, so the rows are still in the main queue.
    console.error('[OfflineSync] Failed to save expired token queue:', error);
  }
}

/** Gives the worker who signed in again what waited for that. Answers how many rows are back in the queue. */
export async function processExpiredTokenQueue(engine: OfflineSyncService, workerId?: string | null): Promise<number> {
  // A given worker comes before the one who is signed in.
  const owner = normalizeWorkerScopeId(workerId) ?? engine.getAuthenticatedWorkerId();
  let total = 0;
  let requeued = 0;
  try {
    await updateExpiredTokenQueue(async (stored) => {
      const { replayableItems, retainedItems } = splitExpiredTokenQueue(engine, stored, owner);
      total = replayableItems.length;
      if (total === 0) return stored;
      console.log(`[OfflineSync] Processing ${total} expired token queue items`);
      const queue = await offlineSyncPartner('offlineDb').getSyncQueueDebug();
      // A row that already stands in the queue is not put there again, but counts as requeued and
      // leaves this list. With four rows waiting and one of them queued, three are written and the
      // answer is 4.
      const queued = new Set(queue.map(identityOf));
      // Starts with the rows that are not this owner's; those whose requeueing fails join them and
      // wait for the next time.
      const kept = [...retainedItems];
      for (const item of replayableItems) {
        try {
          if (!queued.has(identityOf(item))) await requeue(item, parseSyncQueueItemData(item));
          // Also covers a second row of the same identity further down this list.
          queued.add(identityOf(item));
          requeued += 1;
        } catch {
          kept.push(item);
        }
      }
      if (kept.length > 0) {
        console.log(`[OfflineSync] ${kept.length} item(s) kept in expired token queue after scoped replay`);
      }
      return kept;
    });
    if (total === 0) return 0;
    console.log(`[OfflineSync] Re-queued ${requeued}/${total} item(s) from expired token queue`);
    await recount(engine);
    return requeued;
  } catch (error) {
    console.error('[OfflineSync] Failed to process expired token queue:', error);
    return 0;
  }
}

/**
 * A sign-out clears this queue after it found nothing critical in it. What is critical here all the same came later, and
 * stays.
 */
async function clearRows(
  engine: OfflineSyncService,
  isMeant: (item: SyncQueueItem) => boolean,
): Promise<{ cleared: number; retained: number }> {
  const result = { cleared: 0, retained: 0 };
  try {
    await updateExpiredTokenQueue((stored) => {
      // A row goes only if it is meant and not critical. "retained" therefore counts the whole
      // remaining list, rows of other workers included.
      const kept = stored.filter((item) => isCriticalRow(item) || !isMeant(item));
      result.retained = kept.length;
      result.cleared = stored.length - kept.length;
      return result.cleared > 0 ? kept : stored;
    });
  } catch {
    return { cleared: 0, retained: 0 };
  }
  await recount(engine);
  return result;
}

/**
 * Means every row, whoever it belongs to, so only critical ones remain.
 */
export async function clearExpiredTokenQueue(engine: OfflineSyncService): Promise<void> {
  await clearRows(engine, () => true);
}

export async function clearExpiredTokenQueueForWorker(
  engine: OfflineSyncService,
  companyId?: string | null,
  workerId?: string | null,
): Promise<{ cleared: number; retained: number }> {
  const company = normalizeWorkerScopeId(companyId) ?? engine.getAuthenticatedCompanyId();
  const worker = normalizeWorkerScopeId(workerId) ?? engine.getAuthenticatedWorkerId();
  // Without a known company and worker no row is meant and nothing is cleared. A row has to match
  // both.
  return clearRows(
    engine,
    (item) =>
      company !== null &&
      worker !== null &&
      getSyncQueueItemCompanyId(item) === company &&
      getSyncQueueItemWorkerId(item) === worker,
  );
}

export async function getExpiredTokenQueueStats(): Promise<ExpiredTokenQueueStats> {
  // An unreadable list looks empty here. The summary for a sign-out reads it without this catch,
  // to be able to tell the difference.
  const items = await readExpiredTokenQueue().catch(() => []);
  return { total: items.length, critical: items.filter(isCriticalRow).length };
}
