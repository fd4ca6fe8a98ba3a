/*
 * Reads and writes rows of the outbox table for the repository, which supplies the conditions.
 * `selectRows` turns columns into the fields of `SafetyIncidentOutboxRow` and repairs damaged
 * numbers on the way; `updateRows` takes column names as they are in the table. Neither opens a
 * transaction, so the caller decides what runs together.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { fieldOf } from '../columns';
import type { ReportState } from '../schema/states';

export const TABLE = 'safety_incident_outbox_v1';

export interface SafetyIncidentOutboxRow {
  outboxId: string;
  operationKind: 'report';
  operationId: string;
  idempotencyKey: string;
  localAlertId: string;
  companyId: string;
  workerId: string;
  /**
   * Can be null although the payload still names a project, after `leaveOutProject`.
   */
  projectId: string | null;
  occurredAt: number;
  payloadJson: string;
  payloadHash: string;
  state: ReportState;
  retryCount: number;
  nextRetryAt: number | null;
  processingStartedAt: number | null;
  claimOwner: string | null;
  leaseExpiresAt: number | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  serverReceiptId: string | null;
  canonicalIncidentId: string | null;
  serverReceiptJson: string | null;
  acceptedAt: number | null;
  createdAt: number;
  updatedAt: number;
}

/** The whole numbers, and what stands for one that is damaged. */
const WHEN_DAMAGED: Record<string, 0 | null> = {
  occurred_at: 0,
  retry_count: 0,
  created_at: 0,
  updated_at: 0,
  next_retry_at: null,
  processing_started_at: null,
  lease_expires_at: null,
  accepted_at: null,
};

function readColumn(column: string, value: SqlValue): SqlValue {
  const standIn = WHEN_DAMAGED[column];
  if (standIn !== undefined) return Number.isSafeInteger(value) ? value : standIn;
  return value === null ? null : String(value);
}

/**
 * `where` goes into the statement as text and may carry `ORDER BY` and `LIMIT`; values belong in
 * `params`.
 */
export async function selectRows(
  db: SqliteConnection,
  where: string,
  params: readonly SqlValue[],
): Promise<SafetyIncidentOutboxRow[]> {
  const rows = await db.all<Record<string, SqlValue>>(`SELECT * FROM ${TABLE} WHERE ${where}`, params);
  return rows.map((row) => {
    const fields = Object.entries(row).map(([column, value]) => [fieldOf(column), readColumn(column, value)]);
    return Object.fromEntries(fields) as SafetyIncidentOutboxRow;
  });
}

/** Answers how many rows it changed. */
export async function updateRows(
  db: SqliteConnection,
  columns: Record<string, SqlValue>,
  where: string,
  params: readonly SqlValue[],
): Promise<number> {
  // The new values are bound before `params`, because the placeholders of `SET` stand before those
  // of `WHERE`. The names in `columns` become part of the statement, and there must be at least
  // one.
  const assignments = Object.keys(columns).map((column) => `${column} = ?`);
  const sql = `UPDATE ${TABLE} SET ${assignments.join(', ')} WHERE ${where}`;
  return (await db.run(sql, [...Object.values(columns), ...params])).changes;
}
