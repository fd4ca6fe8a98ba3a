/*
 * Runs one pass over the queue of earlier versions. It reads the pending rows, marks those without
 * a provable owner as failed, keeps the session's own, sorts them and sends them one by one up to
 * the phase's limit. sendRow records a success, while settleFailure decides what a rejection means
 * for the row and whether the loop goes on. Both write into the shared Batch, whose unjudged rows
 * are settled after the loop.
 */
import { redactSecretsInString } from '@/config/redaction';
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import { type CapturedSession, captureSession, maySend } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { CheckOutRetryError, MutationTimeoutError } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { messageOf } from '../reporting';
import { meaningOf } from '../serverAnswers';
import type { SyncPhase } from '../status';
import { isSyncQueuePermanentFailure } from './deadLetters';
import { getSyncQueueItemCompanyId, getSyncQueueItemWorkerId, isCriticalRow } from './rows';

export interface LegacyPushResult {
  pushed: number;
  errors: string[];
}

interface Batch {
  engine: OfflineSyncService;
  session: CapturedSession;
  /**
   * The order is fixed before sending starts, since settleFailure takes the rows from an index
   * onward as the unsent ones.
   */
  items: SyncQueueItem[];
  result: LegacyPushResult;
  /** What the server failed on without a word about the row. */
  unjudged: { id: number; message: string }[];
}

/** What is sent first; the tables that stand nowhere come last. */
const SYNC_PRIORITY_TIERS: readonly (readonly string[])[] = [
  ['time_entries', 'session_heartbeat'],
  ['activity_samples', 'daily_logs'],
];
const BATCH_LIMITS: Record<SyncPhase, number> = { backlog: 50, transition: 20, steady: 10 };
const NEXT_PHASE: Partial<Record<SyncPhase, SyncPhase>> = { backlog: 'transition', transition: 'steady' };

/** Sends what the signed-in worker has in the queue of earlier versions, as much as the phase allows. Never rejects. */
export async function pushChanges(engine: OfflineSyncService): Promise<LegacyPushResult> {
  const result: LegacyPushResult = { pushed: 0, errors: [] };
  try {
    const rows = await offlineSyncPartner('offlineDb').getPendingSyncItems();
    const session = captureSession();
    // This looks at all pending rows, not just the worker's own. A row it flags for a missing
    // company or attendance worker also fails the partition below, so it isn't sent in the same
    // pass.
    await flagUnprovableRows(rows, result);
    const { replayableItems } = engine.partitionSyncQueueItemsByWorker(rows, session.workerId, session.companyId);
    // The limit cuts after sorting, so attendance gets its places first. A time_entries row with
    // id 9 goes before a daily_logs row with id 3, and within a tier the lower id leads.
    const items = replayableItems
      .sort((one, other) => priorityOf(one) - priorityOf(other) || one.id - other.id)
      .slice(0, BATCH_LIMITS[engine.syncPhase]);
    await sendBatch({ engine, session, items, result, unjudged: [] });
  } catch {
    result.errors.push('Failed to get pending items');
  }
  const nextPhase = NEXT_PHASE[engine.syncPhase];
  // The phase moves one step at most per pass. A single error holds it back, even one from a
  // flagged row, and so does a pass that pushed nothing.
  if (nextPhase && result.pushed > 0 && result.errors.length === 0) void engine.setSyncPhase(nextPhase);
  return result;
}

function priorityOf({ table_name }: SyncQueueItem): number {
  const tier = SYNC_PRIORITY_TIERS.findIndex((tables) => tables.includes(table_name));
  return tier === -1 ? SYNC_PRIORITY_TIERS.length : tier;
}

/** Rows of which nobody can say whose they are. They fail until they are given up. */
async function flagUnprovableRows(rows: readonly SyncQueueItem[], { errors }: LegacyPushResult): Promise<void> {
  for (const item of rows) {
    const problem = findScopeProblem(item);
    if (!problem) continue;
    errors.push(problem);
    // A mark that can't be stored is ignored, so that one row doesn't end the pass for the others.
    await offlineSyncPartner('offlineDb')
      .markSyncItemFailed(item.id, problem)
      .catch(() => undefined);
  }
}

function findScopeProblem(item: SyncQueueItem): string | null {
  const name = `${item.table_name}:${item.record_id}`;
  if (!isRecord(attempt(() => JSON.parse(item.data)))) return `Corrupted sync item data for ${name}`;
  const isProvable =
    getSyncQueueItemCompanyId(item) !== null &&
    (item.table_name !== 'time_entries' || getSyncQueueItemWorkerId(item) !== null);
  return isProvable ? null : `Tenant scope unprovable for sync item ${name}`;
}

