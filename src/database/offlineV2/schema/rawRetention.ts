/*
 * Builds the SQL that gives four tables of raw data the same retention columns and partial
 * indexes. One column list feeds both the fragment for a new table and the ALTER TABLE migration,
 * so both ways lead to the same names and types.
 */
import { createIndex } from './statements';

export const RAW_RETENTION_COLUMNS = [
  'raw_retention_version',
  'raw_captured_at_utc',
  'raw_capture_boot_count',
  'raw_capture_elapsed_ms',
  'raw_capture_time_trust',
  'raw_expires_at_utc',
  'raw_retired_at_utc',
  'raw_retired_reason',
] as const;

const TEXT_COLUMNS: ReadonlySet<string> = new Set(['raw_capture_time_trust', 'raw_retired_reason']);

const COLUMN_DEFINITIONS = RAW_RETENTION_COLUMNS.map(
  (column) => `${column} ${TEXT_COLUMNS.has(column) ? 'TEXT' : 'INTEGER'}`,
);

export const RAW_RETENTION_TABLES = [
  'location_activity_samples_v2',
  'location_decision_evidence_v2',
  'gps_archive_chunks_v1',
  'gps_archive_live_pulse_v1',
] as const;

export type RawRetentionTable = (typeof RAW_RETENTION_TABLES)[number];

/** How the four tables begin in a new file. */
export const RAW_SCHEMA_COLUMNS = COLUMN_DEFINITIONS.join(',\n  ');

/** The trusted capture time of the raw GPS fix behind a native activity-recognition sample. */
export const RAW_LOCATION_WITNESS_SCHEMA = 'raw_location_captured_at_utc INTEGER';

export function rawRetentionIndexStatements(table: RawRetentionTable): string[] {
  // Both indexes hold just the rows of version 1 without a retirement reason. SQLite uses a
  // partial index only when the query's own condition implies this one.
  const living = 'WHERE raw_retention_version = 1 AND raw_retired_reason IS NULL';
  return [
    createIndex(`idx_${table}_raw_expiry`, `${table} (raw_capture_time_trust, raw_captured_at_utc) ${living}`),
    createIndex(`idx_${table}_raw_elapsed`, `${table} (raw_capture_boot_count, raw_capture_elapsed_ms) ${living}`),
  ];
}

export function rawRetentionMigrationStatements(): string[] {
  // SQLite has no IF NOT EXISTS for ADD COLUMN, so a second run on the same file fails on the
  // first column. The indexes follow the columns that they name.
  return [
    ...RAW_RETENTION_TABLES.flatMap((table) => [
      ...COLUMN_DEFINITIONS.map((column) => `ALTER TABLE ${table} ADD COLUMN ${column}`),
      ...rawRetentionIndexStatements(table),
    ]),
    `ALTER TABLE location_activity_samples_v2 ADD COLUMN ${RAW_LOCATION_WITNESS_SCHEMA}`,
  ];
}
