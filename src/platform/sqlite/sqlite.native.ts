import { defaultDatabaseDirectory, openDatabaseAsync, type SQLiteDatabase } from 'expo-sqlite';
import { applyKey, attachDatabase, exportStatement } from './sqlcipherStatements';
import type { SqliteConnection, SqliteEngine, SqlValue } from './sqlite.types';

export type * from './sqlite.types';

/** The library's own transaction helpers stay unused: a failed BEGIN there undoes another caller's transaction. */
class PhoneConnection implements SqliteConnection {
  constructor(private readonly database: SQLiteDatabase) {}

  get databasePath(): string {
    return this.database.databasePath;
  }

  exec(sql: string): Promise<void> {
    return this.database.execAsync(sql);
  }

  run(sql: string, params: readonly SqlValue[] = []) {
    return this.database.runAsync(sql, [...params]);
  }

  first<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row | null> {
    return this.database.getFirstAsync<Row>(sql, [...params]);
  }

  all<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row[]> {
    return this.database.getAllAsync<Row>(sql, [...params]);
  }

  applyKey(hexKey: string): Promise<void> {
    return applyKey((sql) => this.exec(sql), hexKey);
  }

  attach(path: string, schemaName: string, hexKey: string): Promise<void> {
    return attachDatabase((sql) => this.exec(sql), path, schemaName, hexKey);
  }

  async exportInto(schemaName: string): Promise<void> {
    await this.all(exportStatement(schemaName));
  }

  close(): Promise<void> {
    return this.database.closeAsync();
  }
}

export const sqlite: SqliteEngine = {
  defaultDirectory: () => defaultDatabaseDirectory,
  existingOnlyVersion: 0,
  open: async (name, { directory } = {}) =>
    new PhoneConnection(await openDatabaseAsync(name, { useNewConnection: true }, directory)),
};
