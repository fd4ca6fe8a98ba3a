/*
 * Declares the SQLite tables and indexes for location samples, for the streams and chunks that
 * archive them, and for the evidence behind location decisions. Samples point to their place in
 * the archive by stream, ordinal and chunk; chunks and live pulses refer to a stream by foreign
 * key. The texts are only lists of statements here: whoever runs them has to create the tables
 * before the indexes. The column fragments from rawRetention stand first in a table, so they may
 * hold column definitions but no table constraints, which SQLite accepts only after the last
 * column.
 */
import { RAW_LOCATION_WITNESS_SCHEMA, RAW_SCHEMA_COLUMNS } from './rawRetention';
import { createIndex, createUniqueIndex } from './statements';

/**
 * Both halves are needed. A CHECK refuses only what is false, and for NULL the length is NULL,
 * which passes: NOT NULL has to catch that. The CHECK catches the rest, as '  ' is trimmed to
 * length 0.
 */
const REQUIRED_COMPANY = 'company_id TEXT NOT NULL CHECK (length(trim(company_id)) > 0)';

/**
 * The key allows one request for a worker's day in each company. A second one for the same day
 * conflicts even if its reason differs, so the writer has to choose between keeping the first and
 * replacing it.
 */
export const GPS_CLOSE_REQUESTS_TABLE = `CREATE TABLE IF NOT EXISTS gps_archive_close_requests_v1 (
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  day_key TEXT NOT NULL,
  reason TEXT NOT NULL,
  requested_at INTEGER NOT NULL,
  PRIMARY KEY (company_id, worker_id, day_key)
)`;

/**
 * While foreign_keys is on, a chunk or pulse can be stored only after its stream, and a stream
 * cannot be deleted while either refers to it. A stream has at most one pulse, since stream_id is
 * its key, and one chunk for each sequence: a second chunk 4 of the same stream is refused. A
 * sample stored without word of mocking gets is_mocked 0 but mock_state 'unknown', so the 0 alone
 * does not say that the position was real. The legacy table of close requests is keyed without the
 * company and lets it be NULL.
 */
