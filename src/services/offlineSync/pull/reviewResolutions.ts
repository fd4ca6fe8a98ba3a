/*
 * Asks the backend about one page of attendance rows waiting for a review and hands the decisions
 * to the local ledger. A page is read, as many rows as fit are turned into operations, one lookup
 * is sent, and the checked receipts become resolutions that are committed together with the place
 * to go on from. The captured session is tested after each wait that precedes the commit, and the
 * commit gets the same test to use itself.
 */
import { openOfflineV2Database } from '@/database/findLedger';
import type { ReviewResolutionInput } from '@/database/offlineV2';
import {
  type AttendanceReviewPage,
  type AttendanceReviewScope,
  commitAttendanceReviewRecoveryPage,
  readAttendanceReviewRecoveryPage,
} from '@/database/offlineV2/attendanceReviewRecovery';
import { isExactAttendanceReviewResolution } from '@/database/offlineV2/reviewRules';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { callAs } from '@/services/foundation/callAs';
import { captureSession } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { capturedReceiptOperation, checkedRestoreReceipts } from '../attendanceReceiptChecks';
import type { OfflineSyncService } from '../offlineSyncService';
import type { AttendanceReceiptOperation, AttendanceReceiptResult } from '../receiptWire';
import { safeMessageOf } from '../reporting';
import { withTimeout } from '../timing';

/**
 * Keeps a row beside the operation made from it, since a resolution needs values of both.
 */
interface SentRow {
  row: StoredRow;
  operation: AttendanceReceiptOperation;
}

/**
 * Compared with the UTF-8 size of the operations array alone; the other fields of the question are
 * not counted.
 */
const MAX_BYTES = 1_048_576;
const CHANGED = 'attendance_review_recovery_authority_changed';

/**
 * Learns what people at the company decided of this worker's attendance. Answers how many rows that settled. Rows that
 * cannot be asked about are left out, and `onSkipped` hears why.
 */
export async function pullAttendanceReviewResolutions(
  engine: OfflineSyncService,
  authorityKey: string,
  onSkipped: (reason: string) => void = () => undefined,
): Promise<number> {
  const session = captureSession();
  const { companyId, workerId } = session;
  // Called after a wait, before its result is used, so an answer for one worker is not applied
  // once the session has changed.
  const assertCurrent = () => {
    if (!session.isCurrent()) throw new Error(CHANGED);
  };
  if (!companyId || !workerId || !authorityKey) throw new Error(CHANGED);
  const db = await openOfflineV2Database();
  if (!db) throw new Error('attendance_review_recovery_database_unavailable');

  const scope = { companyId, workerId, authorityKey };
  const page = await readAttendanceReviewRecoveryPage(db, scope);
  assertCurrent();
  // An empty page with a checkpoint goes on to the commit, which still has a place to deal with.
  if (page.rows.length === 0 && page.checkpoint === null) return 0;

  const { sent, next } = takeRows(page, (row) => capturedReceiptOperation(row, scope), onSkipped);
  const operations = sent.map(({ operation }) => operation);
  let resolutions: ReviewResolutionInput[] = [];
  if (operations.length > 0) {
    const question = { companyId, operations, protocolVersion: 2 };
    const call = callAs(session, 'attendanceMobileIngest:lookupExactReceipts', question, 'query');
    const answer = await withTimeout(call);
    assertCurrent();
    const receipts = checkedRestoreReceipts(operations, answer);
    // Rows without a decision yield null and drop out here, so there may be fewer resolutions than
    // operations.
    resolutions = sent.flatMap((one) => resolutionOf(scope, one, receipts) ?? []);
  }
  assertCurrent();
  const now = phoneTime.now();
  // Runs even when nothing was asked or decided, because `next` must be passed on for rows that
  // were only skipped.
  const resolved = await commitAttendanceReviewRecoveryPage(
    db,
    scope,
    { ...page, next },
    resolutions,
    () => session.isCurrent(),
    now,
  );
  if (resolved > 0) await engine.refreshPendingStatus();
  return resolved;
}

/** As many rows as fit into one question. A row that cannot be asked about must not keep the later ones waiting. */
function takeRows(
  page: AttendanceReviewPage,
  capture: (row: StoredRow) => AttendanceReceiptOperation,
  onSkipped: (reason: string) => void,
): { sent: SentRow[]; next: AttendanceReviewPage['next'] } {
  const sent: SentRow[] = [];
  // The opening bracket; each operation is followed by a comma, or by the closing one.
  let bytes = 1;
  // The last row dealt with, whether sent or skipped; null until there is one.
  let next: AttendanceReviewPage['next'] = null;
  for (const row of page.rows) {
    const place = { createdAt: Number(row.created_at), outboxId: String(row.outbox_id) };
    try {
      const operation = capture(row);
      // Two operations of 10 bytes make 1 + 11 + 11 = 23, just as the array does with its brackets
      // and comma. Encoding matters, since a letter such as ă has one character but two bytes.
      bytes += new TextEncoder().encode(JSON.stringify(operation)).length + 1;
      // The row that does not fit is neither sent nor passed over: `next` still names the one
      // before it.
      if (bytes > MAX_BYTES) return { sent, next };
      sent.push({ row, operation });
    } catch (error) {
      // A failed capture adds no bytes, so skipped rows take no room from the others.
      onSkipped(`${safeMessageOf(error)}:${place.outboxId}`);
    }
    // Stands after the catch, so that a skipped row moves the place forward too.
    next = place;
  }
  // Every row was dealt with, so the page's own continuation holds.
  return { sent, next: page.next };
}

/** Null while nobody has decided. */
function resolutionOf(
  { companyId, workerId }: AttendanceReviewScope,
  { row, operation }: SentRow,
  receipts: AttendanceReceiptResult[],
): ReviewResolutionInput | null {
  const receipt = receipts.find(({ operationId }) => operationId === operation.operationId);
  if (!receipt?.reviewResolutionV1) return null;
  const { status, receiptId, operationFingerprint, reviewResolutionV1, serverEntryId } = receipt;
  const isExact = isExactAttendanceReviewResolution(reviewResolutionV1, operationFingerprint ?? '');
  // A decision that does not fit its operation is not skipped like an unaskable row. It stops the
  // whole pull before the commit, so nothing of this page is settled.
  if (status !== 'needs_review' || !receiptId || !isExact) {
    throw new Error('attendance_review_recovery_receipt_identity');
  }
  // Identity comes from the stored row, the mobile ids, generation and payload hash from the
  // operation as it was sent, and the decision from the receipt. `expectedUpdatedAt` is the row's
  // time as it was when the page was read.
  return {
    outboxId: String(row.outbox_id),
    operationId: String(row.operation_id),
    idempotencyKey: String(row.idempotency_key),
    entryId: String(row.entry_id),
    sessionId: String(row.session_id),
    projectId: String(row.project_id),
    eventType: String(row.event_type),
    companyId,
    workerId,
    mobileSessionId: operation.mobileSessionId,
    mobileSegmentId: operation.mobileSegmentId,
    sessionGeneration: operation.sessionGeneration,
    expectedPayloadHash: operation.payloadHash,
    expectedOperationFingerprint: operationFingerprint!,
    serverReceiptId: receiptId,
    serverEntryId: reviewResolutionV1.operationApplied ? trimmedOrNull(serverEntryId) : null,
    reviewResolutionV1,
    expectedUpdatedAt: Number(row.updated_at),
  };
}
