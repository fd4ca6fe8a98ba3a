import type { SyncQueueItem } from '@/database/asyncStorageDb';
import type { CapturedSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';

/** One row on its way to the server. */
export interface ItemPush {
  engine: OfflineSyncService;
  item: SyncQueueItem;
  payload: PlainRecord & { operation_id: string };
  /** Of when the row was chosen to be sent. Whoever signs in while it waits must not send it as his own. */
  session: CapturedSession;
}

export async function failWith({ item }: Pick<ItemPush, 'item'>, message: string): Promise<never> {
  await offlineSyncPartner('offlineDb').markSyncItemFailed(item.id, message);
  throw new Error(message);
}
