/*
 * Declares the SQLite tables and indexes of the ledger: sessions and their time entries, the
 * outboxes that hold operations until they are answered, and the records kept about claims, runs,
 * failures and policy violations. An entry refers to its session by foreign key, while the other
 * tables carry plain ids that SQLite does not check. Much of what the ledger promises is kept by
 * unique indexes and not by the tables: one active session, one open entry and one use of an
 * operation id for each worker in a company. Tables without their indexes would therefore accept
 * duplicates.
 */
import { sqlList } from '../../sql';
import { createIndex, createUniqueIndex } from './statements';
import { REPORT_STATES } from './states';

/**
 * The unique indexes below depend on this too. SQLite takes every NULL in a unique index for a
 * different value, so two rows without a company could share a worker and an operation id and both
 * be accepted.
 */
const REQUIRED_COMPANY = 'company_id TEXT NOT NULL CHECK (length(trim(company_id)) > 0)';

/**
 * The states are written into the CHECK when the table is created. IF NOT EXISTS leaves an
 * existing table alone, so a state added to REPORT_STATES later is still refused in older files
 * until their table is rebuilt. The worker may not be blank here, which the other tables of the
 * ledger do not ask. The claim, lease, retry and receipt columns may be NULL, so a report can be
 * stored before anyone has claimed it or the server has answered.
 */
export const SAFETY_INCIDENT_OUTBOX_TABLE = `CREATE TABLE IF NOT EXISTS safety_incident_outbox_v1 (
  outbox_id TEXT PRIMARY KEY,
  operation_kind TEXT NOT NULL CHECK (operation_kind = 'report'),
  operation_id TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  local_alert_id TEXT NOT NULL,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL CHECK (length(trim(worker_id)) > 0),
  project_id TEXT,
  occurred_at INTEGER NOT NULL,
  payload_json TEXT NOT NULL,
  payload_hash TEXT NOT NULL,
  state TEXT NOT NULL
    CHECK (state IN (${sqlList(REPORT_STATES.all)})),
  retry_count INTEGER NOT NULL DEFAULT 0,
  next_retry_at INTEGER,
  processing_started_at INTEGER,
  claim_owner TEXT,
  lease_expires_at INTEGER,
  last_error_code TEXT,
  last_error_message TEXT,
  server_receipt_id TEXT,
  canonical_incident_id TEXT,
  server_receipt_json TEXT,
  accepted_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`;

/**
 * A report is stored once by each of its three identities: a repeat of the operation, the
 * idempotency key or the alert is enough for a conflict, even when the other two are new. The
 * identities count within a company and worker, so another worker may hold the same alert id. The
 * last two indexes serve the search for reports that are due and the listing by age.
 */
export const SAFETY_INCIDENT_OUTBOX_INDEXES: readonly string[] = [
  createUniqueIndex('idx_safety_outbox_operation', 'safety_incident_outbox_v1 (company_id, worker_id, operation_id)'),
  createUniqueIndex(
    'idx_safety_outbox_idempotency',
    'safety_incident_outbox_v1 (company_id, worker_id, idempotency_key)',
  ),
  createUniqueIndex(
    'idx_safety_outbox_local_alert',
    'safety_incident_outbox_v1 (company_id, worker_id, local_alert_id)',
  ),
  createIndex(
    'idx_safety_outbox_scope_state_retry',
    'safety_incident_outbox_v1 (company_id, worker_id, state, next_retry_at, lease_expires_at, created_at)',
  ),
  createIndex(
    'idx_safety_outbox_company_worker_created',
    'safety_incident_outbox_v1 (company_id, worker_id, created_at)',
  ),
];

/**
 * The value column turns numbers into text: 31 is read back as '31' and has to be parsed.
 */
export const SCHEMA_META_TABLE = `CREATE TABLE IF NOT EXISTS schema_meta (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL,
  updated_at INTEGER NOT NULL
)`;

/**
 * A row is known by its table and its key there, so setting the same one aside twice conflicts.
 * There is no company column, and worker and operation may be NULL, so a row can be recorded here
 * even when its owner is not known.
 */
