/*
 * Keeps single text values by key in the database's own meta table, on the connection it is
 * handed. The schema version is one of them.
 */
import type { SqliteConnection } from '#platform/sqlite';

export async function readMeta(db: SqliteConnection, key: string): Promise<string | null> {
  const row = await db.first<{ value: string }>('SELECT value FROM mobile_agent_meta_v1 WHERE key = ?', [key]);
  return row?.value ?? null;
}

export async function writeMeta(db: SqliteConnection, key: string, value: string, now: number): Promise<void> {
  // Replaces the whole row, so a key has one value and the time belongs to it.
  await db.run('INSERT OR REPLACE INTO mobile_agent_meta_v1 (key, value, updated_at) VALUES (?, ?, ?)', [
    key,
    value,
    now,
  ]);
}
