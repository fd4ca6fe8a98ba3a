import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedWrite } from '../../atomicTransaction';
import type { StoreContext } from './context';

export const OFFLINE_V2_STORAGE_FULL_ERROR_CODE = 'not_saved_storage_full';

export class OfflineV2StorageFullError extends Error {
  override readonly name = 'OfflineV2StorageFullError';
  readonly code = OFFLINE_V2_STORAGE_FULL_ERROR_CODE;

  constructor(cause: unknown) {
    super('Local attendance was not saved: durable storage remained full after safe cleanup.', { cause });
  }
}

export function isDiskFullError(error: unknown): boolean {
  const text = (error instanceof Error ? error.message : String(error)).toLowerCase();
  return text.includes('sqlite_full') || text.includes('disk is full');
}

/**
 * A worker's hours must not be lost to a full phone: frees what may go, then commits once more. The caller makes its
 * ids and its time before, so both attempts write the very same rows.
 */
export async function runCommitWithDiskFullRetry<T>(
  { now, retention }: StoreContext,
  connection: SqliteConnection,
  commit: () => Promise<T>,
): Promise<T> {
  try {
    return await commit();
  } catch (error) {
    if (!isDiskFullError(error)) throw error;
  }
  await runQueuedWrite(connection, async () => retention?.run(connection, now())).catch(() => undefined);
  try {
    return await commit();
  } catch (error) {
    throw isDiskFullError(error) ? new OfflineV2StorageFullError(error) : error;
  }
}
