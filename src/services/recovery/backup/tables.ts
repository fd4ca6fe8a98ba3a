/*
 * Plain data that says how a backup reads the database: for a member of the backup, the table it
 * comes from, the order of its rows and, where needed, a choice of columns and a condition. The
 * ledger and the evidence have a map of their own because their rows are named in different ways.
 * Both maps are checked against one shape with `satisfies`, which keeps their literal keys, and
 * the member types at the end are derived from those keys. A new entry in a map therefore widens
 * the matching type without a further change.
 */
import { RAW_RETENTION_COLUMNS } from '@/database/offlineV2/schema/rawRetention';

/**
 * The texts are pieces of SQL, not just names. One entry of `columns` is `hex(compressed_bytes) AS
 * compressed_bytes_hex`, which would break if a reader quoted it as an identifier, and `where` is
 * a bare condition without its keyword. The hex form turns binary content into text at two
 * characters a byte, so 3 bytes become 6 characters.
 */
export interface BackupTable {
  /**
   * The name in the database, which can differ from the member's key: `timeEntries` is read from
   * `time_entries_v2`, and `journal` from `operation_journal_v2`.
   */
  table: string;
  /**
   * A time column of the same table. Where `columns` is given, it is listed there too, so the
   * order can be checked on the rows themselves. Rows with an equal time have no fixed order among
   * themselves by this column alone.
   */
  orderBy: string;
  /** Every column when absent. */
  columns?: readonly string[];
  /** The rows that a backup needs; all when absent. */
  where?: string;
  /** Not every ledger has it. */
  isOptional?: boolean;
}

/** Rows carry these columns under camel-case names. In the order of the file, in which they can also be inserted. */
export const LEDGER_TABLES = {
  sessions: {
    table: 'sessions',
    orderBy: 'created_at',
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
      'updated_at',
    ],
  },
  timeEntries: {
    table: 'time_entries_v2',
    orderBy: 'created_at',
    columns: [
      'entry_id',
      'session_id',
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
      'server_entry_id',
      'fallback_step',
      'needs_review',
      'sync_state',
      'created_at',
      'updated_at',
    ],
  },
  outbox: {
    table: 'outbox_v2',
    orderBy: 'created_at',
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
      'retry_count',
      'next_retry_at',
      'last_error_code',
      'last_error_message',
      'server_receipt_status',
      'server_receipt_id',
      'server_receipt_at',
      'server_receipt_error_code',
      'payload_hash',
      'review_resolution_json',
      'created_at',
      'updated_at',
    ],
  },
  deadLetter: {
    table: 'dead_letter_v2',
    orderBy: 'created_at',
    columns: [
      'dead_letter_id',
      'operation_id',
      'outbox_id',
      'reason_code',
      'reason_message',
      'payload_json',
      'created_at',
      'replay_count',
      'last_replay_at',
    ],
  },
  journal: {
    table: 'operation_journal_v2',
    orderBy: 'created_at',
    columns: [
      'operation_id',
      'aggregate_type',
      'aggregate_id',
      'stage',
      'outcome',
      'error_code',
      'metadata_json',
      'created_at',
    ],
  },
  nativeCheckoutClaims: {
    table: 'native_checkout_claims_v2',
    orderBy: 'updated_at',
    columns: [
      'claim_key',
      'native_transition_id',
      'native_outbox_id',
      'company_id',
      'worker_id',
      'project_id',
      'entry_id',
      'session_id',
      'claim_owner',
      'claim_state',
      'claimed_at',
      'updated_at',
      'last_error_code',
      'last_error_message',
      'last_resolution_kind',
    ],
    isOptional: true,
  },
} satisfies Record<string, BackupTable>;

/** Retention has emptied the others, and will remove them. */
const HAS_CONTENT = 'raw_retired_reason IS NULL';

/** Rows carry their columns under the database's own names. In the order of the file. */
export const EVIDENCE_TABLES = {
  authorityConvergenceRuns: { table: 'authority_convergence_runs_v1', orderBy: 'started_at' },
  locationActivitySamples: { table: 'location_activity_samples_v2', orderBy: 'created_at', where: HAS_CONTENT },
  gpsArchiveStreams: { table: 'gps_archive_streams_v1', orderBy: 'created_at' },
  gpsArchiveChunks: {
    table: 'gps_archive_chunks_v1',
    orderBy: 'created_at',
    where: HAS_CONTENT,
    columns: [
      'chunk_id',
      'company_id',
      'stream_id',
      'sequence',
      'day_key',
      'first_ordinal',
      'last_ordinal',
      'point_count',
      'recorded_from',
      'recorded_to',
      'previous_chunk_hash',
      'close_reason',
      'sample_merkle_root',
      'object_sha256',
      'byte_length',
      'hex(compressed_bytes) AS compressed_bytes_hex',
      'upload_id',
      'state',
      'retry_count',
      'last_error',
      'next_retry_at',
      'uploaded_at',
      'verified_at',
      'created_at',
      'updated_at',
      // Without them an imported chunk would never expire.
      ...RAW_RETENTION_COLUMNS,
    ],
  },
  gpsArchiveLivePulse: { table: 'gps_archive_live_pulse_v1', orderBy: 'updated_at' },
  gpsArchiveCloseRequests: { table: 'gps_archive_close_requests_v1', orderBy: 'requested_at' },
  gpsArchiveCloseRequestsLegacyV22: {
    table: 'gps_archive_close_requests_v1_legacy_v22',
    orderBy: 'requested_at',
    isOptional: true,
  },
  locationDecisionEvidence: { table: 'location_decision_evidence_v2', orderBy: 'created_at' },
  policyViolations: { table: 'policy_violations_v2', orderBy: 'created_at' },
} satisfies Record<string, BackupTable>;

/**
 * The literal keys, such as 'sessions' or 'outbox'. Had the map been annotated as a Record with
 * string keys instead, this would be plain `string`, and a misspelt member would compile.
 */
export type LedgerMember = keyof typeof LEDGER_TABLES;
export type EvidenceMember = keyof typeof EVIDENCE_TABLES;
/**
 * The two maps share no key. One that stood in both would melt into a single member here, and its
 * name would no longer tell which map, and so which way of naming columns, applies.
 */
export type SnapshotMember = LedgerMember | EvidenceMember;