export const TENANT_SCOPE_QUARANTINE_TABLE = `CREATE TABLE IF NOT EXISTS tenant_scope_quarantine_v1 (
  source_table TEXT NOT NULL,
  row_key TEXT NOT NULL,
  worker_id TEXT,
  operation_id TEXT,
  reason TEXT NOT NULL,
  quarantined_at INTEGER NOT NULL,
  PRIMARY KEY (source_table, row_key)
)`;

/**
 * With foreign_keys on, a session has to be written before its entries and cannot be deleted while
 * one is left. The CHECK on operational_state lets NULL through, and the index of open entries
 * treats NULL like 'active'. The outbox has no foreign keys, so its rows may outlast the entry and
 * session they name. The journal and the dead letters have no company and are looked up by
 * operation. AUTOINCREMENT keeps the id of a deleted journal row from being given out again.
 * "trigger" is quoted because it is an SQL keyword.
 */
export const LEDGER_TABLES: readonly string[] = [
  SCHEMA_META_TABLE,
  `CREATE TABLE IF NOT EXISTS sessions (
  session_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  project_name TEXT NOT NULL,
  runtime_candidate_key TEXT,
  runtime_site_name TEXT,
  candidate_id TEXT,
  candidate_role TEXT,
  automation_lifecycle_kind TEXT,
  boundary_phase TEXT,
  check_in_ts INTEGER NOT NULL,
  check_out_ts INTEGER,
  status TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
  `CREATE TABLE IF NOT EXISTS time_entries_v2 (
  entry_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions (session_id),
  server_entry_id TEXT,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  project_name TEXT NOT NULL,
  date_key TEXT NOT NULL,
  check_in_ts INTEGER NOT NULL,
  check_out_ts INTEGER,
  hours_worked REAL,
  operational_state TEXT CHECK (operational_state IN ('active', 'closed', 'interrupted')),
  interrupted_at INTEGER,
  interruption_reason TEXT,
  interruption_operation_id TEXT,
  interruption_idempotency_key TEXT,
  local_revision INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL,
  operation_id TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  fallback_step TEXT NOT NULL,
  needs_review INTEGER NOT NULL,
  sync_state TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
  `CREATE TABLE IF NOT EXISTS outbox_v2 (
  outbox_id TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  entry_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  session_generation INTEGER,
  event_type TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  state TEXT NOT NULL,
  retry_count INTEGER NOT NULL,
  next_retry_at INTEGER,
  last_error_code TEXT,
  last_error_message TEXT,
  server_receipt_status TEXT,
  server_receipt_id TEXT,
  server_receipt_at INTEGER,
  server_receipt_error_code TEXT,
  payload_hash TEXT,
  review_resolution_json TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
  SAFETY_INCIDENT_OUTBOX_TABLE,
  `CREATE TABLE IF NOT EXISTS operation_journal_v2 (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  operation_id TEXT NOT NULL,
  aggregate_type TEXT NOT NULL,
  aggregate_id TEXT NOT NULL,
  stage TEXT NOT NULL,
  outcome TEXT NOT NULL,
  error_code TEXT,
  metadata_json TEXT,
  created_at INTEGER NOT NULL
)`,
  `CREATE TABLE IF NOT EXISTS native_checkout_claims_v2 (
  claim_key TEXT PRIMARY KEY,
  native_transition_id TEXT,
  native_outbox_id TEXT,
  ${REQUIRED_COMPANY},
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
  `CREATE TABLE IF NOT EXISTS authority_convergence_runs_v1 (
  run_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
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
  `CREATE TABLE IF NOT EXISTS dead_letter_v2 (
  dead_letter_id TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL,
  outbox_id TEXT NOT NULL,
  reason_code TEXT NOT NULL,
  reason_message TEXT,
  payload_json TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  replay_count INTEGER NOT NULL DEFAULT 0,
  last_replay_at INTEGER
)`,
  TENANT_SCOPE_QUARANTINE_TABLE,
  `CREATE TABLE IF NOT EXISTS policy_violations_v2 (
  violation_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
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
];

/**
 * Partial unique indexes bind only the rows that meet their condition. A worker may have many
 * sessions in a company but one that is 'active_local', and SQLite checks this at once: the old
 * one has to change its status before the next is inserted. An interrupted entry without a
 * check-out does not count as open, so a new entry may begin beside it, but a second active one is
 * refused. Claims may lack a transition or outbox id in any number, as NULLs do not collide. A
 * violation repeated with another message is a new row.
 */
export const LEDGER_INDEXES: readonly string[] = [
  createIndex('idx_sessions_worker_status', 'sessions (worker_id, status)'),
  createIndex('idx_sessions_company_worker_status', 'sessions (company_id, worker_id, status)'),
  createIndex('idx_sessions_project_status', 'sessions (project_id, status)'),
  createUniqueIndex(
    'idx_sessions_one_active_per_worker',
    "sessions (company_id, worker_id) WHERE status = 'active_local'",
  ),
  // SQLite reports the unique index created last: a repeated check-in has to be reported by its idempotency key.
  createUniqueIndex('idx_entries_operation_id', 'time_entries_v2 (company_id, worker_id, operation_id)'),
  createUniqueIndex('idx_entries_idempotency_key', 'time_entries_v2 (company_id, worker_id, idempotency_key)'),
  createIndex('idx_entries_server_entry_id', 'time_entries_v2 (server_entry_id)'),
  createIndex('idx_entries_company_worker_date', 'time_entries_v2 (company_id, worker_id, date_key)'),
  createIndex('idx_entries_company_worker_checkin', 'time_entries_v2 (company_id, worker_id, check_in_ts)'),
  createIndex('idx_entries_worker_date', 'time_entries_v2 (worker_id, date_key)'),
  createUniqueIndex(
    'idx_entries_one_open_per_worker',
    `time_entries_v2 (company_id, worker_id)
    WHERE check_out_ts IS NULL AND (operational_state IS NULL OR operational_state = 'active')`,
  ),
  createIndex('idx_outbox_state_retry', 'outbox_v2 (state, next_retry_at)'),
  createIndex('idx_outbox_review_recovery', 'outbox_v2 (company_id, worker_id, state, created_at, outbox_id)'),
  createIndex('idx_outbox_company_worker_created', 'outbox_v2 (company_id, worker_id, created_at)'),
  createIndex('idx_outbox_server_receipt_status', 'outbox_v2 (server_receipt_status, server_receipt_at)'),
  createIndex('idx_outbox_worker_created', 'outbox_v2 (worker_id, created_at)'),
  createUniqueIndex('idx_outbox_operation_id', 'outbox_v2 (company_id, worker_id, operation_id)'),
  ...SAFETY_INCIDENT_OUTBOX_INDEXES,
  createIndex('idx_journal_operation', 'operation_journal_v2 (operation_id, created_at)'),
  createUniqueIndex('idx_native_checkout_claims_transition_id', 'native_checkout_claims_v2 (native_transition_id)'),
  createUniqueIndex('idx_native_checkout_claims_outbox_id', 'native_checkout_claims_v2 (native_outbox_id)'),
  createIndex('idx_native_checkout_claims_state_updated', 'native_checkout_claims_v2 (claim_state, updated_at)'),
  createIndex(
    'idx_native_checkout_claims_worker_updated',
    'native_checkout_claims_v2 (company_id, worker_id, updated_at)',
  ),
  createUniqueIndex(
    'idx_authority_convergence_runs_active_worker',
    "authority_convergence_runs_v1 (company_id, worker_id) WHERE status = 'active'",
  ),
  createIndex(
    'idx_authority_convergence_runs_worker_status',
    'authority_convergence_runs_v1 (company_id, worker_id, status, heartbeat_at)',
  ),
  createIndex('idx_authority_convergence_runs_status_finished', 'authority_convergence_runs_v1 (status, finished_at)'),
  createIndex('idx_dead_letter_operation', 'dead_letter_v2 (operation_id, created_at)'),
  createIndex('idx_policy_worker_created', 'policy_violations_v2 (worker_id, created_at DESC)'),
  createIndex('idx_policy_company_worker_created', 'policy_violations_v2 (company_id, worker_id, created_at DESC)'),
  createIndex('idx_policy_operation_created', 'policy_violations_v2 (operation_id, created_at DESC)'),
  createIndex('idx_policy_project_created', 'policy_violations_v2 (project_id, created_at DESC)'),
  createUniqueIndex('idx_policy_violation_dedupe', 'policy_violations_v2 (operation_id, source, alert_type, message)'),
];
