export interface OfflineV2Migration {
  /** The schema version the file has after this step. */
  toVersion: number;
  upStatements: readonly string[];
  downStatements: readonly string[];
}

export const NOTHING_TO_UNDO: readonly string[] = ['SELECT 1'];

/** The client passes over a column that is already there, as on every file created with the whole schema. */
export function addColumns(table: string, ...definitions: string[]): string[] {
  return definitions.map((definition) => `ALTER TABLE ${table} ADD COLUMN ${definition}`);
}

export function dropIndexes(...names: string[]): string[] {
  return names.map((name) => `DROP INDEX IF EXISTS ${name}`);
}

/** Drops the indexes, then the tables, that the statements created. Added columns stay. */
export function dropCreated(upStatements: readonly string[]): string[] {
  const created = (pattern: RegExp) => upStatements.flatMap((statement) => pattern.exec(statement)?.[1] ?? []);
  return [
    ...dropIndexes(...created(/^CREATE (?:UNIQUE )?INDEX IF NOT EXISTS (\w+)/)),
    ...created(/^CREATE TABLE IF NOT EXISTS (\w+)/)
      .reverse()
      .map((table) => `DROP TABLE IF EXISTS ${table}`),
  ];
}
