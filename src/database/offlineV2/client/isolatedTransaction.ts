/*
 * Runs a caller's work in a write transaction on a second connection, after proving that both
 * connections stand on the same, unchanged ledger. The holding read at the start is the yardstick:
 * path, epoch, connection and revision are compared with it again and again. The full set of
 * checks runs before the settings, before and after `BEGIN`, and before and after `COMMIT`,
 * because each wait gives others time to replace the file or destroy the client. Any failed check
 * throws, and an open transaction is then rolled back.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import type { QuarantineFence } from '../quarantine/fence';
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { readSchemaMeta, SCHEMA_META_KEYS } from '../schemaMeta';
import type { AttendanceOpener } from './attendanceOpener';

/** What the client held when it was last asked; it changes when the ledger changes hands. */
export interface LedgerHolding {
  db: SqliteConnection | null;
  epoch: string | null;
  lifecycleRevision: number;
}

export interface IsolatedTransactionOptions<T> {
  /** The caller's own test whether its work is still wanted; throws to abort. */
  assertCurrent(): void | Promise<void>;
  /**
   * Gets the second connection with the transaction already begun, and must leave it open.
   */
  work(connection: SqliteConnection): Promise<T>;
  report?(step: string): void;
}

interface Ledger {
  opener: AttendanceOpener;
  currentHolding(): LedgerHolding;
  readFence(databasePath: string): Promise<QuarantineFence | null>;
}

function plainPath(path: string | null | undefined): string {
  return (path ?? '').replace(/^file:\/\//, '').replace(/\/+$/, '');
}

/**
 * One transaction on a second connection, proved step by step to write into the very file that the client holds. Only the
 * file's own write lock orders it among the client's writes.
 */
export async function runIsolatedTransaction<T>(ledger: Ledger, options: IsolatedTransactionOptions<T>): Promise<T> {
  const { opener } = ledger;
  // A step report that throws must not stop the transaction.
  const report = (step: string) => {
    try {
      options.report?.(step);
    } catch {}
  };

  report('capability');
  demand(opener.existingOnlyOpenVersion === 1 && opener.openExistingConnection, 'existing_connection_unsupported');
  const held = ledger.currentHolding();
  const primary = held.db;
  demand(primary, 'existing_connection_primary_not_ready');
  demand(held.epoch, 'existing_connection_epoch_unavailable');
  const primaryPath = plainPath(primary.databasePath);
  demand(primaryPath && primaryPath === plainPath(opener.databasePath), 'existing_connection_path_mismatch');

  const assertCurrent = async () => {
    // The caller's test may take time, so the holding is read after it. The revision also catches
    // a `destroy` that has begun.
    await options.assertCurrent();
    const now = ledger.currentHolding();
    demand(
      now.db === primary && now.lifecycleRevision === held.lifecycleRevision,
      'existing_connection_lifecycle_changed',
    );
  };
  const assertHandle = async (db: SqliteConnection, name: 'primary' | 'secondary') => {
    await assertCurrent();
    demand(plainPath(db.databasePath) === primaryPath, 'existing_connection_path_mismatch');
    demand(db.assertFileIdentity, 'existing_connection_file_identity_unavailable');
    report(`${name}_identity`);
    await db.assertFileIdentity();
    await assertCurrent();
    report(`${name}_metadata`);
    const meta = (key: string) => readSchemaMeta(db, key);
    const version = await meta(SCHEMA_META_KEYS.schemaVersion);
    demand(version === String(OFFLINE_V2_SCHEMA_VERSION), 'existing_connection_schema_mismatch');
    demand((await meta(SCHEMA_META_KEYS.databaseEpoch)) === held.epoch, 'existing_connection_epoch_changed');
    demand((await meta(SCHEMA_META_KEYS.restoreCaptureHold)) === null, 'existing_connection_restore_held');
    const owed = await meta(SCHEMA_META_KEYS.quarantineRecoveryRequired);
    demand(owed === null || owed === '0', 'existing_connection_quarantine_held');
    await assertCurrent();
  };
  const assertNoQuarantine = async () => {
    report('filesystem_fence');
    await assertCurrent();
    const fence = await ledger.readFence(primaryPath);
    demand(!fence || fence.status === 'recovered', 'existing_connection_quarantine_held');
    await assertCurrent();
  };

  await assertHandle(primary, 'primary');
  await assertNoQuarantine();
  report('secondary_open');
  const secondary = await opener.openExistingConnection();
  // Tested ahead of the `try`, because the `finally` below would otherwise close the client's own
  // connection.
  demand(secondary !== primary && secondary.close, 'existing_connection_not_dedicated');

  const assertBoth = async () => {
    await assertHandle(primary, 'primary');
    await assertHandle(secondary, 'secondary');
    await assertNoQuarantine();
  };
  let isOpen = false;
  try {
    await assertCurrent();
    await assertBoth();
    report('transaction_settings');
    // Both settings come before `BEGIN`, since SQLite does not change them inside a transaction.
    await secondary.exec('PRAGMA synchronous = FULL');
    await secondary.exec('PRAGMA foreign_keys = ON');
    await assertBoth();
    report('transaction_begin');
    // Takes the write lock at once, so no other connection can change the metadata between the
    // next checks and the commit.
    await secondary.exec('BEGIN IMMEDIATE');
    isOpen = true;
    await assertBoth();
    report('transaction_work');
    const answer = await options.work(secondary);
    // The second connection sees its own uncommitted writes here: work that altered the epoch or
    // the schema version fails and is rolled back.
    await assertBoth();
    report('transaction_commit');
    await secondary.exec('COMMIT');
    isOpen = false;
    // A failure from here on rejects the call although the commit stands, so a rejection does not
    // prove that nothing was written.
    await assertBoth();
    return answer;
  } finally {
    // A failed rollback is swallowed to keep the first error. A failed close is thrown, and takes
    // the place of the answer or the earlier error.
    if (isOpen) await secondary.exec('ROLLBACK').catch(() => undefined);
    await secondary.close().catch((error) => {
      report('secondary_close');
      throw error;
    });
  }
}
