import { crypto } from '#platform/crypto';
import { type FileStore, files } from '#platform/files';
import { type SecureStore, secureStore } from '#platform/secureStore';
import { type SqliteConnection, type SqliteEngine, sqlite } from '#platform/sqlite';
import { provenOwner, readUnsentWork } from '../testing/oldLedgers';
import { OfflineV2SqliteClient } from '.';

/** Opens the ledger and dies right after the given change to the disk. Answers how many changes an undisturbed open makes. */
export async function openAndDieAfter(change: number): Promise<number> {
  let changes = 0;
  const counting = async <T>(work: Promise<T>): Promise<T> => {
    const answer = await work;
    changes += 1;
    if (changes === change) process.kill(process.pid, 'SIGKILL');
    return answer;
  };

  const countingFiles: FileStore = {
    ...files,
    move: (from, to) => counting(files.move(from, to)),
    remove: (uri) => counting(files.remove(uri)),
    writeText: (uri, text) => counting(files.writeText(uri, text)),
  };
  const countingKeys: SecureStore = {
    ...secureStore,
    setItem: (key, value, options) => counting(secureStore.setItem(key, value, options)),
  };
  const countingEngine: SqliteEngine = {
    ...sqlite,
    open: async (name, options) => countingConnection(await counting(sqlite.open(name, options)), counting),
  };

  const client = new OfflineV2SqliteClient({
    storage: () => ({ sqlite: countingEngine, fileSystem: countingFiles, secureStore: countingKeys, crypto }),
    migratePlaintext: true,
    legacyTenantScopeDependencies: provenOwner,
    report: () => undefined,
  });
  await client.getDb();
  return changes;
}

/** What the next start finds. */
export async function openAgain() {
  const client = new OfflineV2SqliteClient({
    migratePlaintext: true,
    legacyTenantScopeDependencies: provenOwner,
    report: () => undefined,
  });
  const db = await client.getDb();
  return {
    integrity: await db.first('PRAGMA integrity_check'),
    version: await db.first("SELECT value FROM schema_meta WHERE key = 'schema_version'"),
    unsent: (await readUnsentWork(db)).map((work) => work.outbox_id),
  };
}

/** Dying anywhere inside a transaction comes to the same as dying before it, so only its commit counts. */
function countingConnection(db: SqliteConnection, counting: <T>(work: Promise<T>) => Promise<T>): SqliteConnection {
  let inTransaction = false;
  return {
    databasePath: db.databasePath,
    async exec(sql) {
      if (sql.startsWith('BEGIN')) inTransaction = true;
      if (sql === 'COMMIT') inTransaction = false;
      const changesTheDisk = !inTransaction && !/^PRAGMA (synchronous|foreign_keys|temp_store|busy_timeout)/.test(sql);
      await (changesTheDisk ? counting(db.exec(sql)) : db.exec(sql));
    },
    run: (sql, params) => (inTransaction ? db.run(sql, params) : counting(db.run(sql, params))),
    first: (sql, params) => db.first(sql, params),
    all: (sql, params) => db.all(sql, params),
    applyKey: (key) => db.applyKey(key),
    attach: (path, schemaName, key) => counting(db.attach(path, schemaName, key)),
    exportInto: (schemaName) => counting(db.exportInto(schemaName)),
    close: () => counting(db.close()),
  };
}
