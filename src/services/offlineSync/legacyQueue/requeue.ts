import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { offlineSyncPartner } from '../partners';

const OPERATIONS = ['create', 'update', 'delete'];

/**
 * Puts a row of another list back into the queue. Fails while the queue is only held in memory: the list it comes from
 * is then the only place where the row outlives the process.
 */
export async function requeue(item: SyncQueueItem, payload: PlainRecord): Promise<void> {
  const offlineDb = offlineSyncPartner('offlineDb');
  if (offlineDb.getReadOnlyMode()) throw new Error('legacy_queue_read_only');
  if (trimmedOrNull(item.table_name) === null || trimmedOrNull(item.record_id) === null) {
    throw new Error('legacy_queue_record_missing');
  }
  const operation = OPERATIONS.includes(item.operation) ? item.operation : 'create';
  await offlineDb.queueSyncOperation(operation, item.table_name, item.record_id, payload);
}
