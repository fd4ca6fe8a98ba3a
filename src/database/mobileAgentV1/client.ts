import type { SqliteConnection } from '#platform/sqlite';
import {
  type MobileAgentV1EncryptedDatabaseOpener,
  mobileAgentV1EncryptedDatabaseOpener,
} from '../encryptedDatabaseOpener';
import { assertQuickCheck, closeQuietly } from '../encryptedDatabaseOpener/connections';
import { noteWorkOutOfTurn } from '../transactionTurns';
import { runMobileAgentV1Retention } from './retention';
import {
  applyMigrations,
  assertMobileAgentV1MigrationChain,
  getMobileAgentV1MigrationPlan,
  getSchemaVersion,
} from './schema/migrations';

export const MOBILE_AGENT_V1_PRAGMAS = [
  'PRAGMA journal_mode = WAL;',
  'PRAGMA synchronous = FULL;',
  'PRAGMA foreign_keys = ON;',
  'PRAGMA busy_timeout = 5000;',
];

type Opener = Pick<MobileAgentV1EncryptedDatabaseOpener, 'open'>;

/** Owns the one connection to the mobile agent's database. A file that cannot be opened is left as it is. */
export class MobileAgentV1SqliteClient {
  /** The attempt that is under way or has succeeded. A failed one is forgotten, so the next use tries again. */
  private attempt: Promise<SqliteConnection> | null = null;

  constructor(private readonly opener: Opener = mobileAgentV1EncryptedDatabaseOpener) {}

  async initialize(): Promise<void> {
    await this.getDb();
  }

  async getDb(): Promise<SqliteConnection> {
    this.attempt ??= noteWorkOutOfTurn(this.open());
    const { attempt } = this;
    const db = await attempt.catch((error) => {
      if (this.attempt === attempt) this.attempt = null;
      throw error;
    });
    if (this.attempt !== attempt) throw new Error('MobileAgentV1SqliteClient not initialized');
    return db;
  }

  /** Waits for an attempt under way, whose connection nobody else would close. */
  async destroy(): Promise<void> {
    const { attempt } = this;
    this.attempt = null;
    const db = await attempt?.catch(() => null);
    await db?.close();
  }

  private async open(): Promise<SqliteConnection> {
    assertMobileAgentV1MigrationChain();
    const opened = await this.opener.open();
    const { db } = opened;
    try {
      for (const pragma of MOBILE_AGENT_V1_PRAGMAS) await db.exec(pragma);
      await assertQuickCheck(db, 'MobileAgentV1');
      await applyMigrations(db, getMobileAgentV1MigrationPlan(await getSchemaVersion(db)));
      await runMobileAgentV1Retention(db);
      await opened.confirmSuccessfulInitialization();
      return db;
    } catch (error) {
      await closeQuietly(db);
      throw error;
    }
  }
}

export const mobileAgentV1SqliteClient = new MobileAgentV1SqliteClient();
