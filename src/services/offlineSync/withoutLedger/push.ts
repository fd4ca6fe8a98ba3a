import * as legacyPush from '../legacyQueue/push';
import { attachOperationMetadata } from '../legacyQueue/rows';
import { loadSyncQueueDeadLetterItems, readExpiredTokenQueue } from '../legacyQueue/storedLists';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';

export async function pushChanges(engine: OfflineSyncService): Promise<legacyPush.LegacyPushResult> {
  await engine.rebuildMissingLegacyTimeEntryQueueItems();
  return legacyPush.pushChanges(engine);
}

/** The entries themselves are the record: one whose row was lost is queued again. */
export async function rebuildMissingLegacyTimeEntryQueueItems(): Promise<void> {
  try {
    const offlineDb = offlineSyncPartner('offlineDb');
    if (offlineDb.getReadOnlyMode()) return;
    const givenUp = (await loadSyncQueueDeadLetterItems()).map(({ item }) => item);
    const rows = [...(await offlineDb.getSyncQueueDebug()), ...givenUp, ...(await readExpiredTokenQueue())];
    const known = new Set(rows.map((row) => `${row.table_name} ${row.operation} ${row.record_id}`));
    for (const entry of await offlineDb.getUnsyncedTimeEntries()) {
      const isWaitingForCheckOut = entry.convex_id && !entry.check_out;
      const operation = entry.convex_id ? 'update' : 'create';
      // A check-out in the queue does not stand for its check-in: it would wait for that for ever.
      if (known.has(`time_entries ${operation} ${entry.id}`) || isWaitingForCheckOut) continue;
      const payload = attachOperationMetadata(operation, 'time_entries', { ...entry });
      await offlineDb.queueSyncOperation(operation, 'time_entries', entry.id, payload);
    }
  } catch {
    // The next pass looks again.
  }
}
