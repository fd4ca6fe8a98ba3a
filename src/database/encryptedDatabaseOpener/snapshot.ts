/*
 * Reduces a database to its user version, the SQL of its schema objects and the row count of each
 * table, so that two copies can be compared without reading their rows. One call of takeSnapshot
 * works on one connection; snapshotsMatch then needs only the two results.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { MobileAgentV1EncryptionError } from './errors';

/** What two copies of a database are compared by. */
export interface DatabaseSnapshot {
  userVersion: number;
  tableCounts: Map<string, number>;
  schemaObjects: Map<string, string>;
}

export async function takeSnapshot(db: SqliteConnection): Promise<DatabaseSnapshot> {
  const version = await db.first<Record<string, unknown>>('PRAGMA user_version');
  // Takes the first finite number in the row, so the column's name does not matter; without one
  // the version counts as 0.
  const userVersion = Object.values(version ?? {})
    .map(Number)
    .find(Number.isFinite);
  const objects = await db.all<{ type: unknown; name: unknown; sql: unknown }>(
    "SELECT type, name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY type, name",
  );
  const snapshot: DatabaseSnapshot = {
    userVersion: userVersion ?? 0,
    tableCounts: new Map(),
    schemaObjects: new Map(),
  };
  for (const { type, name, sql } of objects) {
    if (typeof type !== 'string' || typeof name !== 'string' || name === '') continue;
    // The type is part of the key, so a table and a trigger of one name stay two entries. An
    // object without SQL text is still recorded.
    snapshot.schemaObjects.set(`${type}:${name}`, typeof sql === 'string' ? sql : '');
    if (type === 'table') snapshot.tableCounts.set(name, await countRows(db, name));
  }
  return snapshot;
}

async function countRows(db: SqliteConnection, table: string): Promise<number> {
  // A table name cannot be a bound parameter, so it is quoted here: a"b becomes "a""b".
  const row = await db.first<{ rows: number | null }>(`SELECT count(*) AS rows FROM "${table.replaceAll('"', '""')}"`);
  // Falling back to 0 would let two copies that cannot be counted pass as equal.
  if (typeof row?.rows !== 'number') {
    throw new MobileAgentV1EncryptionError(
      'migration_verification_failed',
      'Could not count Mobile Agent rows during encryption migration',
    );
  }
  return row.rows;
}

export function snapshotsMatch(one: DatabaseSnapshot, other: DatabaseSnapshot): boolean {
  return (
    one.userVersion === other.userVersion &&
    holdsTheSame(one.tableCounts, other.tableCounts) &&
    holdsTheSame(one.schemaObjects, other.schemaObjects)
  );
}

function holdsTheSame<Value>(one: Map<string, Value>, other: Map<string, Value>): boolean {
  // With equal sizes, looking in one direction is enough: a name that only the other map has
  // leaves one of these names unmatched. Order plays no part.
  return one.size === other.size && [...one].every(([name, value]) => other.get(name) === value);
}
