/*
 * Opens a further connection to the database file that the application already uses, prepares it,
 * runs one piece of work on it and closes it again. The lender first proves that the connection is
 * a separate object on the same path. A flag in the closure keeps users apart, so this holds among
 * the callers of one target, which is why a single shared instance is exported.
 */
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { secureStore } from '#platform/secureStore';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import { OFFLINE_V2_ENCRYPTION_PROFILE } from '@/database/offlineV2';
import { demand } from '@/services/recovery/formats';
import { openLiveLedger } from '../liveLedger';

/**
 * Set on each new connection, since SQLite keeps all but the journal mode per connection. They
 * must run before the work: foreign_keys has no effect inside an open transaction.
 */
const SETTINGS = [
  'PRAGMA journal_mode = WAL',
  'PRAGMA synchronous = FULL',
  'PRAGMA foreign_keys = ON',
  'PRAGMA busy_timeout = 5000',
];

export interface RestoreActivationTargetOptions {
  /** The connection through which the application records attendance. */
  active(): Promise<SqliteConnection>;
  opener: Pick<MobileAgentV1EncryptedDatabaseOpener, 'open'>;
}

/** Lends a second connection to the live ledger, to one user at a time. */
export function createRestoreActivationTarget({ active, opener }: RestoreActivationTargetOptions) {
  // A second user is turned away at once and does not wait. That includes work that calls use
  // again from within.
  let isBusy = false;

  async function lend<T>(work: (ledger: SqliteConnection) => Promise<T>): Promise<T> {
    const main = await active();
    const { db } = await opener.open({ migratePlaintext: false });
    // Stands outside the try on purpose: should the opener hand back the application's own
    // connection, the catch below would close it under the application.
    demand(db !== main, 'recovery_restore_shared_connection');
    let answer: T;
    try {
      // A missing path is refused too, or two connections without one would pass as the same file.
      demand(main.databasePath && db.databasePath === main.databasePath, 'recovery_restore_target_path');
      for (const setting of SETTINGS) await db.exec(setting);
      answer = await work(db);
    } catch (error) {
      // A failure to close is swallowed here, so that the caller learns of the error that came
      // first.
      await db.close().catch(() => undefined);
      throw error;
    }
    // Outside the try, so a failing close is not attempted twice. It does reach the caller, even
    // though the work itself has finished.
    await db.close();
    return answer;
  }

  return {
    async use<T>(work: (ledger: SqliteConnection) => Promise<T>): Promise<T> {
      demand(!isBusy, 'recovery_restore_activation_busy');
      // No await lies between the check and this line, so two calls cannot both find the target
      // free.
      isBusy = true;
      try {
        // The await matters: without it the finally would free the target while the work is still
        // running.
        return await lend(work);
      } finally {
        isBusy = false;
      }
    },
  };
}

export const restoreActivationTarget = createRestoreActivationTarget({
  active: openLiveLedger,
  opener: new MobileAgentV1EncryptedDatabaseOpener(
    () => ({ sqlite, fileSystem: files, secureStore, crypto }),
    OFFLINE_V2_ENCRYPTION_PROFILE,
  ),
});
