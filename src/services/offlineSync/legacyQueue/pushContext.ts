import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { isSignedIn } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { readSessionToken } from '../session';

/** Who was signed in when the row was chosen to be sent. */
export interface QueueOwner {
  workerId: string | null;
  companyId: string | null;
}

/** One row on its way to the server. */
export interface ItemPush {
  engine: OfflineSyncService;
  item: SyncQueueItem;
  payload: PlainRecord & { operation_id: string };
  owner: QueueOwner;
}

export function currentOwner(engine: OfflineSyncService): QueueOwner {
  return { workerId: engine.getAuthenticatedWorkerId(), companyId: engine.getAuthenticatedCompanyId() };
}

/**
 * To be asked for right before the call. Another worker may have signed in while the row waited for its turn, and must
 * not send it as his own.
 */
export function tokenFor({ owner }: ItemPush): string | undefined {
  if (!isSignedIn(owner)) throw new Error('SYNC_SCOPE:legacy_queue_owner_changed');
  return readSessionToken() ?? undefined;
}

export async function failWith({ item }: Pick<ItemPush, 'item'>, message: string): Promise<never> {
  await offlineSyncPartner('offlineDb').markSyncItemFailed(item.id, message);
  throw new Error(message);
}

/** Whoever signed in meanwhile has nothing to do with it. */
export function notifySessionErrorOf(engine: OfflineSyncService, { workerId }: QueueOwner): void {
  if ([null, workerId].includes(engine.getAuthenticatedWorkerId())) engine.notifySessionError();
}
