/*
 * Opens the stores of one application process, each in its own subfolder of the phone's folder.
 * Database connections can't cross to a remote application, so it gets numbers, and each call
 * looks its connection up by number. `end` closes whatever is still open when the process is gone,
 * while the files remain for the next one.
 */
import { join } from 'node:path';
import { createFileStore } from '@/platform/node/fileStore';
import { createKeyValueEntries } from '@/platform/node/keyValueEntries';
import type { StorageFaults } from '@/platform/node/storageFaults';
import { createTrailFolder } from '@/platform/node/trailFolder';
import { createSecureStore } from '@/platform/secureStore/secureStore.node';
import type { PhoneServices, RemoteDatabases } from '@/platform/simulated/protocol';
import { createSqliteEngine, type SqliteConnection } from '@/platform/sqlite/sqlite.node';

/** The phone's storage for one process of an application that cannot reach the folder itself, as in a browser. */
export function openStorage(folder: string, faults: StorageFaults) {
  const engine = createSqliteEngine(() => join(folder, 'databases'), faults);
  const connections = new Map<number, SqliteConnection>();
  // Counts up and never goes back, so the number of a closed connection can't come to mean a later
  // one.
  let lastConnection = 0;
  let hasEnded = false;

  // Called inside async functions, so an unknown or closed number reaches the caller as a rejected
  // promise.
  const on = (connection: number) => {
    const found = connections.get(connection);
    if (!found) throw new Error('SQLITE_MISUSE: Database is closed');
    return found;
  };
  const databases: RemoteDatabases = {
    async open(name, options) {
      const opened = await engine.open(name, options);
      // The application can end while the engine is still opening. `end` couldn't see this
      // connection, as it wasn't in the map yet, so it is closed here and doesn't stay behind with
      // its locks.
      if (hasEnded) {
        await opened.close();
        throw new Error('The application has ended');
      }
      lastConnection += 1;
      connections.set(lastConnection, opened);
      return { connection: lastConnection, databasePath: opened.databasePath };
    },
    exec: async (connection, sql) => on(connection).exec(sql),
    run: async (connection, sql, params) => on(connection).run(sql, params),
    first: async (connection, sql, params) => on(connection).first(sql, params),
    all: async (connection, sql, params) => on(connection).all(sql, params),
    applyKey: async (connection, hexKey) => on(connection).applyKey(hexKey),
    attach: async (connection, path, schemaName, hexKey) => on(connection).attach(path, schemaName, hexKey),
    exportInto: async (connection, schemaName) => on(connection).exportInto(schemaName),
    // The check is optional for a connection; where it is absent, the call resolves without doing
    // anything.
    assertFileIdentity: async (connection) => on(connection).assertFileIdentity?.(),
    async close(connection) {
      const closing = on(connection);
      // Forgotten before the closing is awaited: calls that arrive meanwhile, a second close
      // included, get the "closed" error instead of a connection that is half shut.
      connections.delete(connection);
      await closing.close();
    },
  };

  const { documentsDirectory: _, ...files } = createFileStore(() => join(folder, 'documents'), faults);
  const trail = createTrailFolder(() => join(folder, 'startupTrail'));
  const services = {
    databases,
    keyValue: createKeyValueEntries(() => join(folder, 'keyValue'), faults),
    files,
    secureStore: createSecureStore(() => join(folder, 'secure'), faults),
    startupTrail: {
      append: async (line) => trail.append(line),
      beginRun: async () => trail.beginRun(),
    },
  } satisfies Partial<PhoneServices>;

  return {
    services,
    previousRuns: trail.previousRuns(),
    /** With the process end its connections, and their unfinished transactions are undone. */
    async end() {
      // Set before anything is awaited, so an `open` that is still under way finds it and closes
      // its own connection.
      hasEnded = true;
      const open = [...connections.values()];
      connections.clear();
      // Waits for every connection, and one that fails to close neither stops the others nor makes
      // `end` reject.
      await Promise.allSettled(open.map((connection) => connection.close()));
    },
  };
}
