/*
 * Generates the schema of a change log that SQLite triggers fill by themselves. An insert, a
 * delete or an update that alters the exported record adds a numbered row to
 * recovery_export_changes_v1, in a stream for each company, worker and project. The source list
 * decides which columns are copied and also which updates count, since old and new row are
 * compared by the JSON built from it. The remaining tables hold the progress of baselines and
 * rebases, and the code here just creates them.
 */
import { sqlList } from '../../sql';
import { createIndex } from './statements';
import { CLAIM_STATES, OUTBOX_STATES } from './states';

export interface RecoveryExportSource {
  readonly table: string;
  /**
   * Becomes record_id in the log. A changed key counts as a move, so the old one gets a tombstone.
   */
  readonly keyColumn: string;
  /**
   * A column left out here, such as updated_at, can change without a row in the log.
   */
  readonly columns: readonly string[];
}

/** The order is binding: stored cursors and counters name a source by its place in this list. */
export const RECOVERY_EXPORT_SOURCES: readonly RecoveryExportSource[] = [
  {
    table: 'sessions',
    keyColumn: 'session_id',
    columns: [
      'session_id',
      'company_id',
      'worker_id',
      'project_id',
      'project_name',
      'runtime_candidate_key',
      'runtime_site_name',
      'candidate_id',
      'candidate_role',
      'automation_lifecycle_kind',
      'boundary_phase',
      'check_in_ts',
      'check_out_ts',
      'status',
      'created_at',
    ],
  },
  {
    table: 'time_entries_v2',
    keyColumn: 'entry_id',
    columns: [
      'entry_id',
      'session_id',
      'server_entry_id',
      'company_id',
      'worker_id',
      'project_id',
      'project_name',
      'date_key',
      'check_in_ts',
      'check_out_ts',
      'hours_worked',
      'operational_state',
      'interrupted_at',
      'interruption_reason',
      'interruption_operation_id',
      'interruption_idempotency_key',
      'local_revision',
      'status',
      'operation_id',
      'idempotency_key',
      'fallback_step',
      'needs_review',
      'sync_state',
      'created_at',
    ],
  },
  {
    table: 'outbox_v2',
    keyColumn: 'outbox_id',
    columns: [
      'outbox_id',
      'operation_id',
      'idempotency_key',
      'company_id',
      'worker_id',
      'project_id',
      'entry_id',
      'session_id',
      'session_generation',
      'event_type',
      'payload_json',
      'state',
      'last_error_code',
      'server_receipt_status',
      'server_receipt_id',
      'server_receipt_at',
      'server_receipt_error_code',
      'payload_hash',
      'review_resolution_json',
      'created_at',
    ],
  },
  {
    table: 'native_checkout_claims_v2',
    keyColumn: 'claim_key',
    columns: [
      'claim_key',
      'native_transition_id',
      'native_outbox_id',
      'company_id',
      'worker_id',
      'project_id',
      'entry_id',
      'session_id',
      'claim_state',
      'last_resolution_kind',
    ],
  },
];

/** Sending goes through many passing states that mean nothing to a recovery; they are all recorded as one. */
const NORMALISED_VALUES: Record<string, (row: string) => string> = {
  'outbox_v2.state': (row) =>
    `CASE WHEN ${row}.state IN (${sqlList(OUTBOX_STATES.ended)}) THEN ${row}.state ELSE 'pending' END`,
  'outbox_v2.last_error_code': (row) =>
    `CASE WHEN ${row}.state IN (${sqlList(OUTBOX_STATES.reviewed)}) THEN ${row}.last_error_code ELSE NULL END`,
  'native_checkout_claims_v2.claim_state': (row) =>
    `CASE WHEN ${row}.claim_state IN (${sqlList(CLAIM_STATES.closed)}) THEN ${row}.claim_state ELSE 'unresolved' END`,
};

