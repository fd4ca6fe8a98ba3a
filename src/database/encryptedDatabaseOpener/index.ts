import { type CryptoPort, crypto } from '#platform/crypto';
import { type FileStore, files } from '#platform/files';
import { type SecureStore, secureStore } from '#platform/secureStore';
import { type SqliteConnection, type SqliteEngine, sqlite } from '#platform/sqlite';
import { closeQuietly, DatabaseConnections, type OpenedDatabase, requireSound, unlock } from './connections';
import {
  buildDatabasePaths,
  deleteFileSet,
  type EncryptedDatabasePaths,
  fileSetOf,
  hasPlaintextHeader,
  toFileUri,
} from './databaseFiles';
import { createStoredKey, isValidKey, readStoredKey } from './databaseKey';
import { encryptDatabase, recoverInterruptedSwap } from './encryptionMigration';
import { asEncryptionError, type EncryptionErrorCode, MobileAgentV1EncryptionError } from './errors';
import { type EncryptedDatabaseProfile, MOBILE_AGENT_ENCRYPTION_PROFILE } from './profile';

export { MobileAgentV1EncryptionError } from './errors';
export { type EncryptedDatabaseProfile, MOBILE_AGENT_ENCRYPTION_PROFILE } from './profile';

export interface EncryptedStorageDependencies {
  sqlite: SqliteEngine;
  fileSystem: FileStore;
  secureStore: SecureStore;
  crypto: CryptoPort;
}

export interface EncryptedOpenOptions {
  /** Off: a plaintext file stays plaintext, and a missing one is created plaintext. */
  migratePlaintext?: boolean;
  /** Refuse to replace a lost database while its key is still stored. */
  requireExistingDatabaseForStoredKey?: boolean;
  /** Answer a damaged file, or one that the stored key does not open, with its `damage`, in place of refusing it. */
  answerDamaged?: boolean;
}

export interface PreparedEncryptedDatabase extends OpenedDatabase {
  /**
   * To be called once the caller's own initialisation has succeeded: deletes what a migration left behind. Never
   * rejects: a file that cannot be deleted keeps nobody from recording, and the next opening tries again. Answers the
   * paths of such files.
   */
  confirmSuccessfulInitialization(): Promise<string[]>;
}

function fail(code: EncryptionErrorCode, message: string, cause?: unknown): never {
  throw new MobileAgentV1EncryptionError(code, message, cause);
}

const isEncrypted = async (fileSystem: FileStore, path: string) =>
  (await fileSystem.exists(toFileUri(path))) && !(await hasPlaintextHeader(fileSystem, path));

/** Opens one encrypted local database. It has no locks: each client opens its profile once, as a single flight. */
export class MobileAgentV1EncryptedDatabaseOpener {
  constructor(
    private readonly provideDependencies: () => EncryptedStorageDependencies = () => ({
      sqlite,
      fileSystem: files,
      secureStore,
      crypto,
    }),
    private readonly profile: EncryptedDatabaseProfile = MOBILE_AGENT_ENCRYPTION_PROFILE,
  ) {}

  get existingOnlyOpenVersion(): 0 | 1 {
    try {
      return this.requireDependencies().sqlite.existingOnlyVersion === 1 ? 1 : 0;
    } catch {
      return 0;
    }
  }

