/*
 * Offers Expo's database and statement classes over the databases behind the link. A database
 * holds its connection number from `initAsync` until `closeAsync`. A statement holds its SQL and,
 * when run, fetches the whole result, so stepping and reading all rows only use up a list in
 * memory and need a run before them.
 */
import { basename, dirname } from 'node:path';
import type { SqlValue } from '@/platform/sqlite/sqlite.types';
import type { Modules, Process } from '../parts';
import { codedError, type ExpoObjects } from './objects';

/** Other statements answer how much they changed. */
const ANSWERS_ROWS = /^\s*(SELECT|PRAGMA|WITH|EXPLAIN)\b|\bRETURNING\b/i;

type Row = Record<string, unknown>;

/** The encrypted databases of the phone. Their connections end with the application's process. */
export function sqliteModules({ link }: Process, { SharedObject }: ExpoObjects): Modules {
  const { databases } = link.services;

  class NativeDatabase extends SharedObject {
    private connection: number | null = null;

    constructor(readonly databasePath: string) {
      super();
    }

    async initAsync() {
      const directory = dirname(this.databasePath);
      // The path is split for the service: '/data/a.db' opens 'a.db' in the directory '/data'.
      ({ connection: this.connection } = await databases.open(basename(this.databasePath), { directory }));
    }

    /**
     * Calls get their connection here, so they fail with a coded error before opening has finished
     * and after closing has begun.
     */
    get open(): number {
      if (this.connection === null) throw codedError('ERR_INTERNAL_SQLITE_ERROR', 'Access to closed resource');
      return this.connection;
    }

    async execAsync(sql: string) {
      await databases.exec(this.open, sql);
    }

    async prepareAsync(statement: NativeStatement, sql: string) {
      statement.sql = sql;
    }

    async closeAsync() {
      const closing = this.open;
      // Forgotten before the wait, so a call made during closing, or a second close, is refused.
      this.connection = null;
      await databases.close(closing);
    }
  }

  class NativeStatement extends SharedObject {
    sql = '';
    private columns: string[] = [];
    private rows: unknown[][] = [];

    /** Bytes come apart from the other parameters; both are named by their place. */
    async runAsync({ open }: NativeDatabase, values: Record<string, SqlValue>, bytes: Record<string, Uint8Array>) {
      // Keys are places in the list: values { 0: 'a', 2: 5 } and bytes { 1: b } become ['a', b,
      // 5].
      const params: SqlValue[] = Object.assign([], values, bytes);
      if (!ANSWERS_ROWS.test(this.sql)) {
        // Rows left from an earlier run must not be stepped through after this one.
        this.rows = [];
        return { ...(await databases.run(open, this.sql, params)), firstRowValues: [] };
      }
      const found = (await databases.all(open, this.sql, params)) as Row[];
      // The names come from the first row, so a result without rows has no column names.
      this.columns = Object.keys(found[0] ?? {});
      this.rows = found.map((row) => Object.values(row));
      // The first row leaves the list with this answer, so `stepAsync` goes on with the second.
      return { changes: 0, lastInsertRowId: 0, firstRowValues: this.rows.shift() ?? [] };
    }

    async stepAsync() {
      return this.rows.shift() ?? null;
    }

    async getAllAsync() {
      // Empties the list as well, so a later step answers null.
      return this.rows.splice(0);
    }

    async getColumnNamesAsync() {
      return this.columns;
    }

    async resetAsync() {}
    async finalizeAsync() {}
  }

  return {
    ExpoSQLite: {
      defaultDatabaseDirectory: link.state.folders.databases,
      bundledExtensions: {},
      NativeDatabase,
      NativeStatement,
      NativeSession: SharedObject,
      ensureDatabasePathExistsAsync: async () => undefined,
    },
  };
}
