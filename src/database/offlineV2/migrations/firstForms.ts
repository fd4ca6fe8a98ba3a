/*
 * Lists schema steps 1 to 19 as data: each entry pairs the statements that lead to its version
 * with those for the way back. The texts are built when the module loads, and nothing is executed
 * here. Later entries lean on earlier ones, as step 14 builds unique keys on the company_id that
 * step 11 adds. Within a list, columns come before the indexes that name them. Steps that create
 * tables or indexes mostly go through creatingStep; step 1, the steps that only add columns, and
 * step 14, which swaps indexes, spell out their own way back.
 */
import { getBaseSchemaStatements } from '../schema';
import { createIndex, createUniqueIndex } from '../schema/statements';
import { addColumns, dropCreated, dropIndexes, NOTHING_TO_UNDO, type OfflineV2Migration } from './migration';

/**
 * Built up by steps 4, 5, 15 and 16. SQLite demands a non-null default for a NOT NULL column added
 * to an existing table, and older rows then read as that default: is_mocked 0, archive_state
 * 'unassigned', archive_retry_count 0. The unique index on archive_stream_id and archive_ordinal
 * covers only rows that have both, so samples lacking either never collide: ordinal 7 may occur
 * once in stream s1, while s2 may have its own 7.
 */
const SAMPLES = 'location_activity_samples_v2';
/**
 * Step 6 creates this table with the synced_decision_evidence columns and their index already in
 * it, and step 13 names the same columns and index again. A table made by step 6 thus has them
 * before step 13 comes, whereas CREATE TABLE IF NOT EXISTS leaves a table that was already there
 * with the columns it had. The two definitions have to agree. The table has no worker or session
 * column, so operation_id is what links a decision to outbox rows and time entries in step 20.
 */
const DECISIONS = 'location_decision_evidence_v2';

/**
 * Takes the way back from the same list through dropCreated, so there is no second list to keep in
 * step. It suits steps that are reversed by dropping what they created. Step 14 is written out
 * instead, because its index names were in use before with other columns and have to be created
 * again on the way back: idx_outbox_operation_id goes from (company_id, worker_id, operation_id)
 * to (operation_id).
 */
function creatingStep(toVersion: number, upStatements: string[]): OfflineV2Migration {
  return { toVersion, upStatements, downStatements: dropCreated(upStatements) };
}

