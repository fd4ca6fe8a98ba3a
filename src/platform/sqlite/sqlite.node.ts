import { mkdirSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import sqlcipher from '@journeyapps/sqlcipher';
import { phonePath } from '../node/phoneFolder';
import { ownStorageFaults, type StorageFaults } from '../node/storageFaults';
import { applyKey, attachDatabase, exportStatement } from './sqlcipherStatements';
import type { SqliteConnection, SqliteEngine, SqlValue } from './sqlite.types';

export type * from './sqlite.types';

function fileIdentity(path: string): string | null {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.dev}:${found.ino}` : null;
}

function plainBytes<Row>(row: Row): Row {
  const record = row as Record<string, unknown>;
  for (const name in record) {
    const value = record[name];
    if (Buffer.isBuffer(value)) record[name] = new Uint8Array(value);
  }
  return row;
}

class NodeConnection implements SqliteConnection {
  private identity: string | null = null;

  constructor(
    readonly databasePath: string,
    private readonly database: sqlcipher.Database,
    private readonly faults: StorageFaults,
  ) {
    database.serialize();
  }

  static open(path: string, existingOnly: boolean, faults: StorageFaults): Promise<NodeConnection> {
    const mode = sqlcipher.OPEN_READWRITE | (existingOnly ? 0 : sqlcipher.OPEN_CREATE);
    return new Promise((done, fail) => {
      const database = new sqlcipher.Database(path, mode, (error) => {
        if (error) return fail(error);
        const connection = new NodeConnection(path, database, faults);
        connection.identity = fileIdentity(path);
        done(connection);
      });
    });
  }

  exec(sql: string): Promise<void> {
    const fault = this.faults.strike('databases', 'write', sql);
    if (fault) return fault;
    return new Promise((done, fail) => {
      this.database.exec(sql, (error) => (error ? fail(error) : done()));
    });
  }

  run(sql: string, params: readonly SqlValue[] = []): Promise<{ changes: number; lastInsertRowId: number }> {
    const fault = this.faults.strike('databases', 'write', sql);
    if (fault) return fault;
    return new Promise((done, fail) => {
      this.database.run(sql, params, function (error) {
        if (error) fail(error);
        else done({ changes: this.changes, lastInsertRowId: this.lastID });
      });
    });
  }

  first<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row | null> {
    const fault = this.faults.strike('databases', 'read', sql);
    if (fault) return fault;
    return new Promise((done, fail) => {
      this.database.get(sql, params, (error, row) => (error ? fail(error) : done(row ? plainBytes(row as Row) : null)));
    });
  }

  all<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row[]> {
    const fault = this.faults.strike('databases', 'read', sql);
    if (fault) return fault;
    return new Promise((done, fail) => {
      this.database.all(sql, params, (error, rows) => (error ? fail(error) : done((rows as Row[]).map(plainBytes))));
    });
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

  async assertFileIdentity(): Promise<void> {
    this.identity ??= fileIdentity(this.databasePath);
    if (this.identity === null || fileIdentity(this.databasePath) !== this.identity) {
      throw new Error('Database file was moved or replaced');
    }
  }

  close(): Promise<void> {
    return new Promise((done, fail) => {
      this.database.close((error) => (error ? fail(error) : done()));
    });
  }
}

export function createSqliteEngine(folder: () => string, faults = ownStorageFaults): SqliteEngine {
  return {
    defaultDirectory: () => resolve(folder()),
    existingOnlyVersion: 1,
    open(name, { directory = resolve(folder()), existingOnly = false } = {}) {
      mkdirSync(directory, { recursive: true });
      return NodeConnection.open(join(directory, name), existingOnly, faults);
    },
  };
}

export const sqlite = createSqliteEngine(() => phonePath('databases'));
