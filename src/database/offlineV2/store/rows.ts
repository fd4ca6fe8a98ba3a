/*
 * Translates between database rows keyed by column name and the typed objects that the rest of the
 * store uses. Writing goes through one general insert that builds its SQL from the row's own keys.
 * Reading has one mapper per table, which renames columns and converts numbers where the type asks
 * for it. Most fields are only cast, so the mappers trust the schema for the types of texts and do
 * not check them at run time.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import type { AuthorityConvergenceRunRow, NativeCheckoutClaimRow, OutboxRowV2, PolicyViolationRow } from '../types';
import { requireCompanyId } from './context';
import { toNumberOrNull } from './values';

/** A row as the database gives it, by column name. */
export type StoredRow = Record<string, SqlValue>;

/** Columns by name: two orders of the same columns exist among the files in use. */
export async function insertRow(
  database: SqliteConnection,
  table: string,
  row: Record<string, SqlValue | undefined>,
): Promise<void> {
  // This one array fixes the order of both the column list and the values, so they cannot drift
  // apart. A row { a: 1, b: undefined } gives ("a", "b") VALUES (?, ?) with 1 and null.
  const columns = Object.keys(row);
  const places = columns.map(() => '?').join(', ');
  // Values are bound, but the table and column names become part of the SQL text, so they must be
  // fixed names from the code. An undefined value is written as NULL explicitly, and a column
  // default therefore does not apply; leave the key out to get the default.
  await database.run(
    `INSERT INTO ${table} ("${columns.join('", "')}") VALUES (${places})`,
    columns.map((column) => row[column] ?? null),
  );
}

/**
 * The company id goes through requireCompanyId under this table's label, while the other ids are
 * cast. Number is used for columns that must hold a value, since it would turn null into 0; the
 * generation and the receipt time use toNumberOrNull so that absence stays visible. The session's
 * runtime context is not part of this object.
 */
export function toOutboxRow(row: StoredRow): OutboxRowV2 {
  return {
    outboxId: row.outbox_id as string,
    operationId: row.operation_id as string,
    idempotencyKey: row.idempotency_key as string,
    companyId: requireCompanyId(row.company_id, 'offline_v2_outbox'),
    workerId: row.worker_id as string,
    projectId: row.project_id as string,
    entryId: row.entry_id as string,
    sessionId: row.session_id as string,
    sessionGeneration: toNumberOrNull(row.session_generation),
    eventType: row.event_type as OutboxRowV2['eventType'],
    payloadJson: row.payload_json as string,
    state: row.state as OutboxRowV2['state'],
    retryCount: Number(row.retry_count),
    nextRetryAt: row.next_retry_at as number | null,
    lastErrorCode: row.last_error_code as string | null,
    lastErrorMessage: row.last_error_message as string | null,
    serverReceiptStatus: row.server_receipt_status as string | null,
    serverReceiptId: row.server_receipt_id as string | null,
    serverReceiptAt: toNumberOrNull(row.server_receipt_at),
    serverReceiptErrorCode: row.server_receipt_error_code as string | null,
    payloadHash: row.payload_hash as string | null,
    reviewResolutionJson: row.review_resolution_json as string | null,
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  };
}

/**
 * The entry, the session and both native ids may be null, so a claim can exist before they are
 * known. Only the two times are converted; a null there would come out as 0, the start of the
 * epoch.
 */
export function toNativeCheckoutClaimRow(row: StoredRow): NativeCheckoutClaimRow {
  return {
    claimKey: row.claim_key as string,
    nativeTransitionId: row.native_transition_id as string | null,
    nativeOutboxId: row.native_outbox_id as string | null,
    companyId: row.company_id as string,
    workerId: row.worker_id as string,
    projectId: row.project_id as string,
    entryId: row.entry_id as string | null,
    sessionId: row.session_id as string | null,
    claimOwner: row.claim_owner as string,
    claimState: row.claim_state as string,
    claimedAt: Number(row.claimed_at),
    updatedAt: Number(row.updated_at),
    lastErrorCode: row.last_error_code as string | null,
    lastErrorMessage: row.last_error_message as string | null,
    lastResolutionKind: row.last_resolution_kind as string | null,
  };
}

/**
 * The finish time keeps null distinct from a number, whereas the start and heartbeat times are
 * expected to be present. The status is cast to its union type, so a value outside that union
 * would pass through unnoticed.
 */
export function toAuthorityConvergenceRunRow(row: StoredRow): AuthorityConvergenceRunRow {
  return {
    runId: row.run_id as string,
    companyId: row.company_id as string,
    workerId: row.worker_id as string,
    targetFingerprint: row.target_fingerprint as string,
    repairMode: row.repair_mode as string,
    leaseOwner: row.lease_owner as string,
    status: row.status as AuthorityConvergenceRunRow['status'],
    trigger: row.trigger as string,
    startedAt: Number(row.started_at),
    heartbeatAt: Number(row.heartbeat_at),
    finishedAt: toNumberOrNull(row.finished_at),
    outcome: row.outcome as string | null,
    errorCode: row.error_code as string | null,
  };
}

/**
 * The blocking flag is narrowed to exactly 1 or 0: a stored 1 gives 1, while 0, null and even 2
 * give 0. The company id is required here as it is for outbox rows, under its own label.
 */
export function toPolicyViolationRow(row: StoredRow): PolicyViolationRow {
  return {
    violationId: row.violation_id as string,
    companyId: requireCompanyId(row.company_id, 'offline_v2_policy'),
    operationId: row.operation_id as string,
    workerId: row.worker_id as string,
    projectId: row.project_id as string | null,
    entryId: row.entry_id as string | null,
    sessionId: row.session_id as string | null,
    source: row.source as string,
    alertType: row.alert_type as string,
    severity: row.severity as string,
    title: row.title as string,
    message: row.message as string,
    isBlocking: Number(row.is_blocking) === 1 ? 1 : 0,
    complianceMode: row.compliance_mode as string | null,
    metadataJson: row.metadata_json as string | null,
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  };
}