/** Steps 1 to 19: tables as they were before rows carried a company. Their texts stay as released. */
export const FIRST_FORM_STEPS: readonly OfflineV2Migration[] = [
  {
    toVersion: 1,
    upStatements: getBaseSchemaStatements(),
    downStatements: [
      'native_checkout_claims_v2',
      'dead_letter_v2',
      'operation_journal_v2',
      'outbox_v2',
      'time_entries_v2',
      'sessions',
      'schema_meta',
    ].map((table) => `DROP TABLE IF EXISTS ${table}`),
  },
  creatingStep(2, [
    ...addColumns('time_entries_v2', 'server_entry_id TEXT'),
    createIndex('idx_entries_server_entry_id', 'time_entries_v2 (server_entry_id)'),
  ]),
  creatingStep(3, [
    `CREATE TABLE IF NOT EXISTS policy_violations_v2 (
  violation_id TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT,
  entry_id TEXT,
  session_id TEXT,
  source TEXT NOT NULL,
  alert_type TEXT NOT NULL,
  severity TEXT NOT NULL,
  title TEXT NOT NULL,
  message TEXT NOT NULL,
  is_blocking INTEGER NOT NULL DEFAULT 0,
  compliance_mode TEXT,
  metadata_json TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
    createIndex('idx_policy_worker_created', 'policy_violations_v2 (worker_id, created_at DESC)'),
    createIndex('idx_policy_operation_created', 'policy_violations_v2 (operation_id, created_at DESC)'),
    createIndex('idx_policy_project_created', 'policy_violations_v2 (project_id, created_at DESC)'),
    createUniqueIndex(
      'idx_policy_violation_dedupe',
      'policy_violations_v2 (operation_id, source, alert_type, message)',
    ),
  ]),
  creatingStep(4, [
    `CREATE TABLE IF NOT EXISTS ${SAMPLES} (
  sample_key TEXT PRIMARY KEY,
  sample_id TEXT NOT NULL,
  worker_id TEXT NOT NULL,
  project_id TEXT,
  time_entry_id TEXT,
  session_id TEXT,
  timestamp INTEGER NOT NULL,
  latitude REAL,
  longitude REAL,
  accuracy REAL,
  altitude REAL,
  speed REAL,
  heading REAL,
  activity_type TEXT,
  activity_confidence REAL,
  activity_intensity TEXT,
  steps_since_last INTEGER,
  cumulative_steps INTEGER,
  floors_climbed REAL,
  pressure_hpa REAL,
  provider TEXT,
  classification_source TEXT,
  sensor_fresh_ms INTEGER,
  motion_metrics TEXT,
  origin TEXT NOT NULL DEFAULT 'runtime',
  synced_location INTEGER NOT NULL DEFAULT 0,
  synced_activity INTEGER NOT NULL DEFAULT 0,
  pending_sqlite_backfill INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
    createIndex('idx_location_activity_samples_sample_id', `${SAMPLES} (sample_id)`),
    createIndex('idx_location_activity_samples_worker_ts', `${SAMPLES} (worker_id, timestamp)`),
    createIndex('idx_location_activity_samples_time_entry_ts', `${SAMPLES} (time_entry_id, timestamp)`),
    createIndex('idx_location_activity_samples_synced_location_ts', `${SAMPLES} (synced_location, timestamp)`),
    createIndex('idx_location_activity_samples_synced_activity_ts', `${SAMPLES} (synced_activity, timestamp)`),
    createIndex('idx_location_activity_samples_project_ts', `${SAMPLES} (project_id, timestamp)`),
    createIndex('idx_location_activity_samples_session_ts', `${SAMPLES} (session_id, timestamp)`),
  ]),
  {
    toVersion: 5,
    upStatements: addColumns(SAMPLES, 'is_mocked INTEGER NOT NULL DEFAULT 0'),
    downStatements: NOTHING_TO_UNDO,
  },
  creatingStep(6, [
    `CREATE TABLE IF NOT EXISTS ${DECISIONS} (
  evidence_id TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL,
  event_type TEXT NOT NULL,
  selected_site_id TEXT,
  selected_site_name TEXT,
  candidate_json TEXT,
  geometry_result_json TEXT,
  accuracy REAL,
  provider TEXT,
  motion_state TEXT,
  activity_type TEXT,
  fallback_chain_json TEXT,
  build_fingerprint TEXT,
  is_mocked INTEGER NOT NULL DEFAULT 0,
  started_at INTEGER,
  decided_at INTEGER,
  committed_at INTEGER,
  synced_decision_evidence INTEGER NOT NULL DEFAULT 0,
  synced_decision_evidence_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
    createIndex('idx_location_decision_evidence_operation_decided', `${DECISIONS} (operation_id, decided_at DESC)`),
    createIndex('idx_location_decision_evidence_event_decided', `${DECISIONS} (event_type, decided_at DESC)`),
    createIndex(
      'idx_location_decision_evidence_sync_decided',
      `${DECISIONS} (synced_decision_evidence, decided_at ASC)`,
    ),
  ]),
  creatingStep(7, [
    createUniqueIndex('idx_sessions_one_active_per_worker', "sessions (worker_id) WHERE status = 'active_local'"),
    createUniqueIndex('idx_entries_one_open_per_worker', 'time_entries_v2 (worker_id) WHERE check_out_ts IS NULL'),
  ]),
  creatingStep(8, [
    `CREATE TABLE IF NOT EXISTS native_checkout_claims_v2 (
  claim_key TEXT PRIMARY KEY,
  native_transition_id TEXT,
  native_outbox_id TEXT,
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  entry_id TEXT,
  session_id TEXT,
  claim_owner TEXT NOT NULL,
  claim_state TEXT NOT NULL,
  claimed_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  last_error_code TEXT,
  last_error_message TEXT,
  last_resolution_kind TEXT
)`,
    createUniqueIndex('idx_native_checkout_claims_transition_id', 'native_checkout_claims_v2 (native_transition_id)'),
    createUniqueIndex('idx_native_checkout_claims_outbox_id', 'native_checkout_claims_v2 (native_outbox_id)'),
    createIndex('idx_native_checkout_claims_state_updated', 'native_checkout_claims_v2 (claim_state, updated_at)'),
    createIndex('idx_native_checkout_claims_worker_updated', 'native_checkout_claims_v2 (worker_id, updated_at)'),
  ]),
  creatingStep(9, [
    `CREATE TABLE IF NOT EXISTS authority_convergence_runs_v1 (
  run_id TEXT PRIMARY KEY,
  worker_id TEXT NOT NULL,
  target_fingerprint TEXT NOT NULL,
  repair_mode TEXT NOT NULL,
  lease_owner TEXT NOT NULL,
  status TEXT NOT NULL,
  "trigger" TEXT NOT NULL,
  started_at INTEGER NOT NULL,
  heartbeat_at INTEGER NOT NULL,
  finished_at INTEGER,
  outcome TEXT,
  error_code TEXT
)`,
    createUniqueIndex(
      'idx_authority_convergence_runs_active_worker',
      "authority_convergence_runs_v1 (worker_id) WHERE status = 'active'",
    ),
    createIndex(
      'idx_authority_convergence_runs_worker_status',
      'authority_convergence_runs_v1 (worker_id, status, heartbeat_at)',
    ),
    createIndex(
      'idx_authority_convergence_runs_status_finished',
      'authority_convergence_runs_v1 (status, finished_at)',
    ),
  ]),
  {
    toVersion: 10,
    upStatements: addColumns(
      'sessions',
      'runtime_candidate_key TEXT',
      'runtime_site_name TEXT',
      'candidate_id TEXT',
      'candidate_role TEXT',
      'automation_lifecycle_kind TEXT',
      'boundary_phase TEXT',
    ),
    downStatements: NOTHING_TO_UNDO,
  },
  creatingStep(11, [
    ...addColumns('sessions', 'company_id TEXT'),
    ...addColumns('time_entries_v2', 'company_id TEXT'),
    ...addColumns('outbox_v2', 'company_id TEXT', 'session_generation INTEGER'),
    createIndex('idx_sessions_company_worker_status', 'sessions (company_id, worker_id, status)'),
    createIndex('idx_entries_company_worker_date', 'time_entries_v2 (company_id, worker_id, date_key)'),
    createIndex('idx_outbox_company_worker_created', 'outbox_v2 (company_id, worker_id, created_at)'),
  ]),
  creatingStep(12, [
    ...addColumns(
      'outbox_v2',
      'server_receipt_status TEXT',
      'server_receipt_at INTEGER',
      'server_receipt_error_code TEXT',
      'payload_hash TEXT',
    ),
    createIndex('idx_outbox_server_receipt_status', 'outbox_v2 (server_receipt_status, server_receipt_at)'),
  ]),
  creatingStep(13, [
    ...addColumns(
      DECISIONS,
      'synced_decision_evidence INTEGER NOT NULL DEFAULT 0',
      'synced_decision_evidence_at INTEGER',
    ),
    createIndex(
      'idx_location_decision_evidence_sync_decided',
      `${DECISIONS} (synced_decision_evidence, decided_at ASC)`,
    ),
  ]),
  {
    toVersion: 14,
    // The engine names the unique index created last: a repeated check-in is recognised by its idempotency key.
    upStatements: [
      ...dropIndexes('idx_entries_operation_id', 'idx_entries_idempotency_key', 'idx_outbox_operation_id'),
      createUniqueIndex('idx_entries_operation_id', 'time_entries_v2 (company_id, worker_id, operation_id)'),
      createUniqueIndex('idx_entries_idempotency_key', 'time_entries_v2 (company_id, worker_id, idempotency_key)'),
      createUniqueIndex('idx_outbox_operation_id', 'outbox_v2 (company_id, worker_id, operation_id)'),
    ],
    downStatements: [
      ...dropIndexes('idx_entries_operation_id', 'idx_entries_idempotency_key', 'idx_outbox_operation_id'),
      createUniqueIndex('idx_entries_operation_id', 'time_entries_v2 (operation_id)'),
      createUniqueIndex('idx_entries_idempotency_key', 'time_entries_v2 (idempotency_key)'),
      createUniqueIndex('idx_outbox_operation_id', 'outbox_v2 (operation_id)'),
    ],
  },
  creatingStep(15, [
    ...addColumns(SAMPLES, 'operation_id TEXT'),
    createIndex('idx_location_activity_samples_operation_ts', `${SAMPLES} (operation_id, timestamp)`),
  ]),
  creatingStep(16, [
    ...addColumns(
      SAMPLES,
      'archive_stream_id TEXT',
      'archive_ordinal INTEGER',
      'archive_sample_key_v1 TEXT',
      'archive_chunk_id TEXT',
      "archive_state TEXT NOT NULL DEFAULT 'unassigned'",
      'archive_verified_at INTEGER',
      'archive_retry_count INTEGER NOT NULL DEFAULT 0',
      'archive_last_error TEXT',
    ),
    `CREATE TABLE IF NOT EXISTS gps_archive_streams_v1 (
  stream_id TEXT PRIMARY KEY,
  worker_id TEXT NOT NULL,
  local_session_id TEXT,
  status TEXT NOT NULL,
  next_sequence INTEGER NOT NULL,
  next_ordinal INTEGER NOT NULL,
  previous_chunk_hash TEXT,
  protocol_version INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  closed_at INTEGER
)`,
    `CREATE TABLE IF NOT EXISTS gps_archive_chunks_v1 (
  chunk_id TEXT PRIMARY KEY,
  stream_id TEXT NOT NULL REFERENCES gps_archive_streams_v1 (stream_id),
  sequence INTEGER NOT NULL,
  day_key TEXT NOT NULL,
  first_ordinal INTEGER NOT NULL,
  last_ordinal INTEGER NOT NULL,
  point_count INTEGER NOT NULL,
  recorded_from INTEGER NOT NULL,
  recorded_to INTEGER NOT NULL,
  previous_chunk_hash TEXT,
  sample_merkle_root TEXT NOT NULL,
  object_sha256 TEXT NOT NULL,
  byte_length INTEGER NOT NULL,
  compressed_bytes BLOB NOT NULL,
  upload_id TEXT,
  state TEXT NOT NULL,
  retry_count INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  next_retry_at INTEGER,
  uploaded_at INTEGER,
  verified_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (stream_id, sequence)
)`,
    createIndex('idx_location_activity_samples_archive_state', `${SAMPLES} (archive_state, timestamp)`),
    createUniqueIndex(
      'idx_location_activity_samples_archive_ordinal',
      `${SAMPLES} (archive_stream_id, archive_ordinal)
    WHERE archive_stream_id IS NOT NULL AND archive_ordinal IS NOT NULL`,
    ),
    createIndex('idx_gps_archive_streams_worker_status', 'gps_archive_streams_v1 (worker_id, status, updated_at)'),
    createIndex('idx_gps_archive_chunks_state_retry', 'gps_archive_chunks_v1 (state, next_retry_at, created_at)'),
    createIndex('idx_gps_archive_chunks_stream_sequence', 'gps_archive_chunks_v1 (stream_id, sequence)'),
  ]),
  creatingStep(17, [
    `CREATE TABLE IF NOT EXISTS gps_archive_live_pulse_v1 (
  stream_id TEXT PRIMARY KEY REFERENCES gps_archive_streams_v1 (stream_id),
  last_sent_at INTEGER NOT NULL,
  recorded_at INTEGER NOT NULL,
  latitude REAL NOT NULL,
  longitude REAL NOT NULL,
  accuracy REAL,
  provider TEXT,
  is_mocked INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL
)`,
  ]),
  {
    toVersion: 18,
    upStatements: [
      ...addColumns('gps_archive_streams_v1', 'pending_close_reason TEXT', 'pending_close_day_key TEXT'),
      ...addColumns('gps_archive_chunks_v1', 'close_reason TEXT'),
    ],
    downStatements: NOTHING_TO_UNDO,
  },
  creatingStep(19, [
    `CREATE TABLE IF NOT EXISTS gps_archive_close_requests_v1 (
  worker_id TEXT NOT NULL,
  day_key TEXT NOT NULL,
  reason TEXT NOT NULL,
  requested_at INTEGER NOT NULL,
  PRIMARY KEY (worker_id, day_key)
)`,
    createIndex(
      'idx_gps_archive_close_requests_worker_requested',
      'gps_archive_close_requests_v1 (worker_id, requested_at, day_key)',
    ),
  ]),
];
