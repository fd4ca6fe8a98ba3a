import type { SqliteConnection } from '#platform/sqlite';
import { singleFlight } from '@/utils/async';
import { type EncryptedDatabaseProfile, MobileAgentV1EncryptedDatabaseOpener } from '../encryptedDatabaseOpener';
import { assertQuickCheck, closeQuietly } from '../encryptedDatabaseOpener/connections';
import { noteWorkOutOfTurn } from '../transactionTurns';
import { getSchemaVersion, migrateWorksiteQuantitiesV1 } from './migrations';
import { WORKSITE_QUANTITIES_V1_SCHEMA_VERSION } from './schema';

export const WORKSITE_QUANTITIES_V1_DB_NAME = 'worksite_quantities_v1.db';

/**
 * With WAL, FULL syncs the log at each commit, so a committed transaction survives a power loss. A
 * locked database is waited for up to 5 seconds before the statement fails.
 */
export const WORKSITE_QUANTITIES_V1_PRAGMAS = [
  'PRAGMA journal_mode = WAL;',
  'PRAGMA synchronous = FULL;',
  'PRAGMA busy_timeout = 5000;',
];

export const WORKSITE_QUANTITIES_ENCRYPTION_PROFILE: EncryptedDatabaseProfile = {
  databaseName: WORKSITE_QUANTITIES_V1_DB_NAME,
  keyAlias: 'kestrane.worksite_quantities_db_key.v1',
  keychainService: 'kestrane.worksite_quantities.db.v1',
  displayName: 'Cantități',
};

export const worksiteQuantitiesV1EncryptedDatabaseOpener = new MobileAgentV1EncryptedDatabaseOpener(
  undefined,
  WORKSITE_QUANTITIES_ENCRYPTION_PROFILE,
);

/**
 * The client needs nothing but `open`, so a substitute can be passed in without the rest of the
 * class.
 */
type Opener = Pick<MobileAgentV1EncryptedDatabaseOpener, 'open'>;

/** Owns the one connection to the quantities, for the life of the process. A failed opening is tried again. */
export class WorksiteQuantitiesV1SqliteClient {
  /**
   * Null until an opening has succeeded completely.
   */
  private db: SqliteConnection | null = null;

  constructor(private readonly opener: Opener = worksiteQuantitiesV1EncryptedDatabaseOpener) {}

  /** To be awaited before a turn of the database queue is taken: the first opening may need one itself. */
  async getDb(): Promise<SqliteConnection> {
    return this.db ?? (await noteWorkOutOfTurn(this.initialize()));
  }

  /**
   * Callers that arrive while `db` is still null share one opening instead of each making a
   * connection.
   */
  private readonly initialize = singleFlight(async () => {
    const { db, confirmSuccessfulInitialization } = await this.opener.open();
    try {
      for (const pragma of WORKSITE_QUANTITIES_V1_PRAGMAS) await db.exec(pragma);
      await assertQuickCheck(db, 'Worksite quantities');
      // Has to come before the migration, so that a ledger of a later version is left as it is. An
      // equal or older version passes.
      if ((await getSchemaVersion(db)) > WORKSITE_QUANTITIES_V1_SCHEMA_VERSION) {
        throw new Error('Worksite quantities schema is newer than this app; OTA downgrade blocked');
      }
      await migrateWorksiteQuantitiesV1(db);
      // Comes last, so that an opening that failed its check or migration is never confirmed as
      // successful.
      await confirmSuccessfulInitialization();
    } catch (error) {
      // Closed here because nobody else holds this connection yet; the original error is what the
      // caller gets.
      await closeQuietly(db);
      throw error;
    }
    // Set only now, so a failed opening leaves null behind and the next `getDb` starts afresh.
    this.db = db;
    return db;
  });
}

export const worksiteQuantitiesV1SqliteClient = new WorksiteQuantitiesV1SqliteClient();
