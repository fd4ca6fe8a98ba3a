/*
 * Walks in pages through the dead letters of a worker that need a review, and keeps its place as a
 * checkpoint in schema_meta. The read answers the rows together with the checkpoint text it
 * started from; the caller then finds out what was decided and hands the same page to the commit.
 * The commit closes the decided operations and stores the next place in one transaction, provided
 * that the checkpoint is still the one that was read.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../atomicTransaction';
import { readSchemaMeta } from './schemaMeta';
import { markOutboxResolvedByReviewTx, type ReviewResolutionInput } from './store/reviewSettlement';
import type { StoredRow } from './store/rows';
import { wholeWithin } from './store/values';

export interface AttendanceReviewScope {
  companyId: string;
  workerId: string;
  /** The server session under which the reviews are looked up. */
  authorityKey: string;
}

interface ReviewCursor {
  createdAt: number;
  outboxId: string;
}

export interface AttendanceReviewPage {
  key: string;
  /** What was stored of the place that earlier pages reached. */
  checkpoint: string | null;
  /**
   * Is 0 as long as nothing is stored, and grows by one with a commit. So the stored text changes
   * even where the cursor does not, and a page read earlier no longer matches it.
   */
  revision: number;
  rows: StoredRow[];
  /**
   * Null for an empty page, which sends the next pass back to the oldest operation.
   */
  next: ReviewCursor | null;
}

const PAGE_ROWS = 50;
const MAX_ID_LENGTH = 256;
const CHANGED = 'attendance_review_recovery_authority_changed';

/** The next operations that wait for a person's decision. After the last one it begins again with the oldest. */
export async function readAttendanceReviewRecoveryPage(
  db: SqliteConnection,
  scope: AttendanceReviewScope,
  limit = PAGE_ROWS,
): Promise<AttendanceReviewPage> {
  const key = checkpointKey(scope);
  const checkpoint = await readSchemaMeta(db, key);
  const { revision, cursor } = parseCheckpoint(checkpoint);
  // The cursor compares the same pair that the rows are sorted by, so operations with equal
  // created_at are neither skipped nor repeated: behind (1001, 'b') comes (1001, 'c'). Rows that
  // were closed meanwhile do not shift the place, as an offset would.
  const rows = await db.all<StoredRow>(
    `SELECT * FROM outbox_v2
      WHERE company_id = ? AND worker_id = ? AND state = 'dead_letter' AND server_receipt_status = 'needs_review'
        ${cursor ? 'AND (created_at, outbox_id) > (?, ?)' : ''}
      ORDER BY created_at, outbox_id LIMIT ?`,
    [
      scope.companyId,
      scope.workerId,
      ...(cursor ? [cursor.createdAt, cursor.outboxId] : []),
      wholeWithin(limit || PAGE_ROWS, 1, PAGE_ROWS, PAGE_ROWS),
    ],
  );
  const last = rows.at(-1);
  const next = last ? { createdAt: Number(last.created_at), outboxId: String(last.outbox_id) } : null;
  return { key, checkpoint, revision, rows, next };
}

/**
 * The parts are joined as a JSON array, which keeps them apart whatever characters they contain.
 */
function checkpointKey({ companyId, workerId, authorityKey }: AttendanceReviewScope): string {
  const parts = [companyId, workerId, authorityKey];
  const areValid = parts.every((part) => typeof part === 'string' && part !== '' && part.length <= MAX_ID_LENGTH);
  if (!areValid) throw new Error('attendance_review_recovery_scope_invalid');
  return `attendance_review_recovery_v2:${JSON.stringify(parts)}`;
}

/**
 * A missing row means the start with revision 0. A missing cursor counts as null, also the start,
 * but a stored revision has to be positive. Text that is not JSON fails in JSON.parse with its own
 * error.
 */
function parseCheckpoint(stored: string | null): { revision: number; cursor: ReviewCursor | null } {
  if (stored === null) return { revision: 0, cursor: null };
  const checkpoint = JSON.parse(stored) as { revision?: unknown; cursor?: Partial<ReviewCursor> | null } | null;
  const cursor = checkpoint?.cursor ?? null;
  const isCursorValid = cursor === null || (isPositive(cursor.createdAt) && typeof cursor.outboxId === 'string');
  if (!isPositive(checkpoint?.revision) || !isCursorValid) {
    throw new Error('attendance_review_recovery_checkpoint_invalid');
  }
  return { revision: checkpoint.revision, cursor: cursor as ReviewCursor | null };
}

function isPositive(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

/**
 * Closes what a person has decided of a page, and moves on behind the page. Answers how many operations were closed: 0
 * also when another pass has committed the page.
 */
export async function commitAttendanceReviewRecoveryPage(
  db: SqliteConnection,
  scope: AttendanceReviewScope,
  page: AttendanceReviewPage,
  resolutions: ReviewResolutionInput[],
  isCurrent: () => boolean,
  now: number,
): Promise<number> {
  const { key, checkpoint, revision, rows, next } = page;
  if (key !== checkpointKey(scope) || rows.length > PAGE_ROWS || resolutions.length > rows.length) {
    throw new Error('attendance_review_recovery_scope_invalid');
  }
  // Asked again after awaited steps, because the authority can change while they run. The throw
  // leaves the transaction before the checkpoint is written.
  const requireCurrent = () => {
    if (!isCurrent()) throw new Error(CHANGED);
  };
  const requireOfPage = ({ companyId, workerId, outboxId, expectedUpdatedAt }: ReviewResolutionInput, at: number) => {
    const isOwn = companyId === scope.companyId && workerId === scope.workerId;
    // Finds the first resolution with this id. If one id stands at 0 and 2, the search answers 0
    // for both, and the second is refused.
    const isRepeated = resolutions.findIndex((one) => one.outboxId === outboxId) !== at;
    // The updated_at must be the one that the page showed, so a decision about another state of
    // the row does not pass.
    const isListed = rows.some((row) => row.outbox_id === outboxId && row.updated_at === expectedUpdatedAt);
    if (!isOwn || isRepeated || !isListed) throw new Error('attendance_review_recovery_result_identity');
  };

  const wasAtStart = parseCheckpoint(checkpoint).cursor === null;
  // Nothing to close and no place to move, so nothing is written. An empty page behind a cursor
  // goes on, because its null cursor has to be stored.
  if (rows.length === 0 && next === null && wasAtStart) return 0;

  return runAtomicTransaction(db, 'attendance_review_recovery_page', async () => {
    requireCurrent();
    // Another pass has moved the place since the page was read; its checkpoint stays.
    if ((await readSchemaMeta(db, key)) !== checkpoint) return 0;
    let resolved = 0;
    for (const [at, resolution] of resolutions.entries()) {
      requireOfPage(resolution, at);
      requireCurrent();
      if (await markOutboxResolvedByReviewTx(db, resolution, now)) resolved += 1;
    }
    requireCurrent();
    // Written also when nothing was closed. Undecided operations are passed over and come again in
    // the next round.
    await db.run('INSERT OR REPLACE INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', [
      key,
      JSON.stringify({ revision: revision + 1, cursor: next }),
      now,
    ]);
    return resolved;
  });
}
