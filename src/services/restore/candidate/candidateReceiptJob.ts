/*
 * Keeps the one progress row per restore for the check of candidate receipts, and proves it
 * against the ledger whenever it is read. A reading counts the operations, creates the row if
 * there is none, and compares its counters with the receipts and with the visits behind them. A
 * job begun without a transfer, under generation 0, starts over once a transfer exists. Callers
 * take the job from read or readAgain, change it and hand it to save, all within their own
 * transaction.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow, insertRow, updateRow } from '@/database/sql';
import { demand, importInteger, isPositive, type RestoreScope } from '@/services/recovery/formats';
import { countOf, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import { RECEIPT_OUTCOMES } from '../states';
import type { CandidateReady, CandidateReceiptProgress, ReceiptOutcome, RestoreStageContext } from '../types';

export const RECEIPT_STATE = 'recovery_restore_candidate_receipt_state';
export const CANDIDATE_RECEIPTS = 'restore_candidate_receipts_v1';
export const CANDIDATE_RECEIPT_JOBS = 'restore_candidate_receipt_jobs_v1';

const NOT_READY = 'recovery_restore_candidate_transfer_not_ready';
/**
 * Goes to charge as the first argument for a new row and as the second for one that is rewritten.
 */
const JOB_CHARGE = 4096;

/**
 * Has one counter for each outcome besides the fields below; together the counters must add up to
 * processed.
 */
export interface CandidateReceiptJob extends Record<ReceiptOutcome, number> {
  phase: CandidateReceiptProgress['phase'];
  total: number;
  processed: number;
  /**
   * The outbox id up to which operations have been processed. Receipts beyond it are left out when
   * the settled ones are counted.
   */
  after_id: string;
  /**
   * Goes up with each save and each fresh start, and is never set back, unlike the counters.
   */
  revision: number;
  version: number;
  checked_at: number | null;
  verified: number;
  verified_after: string;
  /**
   * 0 stands for a check without a transfer, and then boundary_json is empty. One without the
   * other is refused as unsound.
   */
  boundary_generation: number;
  boundary_json: string;
}

/**
 * Leaves out total, revision and version, because a fresh start must keep them as they are in the
 * row.
 */
const AT_START = {
  phase: 'checking',
  processed: 0,
  ...{ accepted: 0, pending: 0, review: 0, resolved_by_review: 0 },
  after_id: '',
  checked_at: null,
  verified: 0,
  verified_after: '',
} as const;

