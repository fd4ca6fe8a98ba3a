export type SqlValue = string | number | null | Uint8Array;

export interface SqlChange {
  /** Rows the statement itself changed; rows changed by triggers are not counted. */
  changes: number;
  lastInsertRowId: number;
}

export interface SqliteConnection {
  readonly databasePath: string;
  /** One or more statements, without parameters. */
  exec(sql: string): Promise<void>;
  run(sql: string, params?: readonly SqlValue[]): Promise<SqlChange>;
  first<Row>(sql: string, params?: readonly SqlValue[]): Promise<Row | null>;
  all<Row>(sql: string, params?: readonly SqlValue[]): Promise<Row[]>;
  /** The raw key as 64 lower-case hex digits. Its failures never carry the statement. */
  applyKey(hexKey: string): Promise<void>;
  /** An empty key attaches a plaintext file. Failures never carry the key. */
  attach(path: string, schemaName: string, hexKey: string): Promise<void>;
  /** Copies the whole main database into an attached one. */
  exportInto(schemaName: string): Promise<void>;
  /** Fails when the file at `databasePath` is no longer the one this connection opened. */
  assertFileIdentity?(): Promise<void>;
  close(): Promise<void>;
}

export interface SqliteOpenOptions {
  directory?: string;
  /** Fail in place of creating a missing file. Honoured only where `existingOnlyVersion` is 1. */
  existingOnly?: boolean;
}

/** Errors keep the engine's own text ("UNIQUE constraint failed: ...", "database is locked", ...). */
export interface SqliteEngine {
  defaultDirectory(): string;
  readonly existingOnlyVersion: 0 | 1;
  /** Always a connection of its own, never a shared one. */
  open(name: string, options?: SqliteOpenOptions): Promise<SqliteConnection>;
}
