import { keyValue } from '#platform/keyValue';
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { attempt } from '@/utils/attempt';
import { recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

const EXPIRED_TOKEN_QUEUE_KEY = '@expired_token_queue';
const DEAD_LETTER_KEY = '@sync_queue_dead_letter_v1';
const WARNING_DEPTH = 1000;

/** A row of the queue that was given up, as it stood then. */
export interface DeadLetterItem {
  deadLetterId: string;
  movedAt: number;
  reason: string;
  item: SyncQueueItem;
}

type Change<Row> = (rows: Row[]) => Row[] | Promise<Row[]>;

function parseList<Row extends object>(text: string | null): Row[] {
  return recordsOf<Row>(text ? attempt(() => JSON.parse(text)) : null);
}

/** Reads and writes the list while nobody else changes it. Answering the list it was given writes nothing. */
async function updateList<Row extends object>(
  key: string,
  change: Change<Row>,
  onDepth: (count: number) => void,
): Promise<void> {
  await keyValue.update(key, async (text) => {
    const rows = parseList<Row>(text);
    const changed = await change(rows);
    if (changed === rows) return text;
    if (changed.length > WARNING_DEPTH) onDepth(changed.length);
    return changed.length > 0 ? JSON.stringify(changed) : null;
  });
}

/** What was not sent because its worker's session had ended. Waits for the worker's next sign-in. */
export async function readExpiredTokenQueue(): Promise<SyncQueueItem[]> {
  return parseList(await keyValue.getItem(EXPIRED_TOKEN_QUEUE_KEY));
}

export function updateExpiredTokenQueue(change: Change<SyncQueueItem>): Promise<void> {
  return updateList(EXPIRED_TOKEN_QUEUE_KEY, change, (count) =>
    console.warn(`[OfflineSync] Expired-token queue contains ${count} rows; preserving every unconfirmed operation`),
  );
}

export async function loadSyncQueueDeadLetterItems(): Promise<DeadLetterItem[]> {
  return parseList(await keyValue.getItem(DEAD_LETTER_KEY));
}

export function saveSyncQueueDeadLetterItems(change: Change<DeadLetterItem>): Promise<void> {
  return updateList(DEAD_LETTER_KEY, change, (count) =>
    console.warn(`[OfflineSyncService] Legacy review queue contains ${count} rows; preserving all unconfirmed work`),
  );
}

export function toDeadLetters(items: readonly SyncQueueItem[], reason: string): DeadLetterItem[] {
  const movedAt = phoneTime.now();
  return items.map((item, index) => ({
    deadLetterId: `dlq_${item.id}_${movedAt}_${index}`,
    movedAt,
    reason,
    item: { ...item },
  }));
}