  async open(options: EncryptedOpenOptions = {}): Promise<PreparedEncryptedDatabase> {
    const { sqlite, fileSystem, secureStore, crypto } = this.requireDependencies();
    const { displayName } = this.profile;
    const migratePlaintext = options.migratePlaintext !== false;
    const paths = this.pathsIn(sqlite, 'Mobile Agent database directory is unavailable');
    const connections = new DatabaseConnections(sqlite, fileSystem, paths.directory);

    const storedKey = await readStoredKey(secureStore, this.profile, () => isEncrypted(fileSystem, paths.primaryPath));
    if (storedKey !== null && !isValidKey(storedKey)) {
      fail('key_invalid', 'Stored Mobile Agent database key is invalid; refusing to replace it');
    }
    const requireKey = async () => storedKey ?? (await createStoredKey(secureStore, crypto, this.profile));
    const encrypted = (opened: OpenedDatabase) => prepared(opened, paths, fileSystem, true);
    const plaintext = (opened: OpenedDatabase) => prepared(opened, paths, fileSystem, false);

    await recoverInterruptedSwap(paths, storedKey, connections, fileSystem);

    if (!(await holdsDatabase(fileSystem, toFileUri(paths.primaryPath), storedKey))) {
      if (options.requireExistingDatabaseForStoredKey === true && storedKey !== null) {
        fail(
          'database_missing_with_key',
          `${displayName} database is missing but its installation key exists; refusing to create a replacement`,
        );
      }
      if (!migratePlaintext) {
        return plaintext({ db: await connections.createPlaintext(paths.primaryName, displayName), damage: null });
      }
      return encrypted(await connections.openEncrypted(paths.primaryName, await requireKey()));
    }

    if (!(await hasPlaintextHeader(fileSystem, paths.primaryPath))) {
      if (storedKey === null) {
        // Nothing will ever read it again, and so nothing is lost when the caller moves it aside.
        if (options.answerDamaged) return encrypted(await connections.openUnreadable(paths.primaryName));
        fail('key_unavailable', `The encrypted ${displayName} database exists but its installation key is unavailable`);
      }
      return encrypted(await connections.openEncrypted(paths.primaryName, storedKey, options.answerDamaged));
    }

    const found = await connections.probePlaintext(paths.primaryName, paths.primaryPath, options.answerDamaged);
    if (!found) {
      fail('database_unreadable', `The plaintext ${displayName} database could not be opened safely`);
    }
    if (!migratePlaintext) return plaintext(found);
    if (await fileSystem.exists(toFileUri(paths.backupPath))) {
      await closeQuietly(found.db);
      fail(
        'migration_recovery_ambiguous',
        `${displayName} has both an active plaintext database and an old migration backup`,
      );
    }
    if (found.damage !== null) return plaintext(found);
    let key: string;
    try {
      key = await requireKey();
    } catch (error) {
      await closeQuietly(found.db);
      throw error;
    }
    return encrypted({ db: await encryptDatabase(found.db, paths, key, connections, fileSystem), damage: null });
  }

  /** A further connection to the existing encrypted file. Creates, migrates, repairs and deletes nothing. */
  async openExistingConnection(): Promise<SqliteConnection> {
    const { sqlite, fileSystem, secureStore } = this.requireDependencies();
    if (sqlite.existingOnlyVersion !== 1) {
      fail('existing_connection_unsupported', 'Existing encrypted connections are unavailable on this build');
    }
    const paths = this.pathsIn(sqlite, 'Existing database directory is unavailable');
    await refusePartialState(fileSystem, paths);

    const key = await readStoredKey(secureStore, this.profile, () => isEncrypted(fileSystem, paths.primaryPath)).catch(
      (error) => fail('key_unavailable', 'Existing encrypted database key is unavailable', error),
    );
    if (key === null) fail('key_unavailable', 'Existing encrypted database key is unavailable');
    if (!isValidKey(key)) fail('key_invalid', 'Existing encrypted database key is invalid');
    if (!(await fileSystem.exists(toFileUri(paths.primaryPath)))) {
      fail('database_missing_with_key', 'Existing encrypted database is missing; refusing to create a replacement');
    }
    if (await hasPlaintextHeader(fileSystem, paths.primaryPath)) {
      fail('existing_connection_not_encrypted', 'Existing-only handoff cannot migrate a plaintext database');
    }
    await refusePartialState(fileSystem, paths);

    let db: SqliteConnection | null = null;
    try {
      db = await sqlite.open(paths.primaryName, { directory: paths.directory, existingOnly: true });
      if (!db.assertFileIdentity || !db.close) {
        fail('existing_connection_unsupported', 'Existing connection identity checks are unavailable');
      }
      await db.assertFileIdentity();
      await unlock(db, key);
      await requireSound(db);
      await refusePartialState(fileSystem, paths);
      await db.assertFileIdentity();
      return db;
    } catch (error) {
      if (db?.close) await closeQuietly(db);
      throw asEncryptionError(error, 'database_unreadable', 'Existing encrypted database could not be opened safely');
    }
  }

