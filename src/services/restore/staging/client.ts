/*
 * Opens the encrypted staging file of a restore and hands the same connection to all callers of a
 * client. The first use checks the free space, opens the file and sets up its schema. A file that
 * can't be read is discarded and created anew once; other errors go to the caller. The opener and
 * the measure of free space can be replaced through the options.
 */
import { files } from '#platform/files';
import type { SqliteConnection } from '#platform/sqlite';
import {
  type EncryptedDatabaseProfile,
  MobileAgentV1EncryptedDatabaseOpener,
  MobileAgentV1EncryptionError,
} from '@/database/encryptedDatabaseOpener';
import { demand } from '@/services/recovery/formats';
import { RESTORE_ATTENDANCE_RESERVE } from './limits';
import { initializeRestoreStaging } from './schema';

export const RESTORE_STAGING_ENCRYPTION_PROFILE: EncryptedDatabaseProfile = {
  databaseName: 'attendance_restore_staging_v1.db',
  keyAlias: 'kestrane.attendance_restore_staging_key.v1',
  keychainService: 'kestrane.attendance_restore_staging.v1',
  displayName: 'Attendance restore staging',
};

/**
 * One mebibyte on top of the reserve, so that opening the file does not eat into it.
 */
const FIRST_ROOM = 1_048_576;

interface RestoreStagingClientOptions {
  opener?: Pick<MobileAgentV1EncryptedDatabaseOpener, 'open' | 'discard'>;
  availableBytes?(): Promise<number> | number;
}

/** Opens the staging file once for the process. */
export function createRestoreStagingClient(options: RestoreStagingClientOptions = {}) {
  const opener =
    options.opener ?? new MobileAgentV1EncryptedDatabaseOpener(undefined, RESTORE_STAGING_ENCRYPTION_PROFILE);
  const availableBytes = options.availableBytes ?? (() => files.availableBytes());
  /** The attempt that is under way or has succeeded. A failed one is forgotten, so the next use tries again. */
  let attempt: Promise<SqliteConnection> | null = null;

  async function open(): Promise<SqliteConnection> {
    const free = await availableBytes();
    // An answer such as NaN or Infinity counts as too little space.
    const suffices = Number.isFinite(free) && free >= RESTORE_ATTENDANCE_RESERVE + FIRST_ROOM;
    demand(suffices, 'recovery_restore_storage_reserve');
    return openFile().catch(async (error) => {
      if (!isUnreadable(error)) throw error;
      // Once attendance has moved, no phone records until the restore ends. The server still has all of the copy.
      await opener.discard();
      // Tried once only: if the new file fails too, its error reaches the caller.
      return openFile();
    });
  }

  async function openFile(): Promise<SqliteConnection> {
    const { db, confirmSuccessfulInitialization } = await opener.open({ migratePlaintext: true });
    try {
      await initializeRestoreStaging(db);
      // Confirmed only when the schema stands, so a failed setup is never reported as a success.
      await confirmSuccessfulInitialization();
      return db;
    } catch (error) {
      // A failure to close is dropped, because the first error decides whether the file is
      // discarded.
      await db.close().catch(() => undefined);
      throw error;
    }
  }

  return {
    getDb(): Promise<SqliteConnection> {
      // Callers that arrive during the opening share its promise, so the file is not opened twice.
      attempt ??= open().catch((error) => {
        attempt = null;
        throw error;
      });
      return attempt;
    },
  };
}

const isUnreadable = (error: unknown) =>
  error instanceof MobileAgentV1EncryptionError && ['database_unreadable', 'key_unavailable'].includes(error.code);

export const restoreStagingClient = createRestoreStagingClient();
