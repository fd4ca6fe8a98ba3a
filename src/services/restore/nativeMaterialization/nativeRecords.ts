import type { SqliteConnection } from '#platform/sqlite';
import { NATIVE_OUTBOX_TABLE, type RestoreScope } from '@/services/recovery/formats';
import { attempt } from '@/utils/attempt';
import { MOST_COUNTED_ROWS } from '../staging/limits';
import type { NativeReceiptIdentity, RestoreRecord, RestoreRecordRef } from '../types';
import { capturedNativeReceiptIdentity } from './receiptIdentity';

export const RECORDS_PER_STEP = 10;
export const JOB_CHARGE = 4096;

/** In the order in which a stage walks them. */
export function listNativeRecords(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  afterId: string,
): Promise<RestoreRecordRef[]> {
  return db.all<RestoreRecordRef>(
    `SELECT * FROM restore_record_refs_v1 WHERE restore_id = ? AND source_table = ? AND record_id > ?
      ORDER BY record_id LIMIT ${RECORDS_PER_STEP}`,
    [restoreId, NATIVE_OUTBOX_TABLE, afterId],
  );
}

export async function countNativeRecords(db: SqliteConnection, { restoreId }: RestoreScope): Promise<number> {
  const row = await db.first<{ found: number }>(
    `SELECT count(*) AS found FROM (SELECT 1 FROM restore_record_refs_v1
      WHERE restore_id = ? AND source_table = ? LIMIT ${MOST_COUNTED_ROWS})`,
    [restoreId, NATIVE_OUTBOX_TABLE],
  );
  return row?.found ?? 0;
}

/** Null for a record that contradicts itself: that is for a person to look at, and no failure. */
export function identityOf({ row }: RestoreRecord, scope: RestoreScope): NativeReceiptIdentity | null {
  return attempt(() => capturedNativeReceiptIdentity(row, scope)) ?? null;
}

const MOST_BATCH_BYTES = 1_048_576;

/** Bounds what one step holds in memory. The first record is always taken. */
export function createBatch() {
  let total = 0;
  return {
    takes(bytes: number): boolean {
      if (total > 0 && total + bytes > MOST_BATCH_BYTES) return false;
      total += bytes;
      return true;
    },
  };
}