  /** For a database whose content can be fetched again: the next opening begins an empty one. */
  async discard(): Promise<void> {
    const { sqlite, fileSystem } = this.requireDependencies();
    const { primaryPath } = this.pathsIn(sqlite, 'Database directory is unavailable');
    // A journal that outlived its file could be rolled back into the next one.
    await fileSystem.remove(toFileUri(`${primaryPath}-journal`));
    await deleteFileSet(fileSystem, primaryPath);
  }

  /** The key to attach a file of this profile with, wherever it was moved: empty for a plaintext one. */
  async keyForFile(path: string): Promise<string> {
    const { fileSystem, secureStore } = this.requireDependencies();
    if (await hasPlaintextHeader(fileSystem, path)) return '';
    const key = await readStoredKey(secureStore, this.profile, async () => true);
    if (key === null || !isValidKey(key)) fail('key_unavailable', 'Existing encrypted database key is unavailable');
    return key;
  }

  private requireDependencies(): EncryptedStorageDependencies {
    let found: Partial<EncryptedStorageDependencies> = {};
    let cause: unknown;
    try {
      found = this.provideDependencies();
    } catch (error) {
      cause = error;
    }
    const operations = [
      found.sqlite?.open,
      found.fileSystem?.exists,
      found.fileSystem?.readBytes,
      found.fileSystem?.move,
      found.fileSystem?.remove,
      found.secureStore?.getItem,
      found.secureStore?.setItem,
      found.crypto?.randomBytes,
    ];
    if (operations.some((operation) => typeof operation !== 'function')) {
      fail('native_dependency_unavailable', 'Mobile Agent encrypted storage is unavailable on this build', cause);
    }
    return found as EncryptedStorageDependencies;
  }

  private pathsIn(engine: SqliteEngine, messageWhenMissing: string): EncryptedDatabasePaths {
    const directory = engine.defaultDirectory()?.trim();
    if (!directory) fail('database_directory_unavailable', messageWhenMissing);
    return buildDatabasePaths(directory, this.profile.databaseName);
  }
}

function prepared(
  opened: OpenedDatabase,
  paths: EncryptedDatabasePaths,
  fileSystem: FileStore,
  isEncrypted: boolean,
): PreparedEncryptedDatabase {
  return {
    ...opened,
    async confirmSuccessfulInitialization() {
      const leftovers = [paths.pendingPath];
      // Beside a plaintext ledger the backup may be the true one: only an encrypted copy has taken its place.
      if (isEncrypted) {
        leftovers.push(paths.supersededPath, paths.backupPath);
        // Where a backup stands, a later loss of the copy would bring it back, with visits open that have ended since.
        await fileSystem.move(toFileUri(paths.backupPath), toFileUri(paths.supersededPath)).catch(() => undefined);
      }
      const undeletable: string[] = [];
      // There are none but after a migration, and every start waits for the answer.
      await Promise.all(leftovers.map((path) => deleteFileSet(fileSystem, path).catch(() => undeletable.push(path))));
      return undeletable;
    },
  };
}

/**
 * The engine creates a file before it writes to it. One that is still empty, and for which no key was ever made, is what
 * a process left that died in between: it holds nothing that could be lost.
 */
async function holdsDatabase(fileSystem: FileStore, uri: string, storedKey: string | null): Promise<boolean> {
  if (!(await fileSystem.exists(uri))) return false;
  return storedKey !== null || (await fileSystem.size(uri)) > 0;
}

async function refusePartialState(fileSystem: FileStore, paths: EncryptedDatabasePaths): Promise<void> {
  for (const file of [...fileSetOf(paths.pendingPath), ...fileSetOf(paths.backupPath)]) {
    if (await fileSystem.exists(toFileUri(file))) {
      fail(
        'existing_connection_partial_state',
        'Existing database has unfinished migration files; refusing recovery on this connection',
      );
    }
  }
}

export const mobileAgentV1EncryptedDatabaseOpener = new MobileAgentV1EncryptedDatabaseOpener();