async function sendBatch(batch: Batch): Promise<void> {
  const { session, items, result, unjudged } = batch;
  for (const [index, item] of items.entries()) {
    // Asked again before each row, because the session can change while the one before is being
    // sent. The remaining rows stay in the queue.
    if (!maySend(session, { evenWhenEnded: true })) break;
    try {
      await sendRow(batch, item);
    } catch (error) {
      if (!(await settleFailure(batch, index, error))) break;
    }
  }
  // A server that took nothing has troubles of its own.
  if (result.pushed === 0) return;
  // If one row was pushed and two are unjudged, both are marked now, with false where
  // settleFailure passes its verdict on permanence. If none was pushed, they stay unmarked.
  for (const { id, message } of unjudged) await offlineSyncPartner('offlineDb').markSyncItemFailed(id, message, false);
}

/** An entry that is just being recorded must not be sent half-written. */
async function sendRow({ engine, session, result }: Batch, item: SyncQueueItem): Promise<void> {
  const { id, table_name: tableName } = item;
  const isAttendance = tableName === 'time_entries';
  // The row hasn't been touched yet, so it simply stays pending. The error keeps the phase from
  // moving on.
  if (isAttendance && !(await engine.acquireTimeEntryMutex())) {
    console.warn(`[OfflineSyncService] Mutex timeout during sync push for ${tableName} — skipping item`);
    result.errors.push(`Mutex timeout for ${tableName}, will retry next cycle`);
    return;
  }
  try {
    const offlineDb = offlineSyncPartner('offlineDb');
    await offlineDb.markSyncItemProcessing(id);
    const isSent = await engine.pushSingleItem(item, session);
    // A critical row that can't be sent goes to the dead letters. Any other such row is completed
    // below to leave the queue, but isn't counted as pushed.
    if (!isSent && isCriticalRow(item)) {
      await engine.moveSyncQueueItemsToDeadLetter([item], 'unsupported_queue_item');
      return;
    }
    await offlineDb.markSyncItemComplete(id);
    if (isSent) result.pushed += 1;
  } finally {
    // The mutex is held through the server call and the marking, and is released on the early
    // return and on a rejection as well.
    if (isAttendance) engine.releaseTimeEntryMutex();
  }
}

/** False when the rows after this one must wait, too. */
async function settleFailure(batch: Batch, index: number, error: unknown): Promise<boolean> {
  const { engine, session, items, result, unjudged } = batch;
  const offlineDb = offlineSyncPartner('offlineDb');
  const { id, table_name, record_id } = items[index]!;
  const meaning = meaningOf(error);
  // Unless it is marked, the row stays as one that is being sent, and is given back to the queue some minutes later.
  await offlineDb.recoverProcessingItems();
  // The row has just been given back, so a failure under a session that is no longer current
  // leaves no mark or error text.
  if (!session.isCurrent()) return false;
  // These two neither mark the row nor add an error, and the next row is tried.
  if (error instanceof CheckOutRetryError || error instanceof MutationTimeoutError) return true;
  if (meaning === 'session_ended') {
    // The failed row itself is included: at index 2 of 5, three rows move and pendingBatchSize is
    // 5. They are moved before anyone hears that the session ended.
    const unsent = items.slice(index);
    await engine.moveToExpiredTokenQueue(unsent, { removeFromMainQueue: true });
    const counts = { movedToExpiredQueue: unsent.length, pendingBatchSize: items.length };
    await engine.captureAuthTransition('session_error_batch_sync', counts, session);
    engine.notifySessionError(session);
    return false;
  }
  // Redacted before use, because the text goes into the result and may be stored with the row.
  const message = redactSecretsInString(messageOf(error));
  result.errors.push(`Failed to sync ${table_name}/${record_id}: ${message}`);
  // A verdict on the row is marked at once. Other server failures wait in unjudged until the batch
  // shows whether anything got through, and a network loss is listed as an error without a mark.
  if (meaning === 'for_people' || meaning === 'refused') {
    await offlineDb.markSyncItemFailed(id, message, isSyncQueuePermanentFailure(error));
  } else if (meaning === 'later' && !isNetworkLoss(error)) {
    unjudged.push({ id, message });
  }
  return true;
}
