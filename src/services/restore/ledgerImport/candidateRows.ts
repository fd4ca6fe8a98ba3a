/*
 * Decides which columns of an exported row change on its way into the candidate ledger. Each
 * function takes the stored row, refuses states that the ledger does not know, and returns
 * overrides that the importer lays over the exported values; an empty object leaves the row as it
 * was. Operations follow the receipt's verdict, and visits follow the tally of their operations.
 * Nothing here touches the database.
 */
import type { SqlValue } from '#platform/sqlite';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import type { RestoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import { demand, type RestoreScope } from '@/services/recovery/formats';

export const LEDGER_INVALID = 'recovery_restore_ledger_invalid';

/**
 * Typed as `unknown[]` so that `includes` accepts a raw column value before anything is known of
 * its type.
 */
const SESSION_STATES: unknown[] = ['active_local', 'closed_local', 'interrupted_local', 'needs_review'];
const ENTRY_STATES: unknown[] = ['pending', 'pending_review', 'synced'];
const FALLBACK_STEPS: unknown[] = ['A', 'B', 'C', 'D'];

/** What became of a visit's operations. */
export interface VisitOperations {
  total: number;
  /**
   * Operations that have no receipt, or one whose outcome is not among the settled ones.
   */
  unresolved: number;
  resolved: number;
  /**
   * The smallest id that the links of the operations name, or null if none names one.
   */
  serverEntryId: string | null;
}

/**
 * Only checks the status: a session has no operations to follow, so its exported values stand.
 */
export function sessionColumns({ status }: StoredRow): Record<string, SqlValue> {
  demand(SESSION_STATES.includes(status), LEDGER_INVALID);
  return {};
}

/** The row's state follows from what the server says today, not from how far the old phone had come. */
export function operationColumns(
  row: StoredRow,
  { outcome, evidence }: RestoredReceiptVerdict,
): Record<string, SqlValue> {
  const isAccepted = outcome === 'accepted';
  const isResolved = outcome === 'resolved_by_review';
  const isSettled = isAccepted || isResolved;
  const errorCode = evidence.errorCode ?? null;
  // Retry counters and error messages start afresh. Error codes survive only on a row resolved by
  // review, where the row's own code goes before that of the evidence; a pending row keeps no
  // receipt fields but the payload hash.
  return {
    state: isAccepted ? 'done' : isResolved ? 'resolved_by_review' : 'pending',
    retry_count: 0,
    next_retry_at: null,
    last_error_message: null,
    last_error_code: isResolved ? (row.last_error_code ?? errorCode) : null,
    server_receipt_status: isSettled ? (evidence.status ?? null) : null,
    server_receipt_id: isSettled ? (evidence.receiptId ?? null) : null,
    server_receipt_at: isAccepted ? (evidence.acceptedAt ?? null) : null,
    server_receipt_error_code: isResolved ? (row.server_receipt_error_code ?? errorCode) : null,
    payload_hash: evidence.payloadHash ?? null,
    review_resolution_json: isResolved ? JSON.stringify(evidence.reviewResolutionV1) : null,
  };
}

export function visitColumns(row: StoredRow, operations: VisitOperations): Record<string, SqlValue> {
  const { status, needs_review: needsReview } = row;
  const isSound =
    ENTRY_STATES.includes(status) &&
    FALLBACK_STEPS.includes(row.fallback_step) &&
    (needsReview === 0 || needsReview === 1);
  demand(isSound, LEDGER_INVALID);
  const { total, unresolved, resolved, serverEntryId } = operations;
  // Its operations were sent so long ago that the old phone had put them away.
  if (total === 0) return {};

  // A review clears the flag only when no operation is open and the visit was not interrupted.
  // With 2 operations, 0 unresolved and 1 resolved, a visit in `pending_review` becomes `pending`
  // with `needs_review` 0; the same visit, if interrupted, keeps `pending_review` and its flag.
  const isReviewed = resolved > 0 && unresolved === 0 && row.operational_state !== 'interrupted';
  const stillNeedsReview = isReviewed ? 0 : needsReview;
  const waits = (isReviewed ? 'pending' : status) === 'pending_review' || stillNeedsReview === 1;
  const isSynced = unresolved === 0 && resolved === 0;
  // One unresolved operation is enough to put `sync_state` back to `pending`, even where the old
  // phone had the visit as `synced`.
  return {
    sync_state: unresolved > 0 ? 'pending' : resolved > 0 ? 'resolved_by_review' : 'synced',
    needs_review: stillNeedsReview,
    status: waits ? 'pending_review' : isSynced ? 'synced' : 'pending',
    server_entry_id: serverEntryId ?? row.server_entry_id ?? null,
  };
}

/** A claim that the old phone had not settled waits for its visit anew. */
export function claimColumns(
  { claim_state }: StoredRow,
  { restoreId }: RestoreScope,
  now: number,
): Record<string, SqlValue> {
  // The claim passes to this restore, whoever owned it before; states other than `unresolved` are
  // kept.
  return {
    claim_owner: `restore:${restoreId}`,
    claimed_at: now,
    claim_state: claim_state === 'unresolved' ? 'retry_waiting_linkage' : (claim_state ?? null),
    last_error_code: null,
    last_error_message: null,
  };
}
