/*
 * Copies an encrypted database into a temporary folder, opens the copy and hands the connection to
 * the caller's function. The copy lasts as long as that call: the connection is closed first and
 * the folder removed after it, also when reading fails.
 */
import { copyFileSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SqliteConnection } from '#platform/sqlite';
import {
  type EncryptedDatabaseProfile,
  MobileAgentV1EncryptedDatabaseOpener,
} from '@/database/encryptedDatabaseOpener';
import { crypto } from '@/platform/crypto/crypto.node';
import { createFileStore } from '@/platform/node/fileStore';
import { createSecureStore } from '@/platform/secureStore/secureStore.node';
import { createSqliteEngine } from '@/platform/sqlite/sqlite.node';

/** Reads one of the phone's databases from a copy, so that the application notices nothing. Null while there is none. */
export async function readFromCopy<T>(
  phoneFolder: string,
  profile: EncryptedDatabaseProfile,
  read: (db: SqliteConnection) => Promise<T>,
): Promise<T | null> {
  const databases = join(phoneFolder, 'databases');
  if (!existsSync(join(databases, profile.databaseName))) return null;
  const copy = mkdtempSync(join(tmpdir(), 'orvanta-database-'));
  try {
    // Newly committed rows may still be only in the write-ahead log, so the main file alone could
    // show an older state.
    for (const end of ['', '-wal']) {
      const file = profile.databaseName + end;
      if (existsSync(join(databases, file))) copyFileSync(join(databases, file), join(copy, file));
    }
    // Database and files come from the copy, but the secure store remains the phone's own, as it
    // was not copied.
    const storage = () => ({
      sqlite: createSqliteEngine(() => copy),
      fileSystem: createFileStore(() => copy),
      secureStore: createSecureStore(() => join(phoneFolder, 'secure')),
      crypto,
    });
    const { db } = await new MobileAgentV1EncryptedDatabaseOpener(storage, profile).open({ migratePlaintext: false });
    try {
      // Without `await`, the database would be closed while the read is still running.
      return await read(db);
    } finally {
      await db.close();
    }
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}
