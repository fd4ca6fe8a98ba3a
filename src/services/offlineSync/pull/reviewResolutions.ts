import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { openOfflineV2Database } from '@/database/findLedger';
import type { ReviewResolutionInput } from '@/database/offlineV2';
import { isExactAttendanceReviewResolution } from '@/database/offlineV2/reviewRules';
import { callAs } from '@/services/foundation/callAs';
import { captureSession } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import type { AttendanceReceiptOperation, AttendanceReceiptResult } from '../receiptWire';
import { safeMessageOf } from '../reporting';
import { withTimeout } from '../timing';

export interface ReviewScope {
  companyId: string;
  workerId: string;
  authorityKey: string;
}

type StoredRow = Record<string, SqlValue>;

export interface ReviewPage {
  /** What is stored of the place that was reached; null before the first page. */
  checkpoint: string | null;
  rows: StoredRow[];
  next: { createdAt: number; outboxId: string } | null;
}

/** Reads the attendance that waits for a person page by page, and closes what a person has decided. */
export interface AttendanceReviewRecovery<Page extends ReviewPage = ReviewPage> {
  readAttendanceReviewRecoveryPage(db: SqliteConnection, scope: ReviewScope, limit: number): Promise<Page>;
  /** Answers how many rows were closed. */
  commitAttendanceReviewRecoveryPage(
    db: SqliteConnection,
    scope: ReviewScope,
    page: Page,
    resolutions: ReviewResolutionInput[],
    isCurrent: () => boolean,
    now: number,
  ): Promise<number>;
  /** The operation as it was sent. Throws for a row that contradicts itself, or alone is too large for a question. */
  capturedReceiptOperation(
    row: StoredRow,
    owner: Pick<ReviewScope, 'companyId' | 'workerId'>,
  ): AttendanceReceiptOperation;
  /** Throws unless the answer has exactly one fitting result for each operation. */
  checkedRestoreReceipts(operations: AttendanceReceiptOperation[], answer: unknown): AttendanceReceiptResult[];
}

interface SentRow {
  row: StoredRow;
  operation: AttendanceReceiptOperation;
}

const PAGE_ROWS = 50;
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
  const assertCurrent = () => {
    if (!session.isCurrent()) throw new Error(CHANGED);
  };
  if (!companyId || !workerId || !authorityKey) throw new Error(CHANGED);
  const db = await openOfflineV2Database();
  if (!db) throw new Error('attendance_review_recovery_database_unavailable');

  const recovery = offlineSyncPartner('attendanceReviewRecovery');
  const scope = { companyId, workerId, authorityKey };
  const page = await recovery.readAttendanceReviewRecoveryPage(db, scope, PAGE_ROWS);
  assertCurrent();
  if (page.rows.length === 0 && page.checkpoint === null) return 0;

  const { sent, next } = takeRows(page, (row) => recovery.capturedReceiptOperation(row, scope), onSkipped);
  const operations = sent.map(({ operation }) => operation);
  let resolutions: ReviewResolutionInput[] = [];
  if (operations.length > 0) {
    const question = { companyId, operations, protocolVersion: 2 };
    const call = callAs(session, 'attendanceMobileIngest:lookupExactReceipts', question, 'query');
    const answer = await withTimeout(call);
    assertCurrent();
    const receipts = recovery.checkedRestoreReceipts(operations, answer);
    resolutions = sent.flatMap((one) => resolutionOf(scope, one, receipts) ?? []);
  }
  assertCurrent();
  const now = phoneTime.now();
  const resolved = await recovery.commitAttendanceReviewRecoveryPage(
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
  page: ReviewPage,
  capture: (row: StoredRow) => AttendanceReceiptOperation,
  onSkipped: (reason: string) => void,
): { sent: SentRow[]; next: ReviewPage['next'] } {
  const sent: SentRow[] = [];
  // The opening bracket; each operation is followed by a comma, or by the closing one.
  let bytes = 1;
  let next: ReviewPage['next'] = null;
  for (const row of page.rows) {
    const place = { createdAt: Number(row.created_at), outboxId: String(row.outbox_id) };
    try {
      const operation = capture(row);
      bytes += new TextEncoder().encode(JSON.stringify(operation)).length + 1;
      if (bytes > MAX_BYTES) return { sent, next };
      sent.push({ row, operation });
    } catch (error) {
      onSkipped(`${safeMessageOf(error)}:${place.outboxId}`);
    }
    next = place;
  }
  return { sent, next: page.next };
}

/** Null while nobody has decided. */
function resolutionOf(
  { companyId, workerId }: ReviewScope,
  { row, operation }: SentRow,
  receipts: AttendanceReceiptResult[],
): ReviewResolutionInput | null {
  const receipt = receipts.find(({ operationId }) => operationId === operation.operationId);
  if (!receipt?.reviewResolutionV1) return null;
  const { status, receiptId, operationFingerprint, reviewResolutionV1, serverEntryId } = receipt;
  const isExact = isExactAttendanceReviewResolution(reviewResolutionV1, operationFingerprint ?? '');
  if (status !== 'needs_review' || !receiptId || !isExact) {
    throw new Error('attendance_review_recovery_receipt_identity');
  }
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
