/*
 * Takes rows that are not worth another try out of the older sync queue, keeps them in a stored
 * list and puts them back when asked. A row is chosen by the server's answer, its retries or its
 * age. Both directions write the new place before they clear the old one, so a break between the
 * two steps leaves a row in both places rather than in neither. Moves and replays change the list
 * through the same save function, whose callback gets the stored letters and returns those to
 * keep.
 */
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { recount } from '../pendingCounts';
import { meaningOf } from '../serverAnswers';
import { extractCheckInConflictInfo } from '../syncErrors';
import { requeue } from './requeue';
import { getSyncQueueItemWorkerId } from './rows';
import { loadSyncQueueDeadLetterItems, saveSyncQueueDeadLetterItems, toDeadLetters } from './storedLists';

/**
 * Enough by itself for any failed row: with 5 retries it is given up, with 4 only if the server
 * refused it.
 */
const MAX_RETRIES = 5;
/**
 * Counts only together with GIVE_UP_RETRIES, and only for attendance at the start. A row three
 * hours old with 2 retries stays, with 3 it goes.
 */
const GIVE_UP_AGE_MS = 2 * 3_600_000;
const GIVE_UP_RETRIES = 3;
const DEFAULT_REPLAYS = 20;

/**
 * A letter is asked for by its deadLetterId; queueItemId is the id that its row had in the queue.
 */
export interface DeadLetterView {
  deadLetterId: string;
  movedAt: number;
  reason: string;
  queueItemId: number;
  table: string;
  operation: string;
  recordId: string;
  retries: number;
  error: string | null;
  workerId: string | null;
}

export interface DeadLetterReplayResult {
  requeued: boolean;
  /** "not_found", "corrupted_payload", or what the failure says. */
  reason?: string;
}

/** Whether the server can never take a row, by what it answered. */
export function isSyncQueuePermanentFailure(failure: unknown): boolean {
  // Nothing keeps this queue's visits in their order: the departure that has to come first may still be on its way.
  if (extractCheckInConflictInfo(failure)) return false;
  // Only these two meanings are final. Any other answer leaves the row open to another try.
  return ['for_people', 'refused'].includes(meaningOf(failure));
}

/**
 * A stored mark wins, even when it is false; the text of the last error is judged only where there
 * is no mark.
 */
const isRefused = ({ is_refused, last_error }: SyncQueueItem) => is_refused ?? isSyncQueuePermanentFailure(last_error);

/** The rows leave the queue only once they stand among the dead letters. */
export async function moveSyncQueueItemsToDeadLetter(items: readonly SyncQueueItem[], reason: string): Promise<number> {
  if (items.length === 0) return 0;
  // A save that fails rejects here, before anything is removed from the queue.
  await saveSyncQueueDeadLetterItems((stored) => [...stored, ...toDeadLetters(items, reason)]);
  await offlineSyncPartner('offlineDb').removeSyncQueueItems(new Set(items.map(({ id }) => id)));
  return items.length;
}

/**
 * Answers how many rows were moved, or 0 when a step fails, so that a pass can go on after it.
 */
export async function routeFailedSyncItemsToDeadLetter(engine: OfflineSyncService): Promise<number> {
  try {
    const failed = await offlineSyncPartner('offlineDb').getFailedSyncItems();
    const givenUp = failed.filter((item) => item.retries >= MAX_RETRIES || isRefused(item));
    return await engine.moveSyncQueueItemsToDeadLetter(givenUp, 'permanent_failure_or_retry_exhausted');
  } catch {
    return 0;
  }
}

/** At the start, attendance that failed for good stops being tried. */
export async function clearDuplicateCheckInFailures(engine: OfflineSyncService): Promise<void> {
  try {
    const failed = await offlineSyncPartner('offlineDb').getFailedSyncItems();
    const givenUp: SyncQueueItem[] = [];
    for (const item of failed.filter(({ table_name }) => table_name === 'time_entries')) {
      if (await isGivenUp(item)) givenUp.push(item);
    }
    await engine.moveSyncQueueItemsToDeadLetter(givenUp, 'legacy_permanent_failed_time_entry');
  } catch {
    // They are looked at again by the next start.
  }
}

async function isGivenUp(item: SyncQueueItem): Promise<boolean> {
  if (isRefused(item)) return true;
  const { operation, record_id, created_at, retries } = item;
  if (operation === 'create') {
    // An entry that cannot be read counts as one without a server id, and then age and retries
    // decide.
    const entry = await offlineSyncPartner('offlineDb')
      .getTimeEntryById(record_id)
      .catch(() => null);
    const serverId = entry?.convex_id;
    // The visit already has its entry on the server, so creating it again is pointless.
    // "duplicate" and ids that begin with "local_" name no such entry.
    if (serverId && serverId !== 'duplicate' && !serverId.startsWith('local_')) return true;
  }
  return phoneTime.now() - created_at > GIVE_UP_AGE_MS && retries >= GIVE_UP_RETRIES;
}

export async function getDeadLetterItems(): Promise<DeadLetterView[]> {
  return (await loadSyncQueueDeadLetterItems()).map(({ deadLetterId, movedAt, reason, item }) => ({
    deadLetterId,
    movedAt,
    reason,
    queueItemId: item.id,
    table: item.table_name,
    operation: item.operation,
    recordId: item.record_id,
    retries: item.retries,
    error: item.last_error,
    workerId: getSyncQueueItemWorkerId(item),
  }));
}

/** Puts a dead letter back into the queue. It leaves its list only once it stands there. */
export async function replayDeadLetterItem(
  engine: OfflineSyncService,
  deadLetterId: string,
): Promise<DeadLetterReplayResult> {
  try {
    let reason: string | undefined;
    // The row is requeued inside the callback, so a second replay of the same letter finds the
    // shortened list and answers "not_found".
    await saveSyncQueueDeadLetterItems(async (stored) => {
      const found = stored.find((letter) => letter.deadLetterId === deadLetterId);
      const payload: unknown = found && attempt(() => JSON.parse(found.item.data));
      if (!found) reason = 'not_found';
      else if (!isRecord(payload)) reason = 'corrupted_payload';
      else {
        // If this throws, the list is not rewritten and the letter stays. The catch below turns
        // the error into the reason.
        await requeue(found.item, payload);
        return stored.filter((letter) => letter !== found);
      }
      return stored;
    });
    if (reason) return { requeued: false, reason };
    await recount(engine);
    return { requeued: true };
  } catch (error) {
    return { requeued: false, reason: (error instanceof Error && errorText(error)) || 'requeue_failed' };
  }
}

export async function replayDeadLetterItems(
  engine: OfflineSyncService,
  limit = DEFAULT_REPLAYS,
): Promise<{ requeued: number; failed: number }> {
  const result = { requeued: 0, failed: 0 };
  // New letters are added at the end, so the front holds the oldest. A limit of 0 or less still
  // replays one, and an unreadable list counts as empty.
  const oldest = (await loadSyncQueueDeadLetterItems().catch(() => [])).slice(0, Math.max(1, limit));
  for (const { deadLetterId } of oldest) {
    // One at a time, as each replay rewrites the stored list.
    const { requeued } = await engine.replayDeadLetterItem(deadLetterId);
    result[requeued ? 'requeued' : 'failed'] += 1;
  }
  return result;
}
