/*
 * Decides whose the stored rows are and counts them by owner. belongsTo holds the rule on company
 * and worker; one partition applies it to the sync queue, the other adds a session check for the
 * expired-token queue. getPreservedWorkerBreakdown joins both with counts from the engine's
 * offlineV2Store into one summary. Apart from that, refreshActivitySamplesPendingCount keeps one
 * number of the engine's status current and tells the listeners when it changes.
 */
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { isUnfinished } from '@/database/asyncStorageDb/states';
import type { PreservedWorkerBreakdown } from '@/store/authStore';
import type { OfflineSyncService } from '../offlineSyncService';
import { getOutboxActiveCount } from '../outboxCounts';
import { offlineSyncPartner } from '../partners';
import { normalizeWorkerScopeId } from '../session';
import {
  getOldestSyncQueueCreatedAt,
  getSyncQueueItemCompanyId,
  getSyncQueueItemSessionGeneration,
  getSyncQueueItemWorkerId,
  isCriticalRow,
} from './rows';
import { readExpiredTokenQueue } from './storedLists';

export interface SyncQueuePartition {
  /** What the worker may send. */
  replayableItems: SyncQueueItem[];
  /**
   * Everything that isn't replayable. With no worker or company known, that is all rows, so
   * foreign doesn't prove that another worker owns them.
   */
  foreignItems: SyncQueueItem[];
  foreignCount: number;
  foreignCriticalCount: number;
}

export interface ExpiredTokenQueueWorkerStats {
  replayableItems: SyncQueueItem[];
  retainedItems: SyncQueueItem[];
  replayableTotal: number;
  replayableCritical: number;
  /**
   * Counts retainedItems, which can include the worker's own rows from another session.
   */
  foreignTotal: number;
  foreignCritical: number;
  oldestReplayableCreatedAt: number | null;
}

/** A row that names no worker is the company's, except attendance: that is always somebody's. */
function belongsTo(item: SyncQueueItem, workerId: string | null, companyId: string | null): boolean {
  // An unknown worker or company matches nothing, so two nulls are never taken for the same
  // company.
  if (!workerId || !companyId || getSyncQueueItemCompanyId(item) !== companyId) return false;
  const owner = getSyncQueueItemWorkerId(item);
  return owner === null ? item.table_name !== 'time_entries' : owner === workerId;
}

/**
 * The test runs twice for each item and must give the same answer both times, or a row could land
 * in both lists or in neither. Both lists are new arrays in the original order, so a caller may
 * sort them without touching its input.
 */
function splitBy<T>(items: readonly T[], test: (item: T) => boolean): [T[], T[]] {
  return [items.filter(test), items.filter((item) => !test(item))];
}

/**
 * Leaving out companyId takes the engine's company. An explicit null isn't replaced and makes
 * every row foreign.
 */
export function partitionSyncQueueItemsByWorker(
  engine: OfflineSyncService,
  items: readonly SyncQueueItem[],
  workerId: string | null,
  companyId: string | null = engine.getAuthenticatedCompanyId(),
): SyncQueuePartition {
  const [replayableItems, foreignItems] = splitBy(items, (item) => belongsTo(item, workerId, companyId));
  const foreignCriticalCount = foreignItems.filter(isCriticalRow).length;
  return { replayableItems, foreignItems, foreignCount: foreignItems.length, foreignCriticalCount };
}

export function splitExpiredTokenQueue(
  engine: OfflineSyncService,
  items: readonly SyncQueueItem[],
  workerId: string | null,
): ExpiredTokenQueueWorkerStats {
  // Company and generation are read once, so that all rows are judged against the same session.
  const companyId = engine.getAuthenticatedCompanyId();
  const generation = engine.getAuthenticatedSessionGeneration();
  const [replayableItems, retainedItems] = splitBy(items, (item) => {
    const rowGeneration = getSyncQueueItemSessionGeneration(item);
    // Only two known and different generations keep a row back. In generation 5, a row of 5 and a
    // row without one may be sent, while a row of 4 is retained.
    const isOtherSession = generation !== null && rowGeneration !== null && rowGeneration !== generation;
    return belongsTo(item, workerId, companyId) && !isOtherSession;
  });
  return {
    replayableItems,
    retainedItems,
    replayableTotal: replayableItems.length,
    replayableCritical: replayableItems.filter(isCriticalRow).length,
    foreignTotal: retainedItems.length,
    foreignCritical: retainedItems.filter(isCriticalRow).length,
    oldestReplayableCreatedAt: getOldestSyncQueueCreatedAt(replayableItems),
  };
}

