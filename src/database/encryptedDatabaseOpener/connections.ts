import type { FileStore } from '#platform/files';
import type { SqliteConnection, SqliteEngine } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { hasPlaintextHeader } from './databaseFiles';
import { isValidKey } from './databaseKey';
import { asEncryptionError, MobileAgentV1EncryptionError } from './errors';

export interface OpenedDatabase {
  db: SqliteConnection;
  /** What the quick check found, when the caller asked to judge damage itself; null on a sound file. */
  damage: string | null;
}

export async function closeQuietly(db: SqliteConnection): Promise<void> {
  await db.close().catch(() => undefined);
}

/** The first non-blank text among the answer's values: pragmas name their column as they like. */
export function firstText(row: Record<string, unknown> | null): string | null {
  const text = Object.values(row ?? {}).find((value) => typeof value === 'string' && value.trim() !== '');
  return typeof text === 'string' ? text.trim() : null;
}

/** An engine that stumbles over a damaged page throws in place of answering. */
export function isDamageReport(error: unknown): boolean {
  return /malformed|corrupt|not a database/i.test(errorText(error));
}

async function quickCheck(db: SqliteConnection): Promise<string | null> {
  return firstText(await db.first('PRAGMA quick_check'));
}

function isSound(verdict: string | null): boolean {
  return verdict?.toLowerCase() === 'ok';
}

export async function requireSound(db: SqliteConnection): Promise<void> {
  if (!isSound(await quickCheck(db))) {
    throw new MobileAgentV1EncryptionError(
      'database_unreadable',
      'Mobile Agent database integrity verification failed',
    );
  }
}

/** For a file that was opened as sound: a check without an answer says nothing against it. */
export async function assertQuickCheck(db: SqliteConnection, name: string): Promise<void> {
  const verdict = await quickCheck(db);
  if (verdict !== null && !isSound(verdict)) throw new Error(`${name} database integrity check failed: ${verdict}`);
}

/**
 * A torn first page looks like a wrong key, and is damage too: refusing would shut the database for good. Whatever may
 * pass, as a locked file or a full disk does, throws.
 */
async function findDamage(db: SqliteConnection): Promise<string | null> {
  try {
    const verdict = await quickCheck(db);
    return isSound(verdict) ? null : (verdict ?? 'quick_check gave no answer');
  } catch (error) {
    if (isDamageReport(error)) return errorText(error);
    throw error;
  }
}

export async function unlock(db: SqliteConnection, key: string): Promise<void> {
  if (!isValidKey(key)) {
    throw new MobileAgentV1EncryptionError('key_invalid', 'Mobile Agent database key is invalid');
  }
  await db.applyKey(key);
  if (firstText(await db.first('PRAGMA cipher_version')) === null) {
    throw new MobileAgentV1EncryptionError(
      'sqlcipher_unavailable',
      'This app binary does not contain SQLCipher; Mobile Agent storage stays disabled',
    );
  }
}

/** Opens the named files of one folder, always on connections of their own. */
export class DatabaseConnections {
  constructor(
    private readonly sqlite: SqliteEngine,
    private readonly files: FileStore,
    private readonly directory: string,
  ) {}

  async openEncrypted(name: string, key: string, answerDamaged = false): Promise<OpenedDatabase> {
    const db = await this.sqlite.open(name, { directory: this.directory });
    try {
      await unlock(db, key);
      if (answerDamaged) return { db, damage: await findDamage(db) };
      await requireSound(db);
      return { db, damage: null };
    } catch (error) {
      await closeQuietly(db);
      throw asEncryptionError(
        error,
        'database_unreadable',
        'Mobile Agent encrypted database could not be opened safely',
      );
    }
  }

  async createPlaintext(name: string, displayName: string): Promise<SqliteConnection> {
    const db = await this.sqlite.open(name, { directory: this.directory });
    try {
      await requireSound(db);
      return db;
    } catch (error) {
      await closeQuietly(db);
      throw asEncryptionError(
        error,
        'database_unreadable',
        `${displayName} plaintext database could not be created safely`,
      );
    }
  }

  async probePlaintext(name: string, path: string, answerDamaged = false): Promise<OpenedDatabase | null> {
    if (!(await hasPlaintextHeader(this.files, path))) return null;
    const db = await this.sqlite.open(name, { directory: this.directory });
    try {
      if (answerDamaged) return { db, damage: await findDamage(db) };
      await requireSound(db);
      await db.first('SELECT count(*) FROM sqlite_master');
      return { db, damage: null };
    } catch {
      await closeQuietly(db);
      return null;
    }
  }

  /** A file that nobody can read: the connection only names it. */
  async openUnreadable(name: string): Promise<OpenedDatabase> {
    return { db: await this.sqlite.open(name, { directory: this.directory }), damage: 'file is not a database' };
  }

  async probeEncrypted(name: string, key: string): Promise<SqliteConnection | null> {
    try {
      return (await this.openEncrypted(name, key)).db;
    } catch {
      return null;
    }
  }
}
