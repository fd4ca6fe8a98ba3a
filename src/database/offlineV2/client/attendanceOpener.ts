/*
 * Ties the general encrypted opener to the offline V2 ledger by a fixed profile and shows it
 * through a smaller interface. Opening and key lookup go straight to that opener; just the path is
 * worked out here, from the folder that the storage names.
 */
import type { SqliteConnection } from '#platform/sqlite';
import {
  type EncryptedDatabaseProfile,
  type EncryptedOpenOptions,
  type EncryptedStorageDependencies,
  MobileAgentV1EncryptedDatabaseOpener,
  type PreparedEncryptedDatabase,
} from '../../encryptedDatabaseOpener';
import { OFFLINE_V2_DB_NAME } from '../schema';

/**
 * Alias and service say where the key of the ledger is stored. Under other names the key of an
 * existing ledger would not be found.
 */
export const OFFLINE_V2_ENCRYPTION_PROFILE: EncryptedDatabaseProfile = {
  databaseName: OFFLINE_V2_DB_NAME,
  keyAlias: 'kestrane.offline_v2_db_key.v1',
  keychainService: 'kestrane.offline_v2.db.v1',
  displayName: 'OfflineV2',
};

export interface AttendanceOpener {
  readonly existingOnlyOpenVersion: 0 | 1;
  /** Null when the engine names no folder. */
  readonly databasePath: string | null;
  open(options: EncryptedOpenOptions): Promise<PreparedEncryptedDatabase>;
  openExistingConnection?(): Promise<SqliteConnection>;
  keyForFile(path: string): Promise<string>;
}

export function createAttendanceOpener(storage: () => EncryptedStorageDependencies): AttendanceOpener {
  const opener = new MobileAgentV1EncryptedDatabaseOpener(storage, OFFLINE_V2_ENCRYPTION_PROFILE);
  return {
    // A getter, so the value is the opener's at the time of reading and not a copy from creation.
    get existingOnlyOpenVersion() {
      return opener.existingOnlyOpenVersion;
    },
    get databasePath() {
      // Slashes at the end are cut, so '/data/db//' gives '/data/db'. A blank folder, or one of
      // slashes alone, becomes empty and answers null.
      const directory = storage().sqlite.defaultDirectory()?.trim().replace(/\/+$/, '');
      return directory ? `${directory}/${OFFLINE_V2_DB_NAME}` : null;
    },
    open: (options) => opener.open(options),
    openExistingConnection: () => opener.openExistingConnection(),
    keyForFile: (path) => opener.keyForFile(path),
  };
}
