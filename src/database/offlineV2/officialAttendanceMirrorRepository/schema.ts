import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedWrite } from '../../atomicTransaction';

/** How far the copy has come, and the copied entries. Earlier versions tied a copy to a token, by `session_hash`. */
export const OFFICIAL_ATTENDANCE_DISPLAY_SCHEMA: readonly string[] = [
  `CREATE TABLE IF NOT EXISTS official_attendance_progress (
  scope_key TEXT PRIMARY KEY,
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  server_scope TEXT NOT NULL,
  session_hash TEXT NOT NULL,
  protocol INTEGER NOT NULL,
  references_json TEXT NOT NULL DEFAULT '[]',
  checkpoint TEXT NOT NULL,
  revision INTEGER NOT NULL,
  phase TEXT NOT NULL,
  complete INTEGER NOT NULL,
  recent_from INTEGER NOT NULL,
  verified_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
  `CREATE UNIQUE INDEX IF NOT EXISTS idx_official_attendance_progress_session
  ON official_attendance_progress (company_id, worker_id, session_hash)`,
  `CREATE TABLE IF NOT EXISTS official_attendance_mirror (
  scope_key TEXT NOT NULL,
  entry_id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  fingerprint TEXT NOT NULL,
  kind TEXT NOT NULL,
  entry_date INTEGER,
  body_json TEXT,
  withdrawal_json TEXT,
  updated_at INTEGER NOT NULL,
  end_told_at INTEGER,
  PRIMARY KEY (scope_key, entry_id)
)`,
  `CREATE INDEX IF NOT EXISTS idx_official_attendance_mirror_date
  ON official_attendance_mirror (scope_key, kind, entry_date DESC, entry_id DESC)`,
];

/** In SQL: the office has taken this entry back. Another withdrawal only says that it is too old to be listed. */
export const isTakenBack = (official: string) =>
  `${official}.kind = 'withdrawal' AND json_extract(${official}.withdrawal_json, '$.reason') = 'replaced'`;

/** In SQL: when the office said when the visit ended. Approving the hours later says nothing new of that. */
export const endToldAt = (official: string) =>
  `ifnull(${official}.end_told_at, ${official}.body_json ->> 'approvedAt')`;

const prepared = new WeakMap<SqliteConnection, Promise<void>>();

/** Once for each connection. Waits its turn for the database, so it must not be called from inside a transaction. */
export function prepareOfficialAttendanceTables(db: SqliteConnection): Promise<void> {
  let preparation = prepared.get(db);
  if (!preparation) {
    preparation = runQueuedWrite(db, createTables);
    prepared.set(db, preparation);
    preparation.catch(() => prepared.delete(db));
  }
  return preparation;
}

async function createTables(db: SqliteConnection): Promise<void> {
  for (const statement of OFFICIAL_ATTENDANCE_DISPLAY_SCHEMA) await db.exec(statement);
  await addColumn(db, 'official_attendance_progress', 'references_json', "TEXT NOT NULL DEFAULT '[]'");
  await addColumn(db, 'official_attendance_mirror', 'end_told_at', 'INTEGER');
}

/** For a table that an earlier version has created. */
async function addColumn(db: SqliteConnection, table: string, column: string, definition: string): Promise<void> {
  const columns = await db.all<{ name: string }>(`PRAGMA table_info(${table})`);
  if (columns.some(({ name }) => name === column)) return;
  await db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
}