/** The record of a row as an SQL expression over OLD, NEW or a table alias; equal rows give identical text. */
export function recoveryRecordJson(source: RecoveryExportSource, alias: string): string {
  // json_object keeps the order of its arguments, so the order of `columns` is part of the text
  // that the update trigger compares.
  const members = source.columns.map((column) => {
    // For outbox_v2 and the alias NEW, `state` becomes the CASE over NEW.state, which turns
    // 'retrying' into 'pending', while `entry_id` has no rule and is read as NEW.entry_id.
    const value = NORMALISED_VALUES[`${source.table}.${column}`]?.(alias) ?? `${alias}.${column}`;
    return `'${column}', ${value}`;
  });
  return `json_object(${members.join(', ')})`;
}

/**
 * A null passes through length(trim(...)) as NULL, which a WHERE does not accept, so a missing
 * value fails like one of spaces only. Such a row stays out of the log, whose scope columns are
 * NOT NULL.
 */
function validScope(row: string): string {
  return ['company_id', 'worker_id', 'project_id'].map((column) => `length(trim(${row}.${column})) > 0`).join(' AND ');
}

/**
 * The statements repeat the condition, as a trigger has no branches. A missing stream is looked for, not ignored on
 * conflict: the conflict rule of the statement that fired the trigger would win, and a replacing one would start the
 * numbering again.
 */
function captureStatements(source: RecoveryExportSource, row: 'OLD' | 'NEW', kind: string, condition: string): string {
  const stream = `company_id = ${row}.company_id AND worker_id = ${row}.worker_id AND project_id = ${row}.project_id`;
  // The order matters: the stream has to exist before its counter goes up, and the change row
  // reads the counter after that. A new stream starts at 0, so its first change gets number 1, as
  // the CHECK on `sequence` demands. The trigger belongs to the statement that fired it, so a
  // rollback takes the number back too and leaves no gap.
  return `INSERT INTO recovery_export_streams_v1 (company_id, worker_id, project_id)
    SELECT ${row}.company_id, ${row}.worker_id, ${row}.project_id
    WHERE ${condition} AND NOT EXISTS (SELECT 1 FROM recovery_export_streams_v1 WHERE ${stream});
  UPDATE recovery_export_streams_v1 SET next_sequence = next_sequence + 1 WHERE ${stream} AND ${condition};
  INSERT INTO recovery_export_changes_v1
    (company_id, worker_id, project_id, sequence, source_table, record_id, change_kind, origin, record_json)
    SELECT company_id, worker_id, project_id, next_sequence, '${source.table}', ${row}.${source.keyColumn},
      '${kind}', 'change', ${recoveryRecordJson(source, row)}
    FROM recovery_export_streams_v1 WHERE ${stream} AND ${condition};`;
}

function captureTriggers(source: RecoveryExportSource): string[] {
  const { table, keyColumn } = source;
  // IS NOT treats null as a value; with <> a change from or to null would give NULL and the move
  // would be missed.
  const moved = ['company_id', 'worker_id', 'project_id', keyColumn]
    .map((column) => `OLD.${column} IS NOT NEW.${column}`)
    .join(' OR ');
  // An update from 'pending' to 'processing' gives equal JSON, so the WHEN stops it. If an entry
  // moves from p1 to p2, p1 gets a tombstone with the old record and p2 an upsert, each numbered
  // in its own stream. If it moves to a blank project, just the tombstone is written. Without a
  // move there is one upsert.
  return [
    `CREATE TRIGGER IF NOT EXISTS recovery_capture_${table}_insert AFTER INSERT ON ${table}
BEGIN
  ${captureStatements(source, 'NEW', 'upsert', validScope('NEW'))}
END`,
    `CREATE TRIGGER IF NOT EXISTS recovery_capture_${table}_update AFTER UPDATE ON ${table}
WHEN ${recoveryRecordJson(source, 'OLD')} IS NOT ${recoveryRecordJson(source, 'NEW')}
BEGIN
  ${captureStatements(source, 'OLD', 'tombstone', `${validScope('OLD')} AND (${moved})`)}
  ${captureStatements(source, 'NEW', 'upsert', validScope('NEW'))}
END`,
    `CREATE TRIGGER IF NOT EXISTS recovery_capture_${table}_delete AFTER DELETE ON ${table}
BEGIN
  ${captureStatements(source, 'OLD', 'tombstone', validScope('OLD'))}
END`,
  ];
}

/**
 * Repeats the naming pattern of captureTriggers; a change there has to be made here too, or the
 * names no longer match the triggers in the file.
 */