export async function getExpiredTokenQueueWorkerStats(
  engine: OfflineSyncService,
  workerId: string | null,
): Promise<ExpiredTokenQueueWorkerStats> {
  return splitExpiredTokenQueue(engine, await readExpiredTokenQueue(), normalizeWorkerScopeId(workerId));
}

export async function getPreservedWorkerBreakdown(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<PreservedWorkerBreakdown> {
  // A given id that normalizes to null falls back to the signed-in worker.
  const currentWorkerId = normalizeWorkerScopeId(workerId) ?? engine.getAuthenticatedWorkerId();
  const queue = await offlineSyncPartner('offlineDb').getSyncQueueDebug();
  const legacy = engine.partitionSyncQueueItemsByWorker(queue.filter(isUnfinished), currentWorkerId);
  const expired = await engine.getExpiredTokenQueueWorkerStats(currentWorkerId);
  // If the store can't be read, its part counts as zero and the rest of the summary stands. A
  // failure of either queue above rejects the whole call.
  const ledger = await countLedgerRows(engine, currentWorkerId).catch(() => NO_LEDGER_ROWS);
  // Open entries of others count in this sum but have no field of their own. With 2 legacy, 1
  // expired and 3 ledger rows and 1 open entry the sum is 7, while the ledger field shows 3.
  const foreignWorkerPreservedRows =
    legacy.foreignCount + expired.foreignTotal + ledger.foreign + ledger.foreignOpenEntries;
  return {
    currentWorkerId,
    replayableLegacyRows: legacy.replayableItems.length,
    replayableExpiredRows: expired.replayableTotal,
    replayableOfflineV2Rows: ledger.replayable,
    foreignWorkerSyncQueueRows: legacy.foreignCount,
    foreignWorkerExpiredQueueRows: expired.foreignTotal,
    foreignWorkerOfflineV2OutboxRows: ledger.foreign,
    foreignWorkerPreservedRows,
    hasForeignWorkerRows: foreignWorkerPreservedRows > 0,
  };
}

const NO_LEDGER_ROWS = { replayable: 0, foreign: 0, foreignOpenEntries: 0 };

async function countLedgerRows(engine: OfflineSyncService, workerId: string | null): Promise<typeof NO_LEDGER_ROWS> {
  const store = engine.offlineV2Store;
  const companyId = engine.getAuthenticatedCompanyId();
  if (!store || !companyId || !workerId) return NO_LEDGER_ROWS;
  const own = await store.getOutboxCountsForWorker(companyId, workerId);
  const open = await store.getOpenEntryForWorker(companyId, workerId);
  // The worker's own entry without a check-out counts as one more replayable row: 4 active outbox
  // rows and an open entry give 5.
  return {
    replayable: getOutboxActiveCount(own) + (open && open.checkOutTs === null ? 1 : 0),
    foreign: getOutboxActiveCount(await store.getForeignWorkerOutboxCounts(companyId, workerId)),
    foreignOpenEntries: await store.getForeignWorkerOpenEntryCount(companyId, workerId),
  };
}

/** How many activity samples wait; the last known number when nobody can say. */
export async function refreshActivitySamplesPendingCount(engine: OfflineSyncService): Promise<number> {
  const { status } = engine;
  // Remembered before the count is awaited, so that listeners are told only of a real change.
  const shown = status.activitySamplesPending;
  const [companyId, workerId] = [engine.getAuthenticatedCompanyId(), engine.getAuthenticatedWorkerId()];
  try {
    // Without a company or worker the number becomes 0. A failed count throws before the
    // assignment.
    status.activitySamplesPending =
      companyId && workerId
        ? await offlineSyncPartner('offlineDb').countUnsyncedActivitySamples(companyId, workerId)
        : 0;
  } catch {
    // The status keeps what it last knew.
  }
  // The evidence may outlast its pass, whose end would have told.
  if (status.activitySamplesPending !== shown) engine.notifyListeners();
  return status.activitySamplesPending;
}
