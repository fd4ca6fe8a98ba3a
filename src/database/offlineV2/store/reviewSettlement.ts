/*
 * Marks an outbox row as resolved by a review, provided the input matches it in identity, in the
 * operation it was sent as and in version. The checks run from the input alone, to the stored row,
 * to the rebuilt operation, and only then does a conditional UPDATE write. The entry's sync
 * columns are recomputed afterwards and the move is journalled, all in one transaction. Rebuilding
 * relies on a function held in module state, which has to be registered before the first
 * settlement gets that far.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { isExactAttendanceReviewResolution, type ReviewResolutionV1 } from '../reviewRules';
import { OUTBOX_STATES } from '../schema/states';
import type { StoreContext } from './context';
import { entryAfterReview } from './entrySyncRules';
import { journalOutboxMove, readEntryWithOperations, writeEntrySyncColumns } from './outboxMoves';
import type { StoredRow } from './rows';

export interface ReviewResolutionInput {
  outboxId: string;
  operationId: string;
  idempotencyKey: string;
  entryId: string;
  sessionId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  eventType: string;
  mobileSessionId: string;
  mobileSegmentId?: string | null;
  sessionGeneration?: number | null;
  expectedPayloadHash: string;
  expectedOperationFingerprint: string;
  /** The version of the row that the caller read. */
  expectedUpdatedAt: number;
  serverReceiptId: string;
  /** The office's entry, when it has taken the visit over from the phone. */
  serverEntryId?: string | null;
  reviewResolutionV1: ReviewResolutionV1;
}

/** What a settlement compares of the operation that a stored row is sent as. */
export interface CapturedReceiptOperation {
  payloadHash: string;
  mobileSessionId: string;
  mobileSegmentId?: string | null;
  sessionGeneration?: number | null;
}

export type CaptureReceiptOperation = (
  row: StoredRow,
  owner: { companyId: string; workerId: string },
) => CapturedReceiptOperation;

/**
 * Shared by all stores in the process; a later registration replaces the earlier one.
 */
let captureReceiptOperation: CaptureReceiptOperation | null = null;

/** The recovery service rebuilds operations, and needs this store for it: so it hands its way of doing so in. */
export function setCaptureReceiptOperation(capture: CaptureReceiptOperation): void {
  captureReceiptOperation = capture;
}

export async function markOutboxResolvedByReview(
  context: StoreContext,
  input: ReviewResolutionInput,
): Promise<boolean> {
  const database = await context.getDb();
  return runAtomicTransaction(database, 'offline_v2_resolve_review', () =>
    markOutboxResolvedByReviewTx(database, input, context.now()),
  );
}

/**
 * Runs inside a transaction that the caller opened. Answers whether the row is settled by this very resolution; anything
 * that does not fit exactly writes nothing.
 */
export async function markOutboxResolvedByReviewTx(
  database: SqliteConnection,
  input: ReviewResolutionInput,
  now: number,
): Promise<boolean> {
  const { outboxId, operationId, entryId, companyId, workerId, serverReceiptId, reviewResolutionV1 } = input;
  // These tests need no database. The fingerprint ties the resolution to the operation that the
  // caller expects, and a version that is NaN or infinite could not identify a row.
  const exact = isExactAttendanceReviewResolution(reviewResolutionV1, input.expectedOperationFingerprint);
  if (!exact || !serverReceiptId || !Number.isFinite(input.expectedUpdatedAt)) return false;
  const row = await database.first<StoredRow>('SELECT * FROM outbox_v2 WHERE outbox_id = ?', [outboxId]);
  // Ownership and content are checked before the settled case below, so a caller with the wrong
  // owner or payload does not get true for a row that is already settled.
  if (!row || !isRowOf(input, row) || !isSentAs(input, row)) return false;

  const resolutionJson = JSON.stringify(reviewResolutionV1);
  // This comes before the version test because settling itself moves updated_at: a caller that
  // repeats its call still holds the old version. The comparison is by JSON text, so equal values
  // in another property order count as a different resolution.
  if (row.state === 'resolved_by_review') return row.review_resolution_json === resolutionJson;
  // Both the version and an unsettled state are required in the same statement that writes. A
  // receipt id already stored is kept, and clearing next_retry_at removes any planned retry.
  const { changes } = await database.run(
    `UPDATE outbox_v2 SET state = 'resolved_by_review', review_resolution_json = ?,
        server_receipt_id = COALESCE(server_receipt_id, ?), server_receipt_status = 'needs_review',
        next_retry_at = NULL, updated_at = ?
      WHERE outbox_id = ? AND updated_at = ?
        AND state IN (${sqlList(OUTBOX_STATES.unsettled)})`,
    [resolutionJson, serverReceiptId, now, outboxId, input.expectedUpdatedAt],
  );
  if (changes === 0) return false;

  // A missing server entry id leaves the stored one alone. Filtering by entry_id is enough here,
  // since the row has already been matched to this entry and owner.
  if (input.serverEntryId) {
    await database.run('UPDATE time_entries_v2 SET server_entry_id = ? WHERE entry_id = ?', [
      input.serverEntryId,
      entryId,
    ]);
  }
  // Read after the outbox update, so that this operation already counts as settled when the
  // entry's new state is worked out. Other operations of the entry can still hold it in review.
  const entry = await readEntryWithOperations(database, 'e.entry_id = ? AND e.company_id = ? AND e.worker_id = ?', [
    entryId,
    companyId,
    workerId,
  ]);
  // A missing entry does not undo the settlement; the outbox row stays resolved and the move is
  // journalled.
  if (entry) await writeEntrySyncColumns(database, entryId, entryAfterReview(entry), now);
  const metadata = { entryId, serverReceiptId, resolution: reviewResolutionV1 };
  await journalOutboxMove(database, { operationId, outboxId }, 'review_resolved', 'success', metadata, null, now);
  return true;
}

/**
 * The identity fields must agree exactly. The receipt fields may still be empty, but once filled
 * they must name this receipt and the status 'needs_review'.
 */
function isRowOf(input: ReviewResolutionInput, row: StoredRow): boolean {
  return (
    row.operation_id === input.operationId &&
    row.idempotency_key === input.idempotencyKey &&
    row.entry_id === input.entryId &&
    row.session_id === input.sessionId &&
    row.company_id === input.companyId &&
    row.worker_id === input.workerId &&
    row.project_id === input.projectId &&
    row.event_type === input.eventType &&
    (!row.server_receipt_id || row.server_receipt_id === input.serverReceiptId) &&
    (!row.server_receipt_status || row.server_receipt_status === 'needs_review')
  );
}

/** The resolution answers an operation as it was sent; the stored row must still stand for that one. */
function isSentAs(input: ReviewResolutionInput, row: StoredRow): boolean {
  // An unregistered capture is an error of set-up and is thrown. A capture that fails for this row
  // only means that the row cannot be matched, and gives false.
  if (!captureReceiptOperation) throw new Error('offline_v2_receipt_capture_unavailable');
  let sent: CapturedReceiptOperation;
  try {
    sent = captureReceiptOperation(row, { companyId: input.companyId, workerId: input.workerId });
  } catch {
    return false;
  }
  // Null and undefined count as the same absence for the two optional fields. A generation of 4
  // against null still differs.
  return (
    sent.payloadHash === input.expectedPayloadHash &&
    sent.mobileSessionId === input.mobileSessionId &&
    (sent.mobileSegmentId ?? null) === (input.mobileSegmentId ?? null) &&
    (sent.sessionGeneration ?? null) === (input.sessionGeneration ?? null)
  );
}