export const RECOVERY_CAPTURE_TRIGGERS: readonly string[] = RECOVERY_EXPORT_SOURCES.flatMap(({ table }) =>
  ['insert', 'update', 'delete'].map((change) => `recovery_capture_${table}_${change}`),
);

export function getRecoveryExportSchemaStatements(): string[] {
  // The capture triggers raise next_sequence first and then use it, so it holds the last number
  // given out. The indexes and triggers at the end name the source tables, which must exist before
  // these statements run.
  return [
    `CREATE TABLE IF NOT EXISTS recovery_export_streams_v1 (
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  next_sequence INTEGER NOT NULL DEFAULT 0 CHECK (next_sequence >= 0),
  baseline_source INTEGER NOT NULL DEFAULT 0,
  baseline_after_key TEXT,
  baseline_complete_sequence INTEGER,
  PRIMARY KEY (company_id, worker_id, project_id)
)`,
    `CREATE TABLE IF NOT EXISTS recovery_export_changes_v1 (
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  sequence INTEGER NOT NULL CHECK (sequence > 0),
  source_table TEXT NOT NULL,
  record_id TEXT NOT NULL,
  change_kind TEXT NOT NULL CHECK (change_kind IN ('upsert', 'tombstone')),
  origin TEXT NOT NULL CHECK (origin IN ('change', 'baseline')),
  record_json TEXT NOT NULL,
  PRIMARY KEY (company_id, worker_id, project_id, sequence)
)`,
    ...RECOVERY_EXPORT_SOURCES.flatMap((source) => [
      createIndex(
        `idx_recovery_scope_${source.table}`,
        `${source.table} (company_id, worker_id, project_id, ${source.keyColumn})`,
      ),
      ...captureTriggers(source),
    ]),
  ];
}

export function getRecoveryPackSchemaStatements(): string[] {
  // The four sources have the places 0 to 3, so source_index can also stand one past the last. A
  // longer source list needs a wider CHECK, and IF NOT EXISTS leaves a table that is already in
  // the file as it was.
  return [
    `CREATE TABLE IF NOT EXISTS recovery_export_baselines_v1 (
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  source_index INTEGER NOT NULL DEFAULT 0 CHECK (source_index BETWEEN 0 AND 4),
  after_project TEXT NOT NULL DEFAULT '',
  after_key TEXT NOT NULL DEFAULT '',
  finalized_project TEXT NOT NULL DEFAULT '',
  complete INTEGER NOT NULL DEFAULT 0 CHECK (complete IN (0, 1)),
  PRIMARY KEY (company_id, worker_id)
)`,
  ];
}

export function getRecoveryRebaseSchemaStatements(): string[] {
  // By the primary keys, a scope has at most one job and one epoch for an install key, while a
  // draft_id is unique over all jobs. The CHECK refuses a phase outside the five named.
  return [
    `CREATE TABLE IF NOT EXISTS recovery_rebase_jobs_v1 (
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  install_key_id TEXT NOT NULL,
  draft_id TEXT NOT NULL UNIQUE,
  epoch TEXT NOT NULL,
  source_cut_sequence INTEGER NOT NULL,
  phase TEXT NOT NULL CHECK (phase IN ('capturing', 'frozen', 'activating', 'active', 'abandoned')),
  source_index INTEGER NOT NULL DEFAULT 0,
  after_key TEXT NOT NULL DEFAULT '',
  page_limit INTEGER NOT NULL DEFAULT 0,
  wire_sequence INTEGER NOT NULL DEFAULT 0,
  previous_pack_id TEXT,
  activation_id TEXT,
  revision INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (company_id, worker_id, project_id, install_key_id)
)`,
    `CREATE TABLE IF NOT EXISTS recovery_export_epochs_v1 (
  company_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  install_key_id TEXT NOT NULL,
  epoch TEXT NOT NULL,
  draft_id TEXT NOT NULL,
  source_cut_sequence INTEGER NOT NULL,
  baseline_sequence INTEGER NOT NULL,
  baseline_pack_id TEXT NOT NULL,
  PRIMARY KEY (company_id, worker_id, project_id, install_key_id)
)`,
  ];
}