export const EVIDENCE_TABLES: readonly string[] = [
  `CREATE TABLE IF NOT EXISTS location_activity_samples_v2 (
  ${RAW_SCHEMA_COLUMNS},
  ${RAW_LOCATION_WITNESS_SCHEMA},
  sample_key TEXT PRIMARY KEY,
  sample_id TEXT NOT NULL,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  project_id TEXT,
  time_entry_id TEXT,
  session_id TEXT,
  operation_id TEXT,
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
  is_mocked INTEGER NOT NULL DEFAULT 0,
  mock_state TEXT NOT NULL DEFAULT 'unknown' CHECK (mock_state IN ('mocked', 'not_mocked', 'unknown')),
  motion_metrics TEXT,
  origin TEXT NOT NULL DEFAULT 'runtime',
  synced_location INTEGER NOT NULL DEFAULT 0,
  synced_activity INTEGER NOT NULL DEFAULT 0,
  pending_sqlite_backfill INTEGER NOT NULL DEFAULT 0,
  archive_stream_id TEXT,
  archive_ordinal INTEGER,
  archive_sample_key_v1 TEXT,
  archive_chunk_id TEXT,
  archive_state TEXT NOT NULL DEFAULT 'unassigned',
  archive_verified_at INTEGER,
  archive_retry_count INTEGER NOT NULL DEFAULT 0,
  archive_last_error TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`,
  `CREATE TABLE IF NOT EXISTS gps_archive_streams_v1 (
  stream_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
  worker_id TEXT NOT NULL,
  local_session_id TEXT,
  status TEXT NOT NULL,
  next_sequence INTEGER NOT NULL,
  next_ordinal INTEGER NOT NULL,
  previous_chunk_hash TEXT,
  pending_close_reason TEXT,
  pending_close_day_key TEXT,
  protocol_version INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  closed_at INTEGER
)`,
  `CREATE TABLE IF NOT EXISTS gps_archive_chunks_v1 (
  ${RAW_SCHEMA_COLUMNS},
  chunk_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
  stream_id TEXT NOT NULL REFERENCES gps_archive_streams_v1 (stream_id),
  sequence INTEGER NOT NULL,
  day_key TEXT NOT NULL,
  first_ordinal INTEGER NOT NULL,
  last_ordinal INTEGER NOT NULL,
  point_count INTEGER NOT NULL,
  recorded_from INTEGER NOT NULL,
  recorded_to INTEGER NOT NULL,
  previous_chunk_hash TEXT,
  close_reason TEXT,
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
  `CREATE TABLE IF NOT EXISTS gps_archive_live_pulse_v1 (
  ${RAW_SCHEMA_COLUMNS},
  stream_id TEXT PRIMARY KEY REFERENCES gps_archive_streams_v1 (stream_id),
  ${REQUIRED_COMPANY},
  last_sent_at INTEGER NOT NULL,
  recorded_at INTEGER NOT NULL,
  latitude REAL NOT NULL,
  longitude REAL NOT NULL,
  accuracy REAL,
  provider TEXT,
  is_mocked INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL
)`,
  GPS_CLOSE_REQUESTS_TABLE,
  `CREATE TABLE IF NOT EXISTS gps_archive_close_requests_v1_legacy_v22 (
  worker_id TEXT NOT NULL,
  day_key TEXT NOT NULL,
  reason TEXT NOT NULL,
  requested_at INTEGER NOT NULL,
  company_id TEXT,
  PRIMARY KEY (worker_id, day_key)
)`,
  `CREATE TABLE IF NOT EXISTS location_decision_evidence_v2 (
  ${RAW_SCHEMA_COLUMNS},
  evidence_id TEXT PRIMARY KEY,
  ${REQUIRED_COMPANY},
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
];

/**
 * These names go into the index texts below and must match the tables above: SQLite refuses an
 * index on a table that does not exist.
 */
const SAMPLES = 'location_activity_samples_v2';
const STREAMS = 'gps_archive_streams_v1';
const CHUNKS = 'gps_archive_chunks_v1';
const DECISIONS = 'location_decision_evidence_v2';

/**
 * One index starts with the worker and the other with the company, for queries that name only the
 * worker and for those that name both. Requests made at the same time are ordered by day.
 */
export const GPS_CLOSE_REQUESTS_INDEXES: readonly string[] = [
  createIndex(
    'idx_gps_archive_close_requests_worker_requested',
    'gps_archive_close_requests_v1 (worker_id, requested_at, day_key)',
  ),
  createIndex(
    'idx_gps_archive_close_requests_company_worker_requested',
    'gps_archive_close_requests_v1 (company_id, worker_id, requested_at, day_key)',
  ),
];

/**
 * The columns compared for equality come first and the time last, so that one index can both find
 * the rows and give them in order. The unique index lets an ordinal be used once in a stream: a
 * second sample at ordinal 7 of one stream is refused, while ordinal 7 of another stream is free.
 * Samples that lack a stream or an ordinal stay out of that index, and any number of them may
 * exist. Decisions are indexed newest first by operation and event, but oldest first by their sync
 * flag.
 */
export const EVIDENCE_INDEXES: readonly string[] = [
  createIndex('idx_location_activity_samples_sample_id', `${SAMPLES} (sample_id)`),
  createIndex('idx_location_activity_samples_worker_ts', `${SAMPLES} (worker_id, timestamp)`),
  createIndex('idx_location_activity_samples_company_worker_ts', `${SAMPLES} (company_id, worker_id, timestamp)`),
  createIndex('idx_location_activity_samples_time_entry_ts', `${SAMPLES} (time_entry_id, timestamp)`),
  createIndex('idx_location_activity_samples_synced_location_ts', `${SAMPLES} (synced_location, timestamp)`),
  createIndex('idx_location_activity_samples_synced_activity_ts', `${SAMPLES} (synced_activity, timestamp)`),
  createIndex('idx_location_activity_samples_project_ts', `${SAMPLES} (project_id, timestamp)`),
  createIndex('idx_location_activity_samples_session_ts', `${SAMPLES} (session_id, timestamp)`),
  createIndex('idx_location_activity_samples_operation_ts', `${SAMPLES} (operation_id, timestamp)`),
  createIndex('idx_location_activity_samples_archive_state', `${SAMPLES} (archive_state, timestamp)`),
  createUniqueIndex(
    'idx_location_activity_samples_archive_ordinal',
    `${SAMPLES} (archive_stream_id, archive_ordinal)
    WHERE archive_stream_id IS NOT NULL AND archive_ordinal IS NOT NULL`,
  ),
  createIndex('idx_gps_archive_streams_worker_status', `${STREAMS} (worker_id, status, updated_at)`),
  createIndex(
    'idx_gps_archive_streams_company_worker_status',
    `${STREAMS} (company_id, worker_id, status, updated_at)`,
  ),
  createIndex('idx_gps_archive_chunks_state_retry', `${CHUNKS} (state, next_retry_at, created_at)`),
  createIndex('idx_gps_archive_chunks_stream_sequence', `${CHUNKS} (stream_id, sequence)`),
  ...GPS_CLOSE_REQUESTS_INDEXES,
  createIndex('idx_location_decision_evidence_operation_decided', `${DECISIONS} (operation_id, decided_at DESC)`),
  createIndex(
    'idx_location_decision_evidence_company_operation',
    `${DECISIONS} (company_id, operation_id, decided_at DESC)`,
  ),
  createIndex('idx_location_decision_evidence_event_decided', `${DECISIONS} (event_type, decided_at DESC)`),
  createIndex('idx_location_decision_evidence_sync_decided', `${DECISIONS} (synced_decision_evidence, decided_at ASC)`),
];