/** The stage's own rows, checked at every reading. Each operation stands inside the caller's transaction. */
export function createCandidateReceiptJobs(
  db: SqliteConnection,
  scope: RestoreScope,
  context: RestoreStageContext<CandidateReady>,
  { generation, boundary }: { generation: number; boundary: string },
) {
  const key = { restore_id: scope.restoreId };
  const { charge, current } = context;

  async function countOperations(): Promise<number> {
    const { companyId, workerId } = scope;
    // The inner limit keeps the count of an overlong table cheap. An operation without a company
    // or worker makes its comparison null, which sum passes over, so own falls behind found and
    // the demand fails.
    const rows = await db.first<{ found: number; own: number | null }>(
      `SELECT count(*) AS found, sum(company_id = ? AND worker_id = ?) AS own
        FROM (SELECT company_id, worker_id FROM outbox_v2 LIMIT ${MOST_COUNTED_ROWS})`,
      [companyId, workerId],
    );
    const found = rows?.found ?? -1;
    // For an empty outbox sum gives null, which counts as 0 and equals the 0 found.
    demand(importInteger(found) && found <= MOST_RESTORE_RECORDS && (rows?.own ?? 0) === found, RECEIPT_STATE);
    return found;
  }

  async function begin(total: number, { nativeBoundary }: CandidateReady): Promise<void> {
    // Without a transfer the job may begin at once; with one, the native side must already stand
    // at the same boundary.
    demand(generation === 0 || nativeBoundary === boundary, NOT_READY);
    await charge(JOB_CHARGE);
    current();
    const binding = { boundary_generation: generation, boundary_json: boundary };
    await insertRow(db, CANDIDATE_RECEIPT_JOBS, { ...key, ...AT_START, ...binding, total, revision: 0, version: 1 });
  }

  /** Every operation gets its turn again. Receipts of another generation stay until they are overwritten. */
  async function beginAgain({ revision }: CandidateReceiptJob): Promise<void> {
    await charge(0, JOB_CHARGE);
    current();
    const binding = { boundary_generation: generation, boundary_json: boundary };
    // The total stays, as read has just compared it with the outbox. Writing this generation and
    // boundary is what ends the repetition in read.
    await updateRow(db, CANDIDATE_RECEIPT_JOBS, key, { ...AT_START, ...binding, revision: revision + 1 });
  }

  async function requireCountedReceipts(job: CandidateReceiptJob): Promise<void> {
    // Counts under the job's own generation, not the caller's: a job from before the transfer must
    // be proven by the receipts of its time.
    const groups = await db.all<{ outcome: ReceiptOutcome; found: number }>(
      `SELECT outcome, count(*) AS found FROM (SELECT outcome FROM ${CANDIDATE_RECEIPTS}
        WHERE restore_id = ? AND boundary_generation = ? LIMIT ${MOST_COUNTED_ROWS}) GROUP BY outcome`,
      [scope.restoreId, job.boundary_generation],
    );
    demand(
      RECEIPT_OUTCOMES.all.every((outcome) => countOf(groups, outcome) === job[outcome]),
      RECEIPT_STATE,
    );
  }

  /** What was settled must still stand so in the ledger, in a visit that is whole. */
  async function requireSettledOperations(job: CandidateReceiptJob): Promise<void> {
    // A receipt whose operation, entry or session is gone or no longer matches drops out of the
    // joins. With 5 processed and one session moved to another project, 4 are found and the
    // reading fails. Pending and reviewed operations need only a whole visit.
    const rows = await db.first<{ sound: number }>(
      `SELECT count(*) AS sound FROM ${CANDIDATE_RECEIPTS} r
        JOIN outbox_v2 o ON o.outbox_id = r.outbox_id AND o.operation_id = r.operation_id AND o.entry_id = r.entry_id
        JOIN time_entries_v2 e ON e.entry_id = o.entry_id AND e.session_id = o.session_id
          AND e.company_id = o.company_id AND e.worker_id = o.worker_id AND e.project_id = o.project_id
        JOIN sessions s ON s.session_id = o.session_id
          AND s.company_id = o.company_id AND s.worker_id = o.worker_id AND s.project_id = o.project_id
        WHERE r.restore_id = ? AND r.boundary_generation = ? AND r.outbox_id <= ?
          AND CASE r.outcome
            WHEN 'accepted' THEN o.state = 'done' AND o.server_receipt_id = r.receipt_id
            WHEN 'resolved_by_review' THEN o.state = 'resolved_by_review' AND o.server_receipt_id = r.receipt_id
              AND o.review_resolution_json IS NOT NULL
            ELSE 1 END`,
      [scope.restoreId, job.boundary_generation, job.after_id],
    );
    demand(rows?.sound === job.processed, RECEIPT_STATE);
  }

  async function read(): Promise<CandidateReceiptJob> {
    const ready = await context.requireReady();
    const total = await countOperations();
    demand(total === ready.outboxes, RECEIPT_STATE);
    // A new row is read back like an old one, so it passes through the same checks.
    if (!(await findRow(db, CANDIDATE_RECEIPT_JOBS, key))) await begin(total, ready);
    const job = await findRow<CandidateReceiptJob>(db, CANDIDATE_RECEIPT_JOBS, key);
    demand(job && isSound(job, total), RECEIPT_STATE);
    const isOfThisTransfer = job.boundary_generation === generation && job.boundary_json === boundary;
    // A job of generation 0 may be carried over to this transfer. One that is bound to a different
    // transfer is never taken over.
    demand(job.boundary_generation === 0 || isOfThisTransfer, 'recovery_restore_candidate_boundary_changed');
    await requireCountedReceipts(job);
    await requireSettledOperations(job);
    if (isOfThisTransfer) {
      current();
      return job;
    }
    // The check before the transfer must have been completed with nothing left in review;
    // otherwise it does not start over under the new generation.
    demand(job.phase === 'checked' && job.review === 0, NOT_READY);
    await beginAgain(job);
    // Goes round once more at most: the row now bears this generation and boundary, so the branch
    // above returns it.
    return read();
  }

  return {
    read,

    /** At the start of a step: what waited for the office may have been settled there since the last one. */
    async readAgain(): Promise<CandidateReceiptJob> {
      const job = await read();
      // Only a completed check with open reviews, under a transfer, is repeated. One still under
      // way goes on where it stopped.
      if (job.phase !== 'checked' || job.review === 0 || generation === 0) return job;
      // Takes the receipts out of the count for this generation. The fresh start sets the counters
      // to 0, and the next read would fail if the old receipts were still found.
      await updateRow(db, CANDIDATE_RECEIPTS, { ...key, boundary_generation: generation }, { boundary_generation: 0 });
      await beginAgain(job);
      return read();
    },

    async save(job: CandidateReceiptJob): Promise<void> {
      // Changes the caller's own object, so a second save of the same job goes on from the raised
      // number.
      job.revision += 1;
      await updateRow(db, CANDIDATE_RECEIPT_JOBS, key, { ...job });
      // Follows the write, so a refusal here reaches the caller while its transaction is still
      // open.
      current();
    },

    progress(job: CandidateReceiptJob): CandidateReceiptProgress {
      const { phase, total, processed, accepted, pending, review, resolved_by_review, verified } = job;
      const counts = { total, processed, accepted, pending, review, resolved_by_review, verified };
      return { phase, ...counts, checkedAt: job.checked_at, authorityGeneration: job.boundary_generation };
    },
  };
}

function isSound(job: CandidateReceiptJob, total: number): boolean {
  const { phase, processed, after_id, revision, verified, verified_after, checked_at } = job;
  const outcomes = RECEIPT_OUTCOMES.all.map((outcome) => job[outcome]);
  // Verifying begins only when all are processed: with a total of 8, processed 7 is sound while
  // checking and in no other phase. An unknown phase finds no entry here and fails.
  const isPhaseSound = {
    checking: verified === 0,
    verifying: processed === total,
    checked: processed === total && verified === total && checked_at !== null,
  };
  // Counters and cursors must tell the same story. With a total of 10 and 4 processed, the
  // outcomes may be 3 accepted and 1 pending, after_id is filled and verified_after is still
  // empty. The > binds before the ===, so those lines ask whether the counter is above zero
  // exactly when its cursor is set.
  return (
    job.version === 1 &&
    isPhaseSound[phase] === true &&
    [job.total, processed, revision, verified, job.boundary_generation, ...outcomes].every(importInteger) &&
    typeof after_id === 'string' &&
    typeof verified_after === 'string' &&
    typeof job.boundary_json === 'string' &&
    (job.boundary_generation === 0) === (job.boundary_json === '') &&
    job.total === total &&
    processed <= total &&
    sumOf(outcomes) === processed &&
    verified <= processed &&
    verified > 0 === (verified_after !== '') &&
    processed > 0 === (after_id !== '') &&
    (checked_at === null || isPositive(checked_at))
  );
}
