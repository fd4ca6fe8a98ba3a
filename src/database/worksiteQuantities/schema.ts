/**
 * Holds the SQL of the worksite quantities tables: versions, an outbox of entries, a cache of
 * lines, and the outbox's indexes. The migrations run it. This number has to rise together with
 * the highest `toVersion` there, since a recorded version above it makes the migration plan throw.
 */
export const WORKSITE_QUANTITIES_V1_SCHEMA_VERSION = 1;

/**
 * Also run by itself before the version is read, as the table must exist for that query.
 */
export const CREATE_META_TABLE = `CREATE TABLE IF NOT EXISTS worksite_quantities_meta_v1 (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL,
  updated_at INTEGER NOT NULL
)`;

/**
 * The outbox comes before the indexes that name it. A column added here does not reach a table
 * that exists already: that takes a migration step.
 */
export function getWorksiteQuantitiesV1BaseSchemaStatements(): string[] {
  return [
    CREATE_META_TABLE,
    `CREATE TABLE IF NOT EXISTS quantity_outbox_v1 (
      operation_key TEXT PRIMARY KEY,
      company_id TEXT NOT NULL,
      worker_id TEXT NOT NULL,
      project_id TEXT NOT NULL,
      project_name TEXT NOT NULL,
      line_code TEXT NOT NULL,
      line_label TEXT NOT NULL,
      unit_label TEXT NOT NULL,
      unit_multiplier INTEGER NOT NULL DEFAULT 1,
      day_key TEXT NOT NULL,
      quantity_delta_milli INTEGER NOT NULL,
      note TEXT,
      photo_uris_json TEXT NOT NULL,
      photo_storage_ids_json TEXT NOT NULL,
      state TEXT NOT NULL,
      attempt_count INTEGER NOT NULL DEFAULT 0,
      next_attempt_at INTEGER,
      last_error_code TEXT,
      last_error_message TEXT,
      server_entry_id TEXT,
      server_recorded_at INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    )`,
    `CREATE TABLE IF NOT EXISTS deviz_lines_cache_v1 (
      company_id TEXT NOT NULL,
      worker_id TEXT NOT NULL,
      project_id TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      fetched_at INTEGER NOT NULL,
      PRIMARY KEY (company_id, worker_id, project_id)
    )`,
    `CREATE INDEX IF NOT EXISTS idx_quantity_outbox_ready
      ON quantity_outbox_v1 (company_id, worker_id, state, next_attempt_at, created_at)`,
    `CREATE INDEX IF NOT EXISTS idx_quantity_outbox_project
      ON quantity_outbox_v1 (company_id, worker_id, project_id, created_at DESC)`,
  ];
}
