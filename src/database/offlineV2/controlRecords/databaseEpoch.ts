/*
 * Gives a ledger file its epoch on the first call and returns the stored one on later calls.
 * Reading and inserting share one transaction, so no other write can come between them.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { runAtomicTransaction } from '../../atomicTransaction';
import { readSchemaMeta, SCHEMA_META_KEYS } from '../schemaMeta';

export const RECOVERY_DATABASE_EPOCH_KEY = SCHEMA_META_KEYS.databaseEpoch;

/**
 * Between 1 and 128 characters, with no blanks or punctuation other than "_" and "-".
 */
const EPOCH = /^[A-Za-z0-9_-]{1,128}$/;

export function isDatabaseEpoch(value: unknown): value is string {
  return typeof value === 'string' && EPOCH.test(value);
}

/** Names this very file for life, so that recovery can tell it from one that took its place. */
export function getOrCreateOfflineV2DatabaseEpoch(
  connection: SqliteConnection,
  { randomId, now = () => phoneTime.now() }: { randomId(): string; now?(): number },
): Promise<string> {
  return runAtomicTransaction(connection, 'recovery_database_epoch', async () => {
    const stored = await readSchemaMeta(connection, RECOVERY_DATABASE_EPOCH_KEY);
    const epoch = stored ?? randomId();
    // Covers a stored value as well as a new one: an unsound stored epoch raises an error and is
    // not replaced.
    if (!isDatabaseEpoch(epoch)) throw new Error('recovery_epoch_invalid');
    if (stored === null) {
      await connection.run('INSERT INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', [
        RECOVERY_DATABASE_EPOCH_KEY,
        epoch,
        now(),
      ]);
    }
    return epoch;
  });
}
