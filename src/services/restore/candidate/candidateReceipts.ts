/*
 * Takes a restored candidate's outbox through one step of confirmation per call, with a job record
 * telling where the last step stopped. While the job is checking, a page of rows is read in one
 * transaction, the server is asked outside of it, and a second transaction stores the verdicts,
 * settles the outbox rows and moves the cursor. Once the last row has been judged, the job turns
 * to verifying, which compares the stored fingerprints with the rows as they now stand, again page
 * by page. Further calls are needed until the progress says checked.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { markOutboxDoneTx, markOutboxResolvedByReviewTx } from '@/database/offlineV2/store';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow, insertRow, updateRow } from '@/database/sql';
import {
  checkedRestoreReceipts,
  type RestoredReceiptVerdict,
  type RestoreReceiptEvidence,
  restoredReceiptVerdict,
} from '@/services/offlineSync/attendanceReceiptChecks';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import {
  demand,
  isPositive,
  type RestoreScope,
  restoreTransferBoundaryJson,
  utf8Bytes,
} from '@/services/recovery/formats';
import { findCapturedOperation, OPERATION_IDENTITY } from '../receipts/capturedReceipt';
import { RECEIPT_OUTCOMES } from '../states';
import type { CandidateReady, CandidateReceiptProgress, ReceiptLookup, TransferStageContext } from '../types';
import {
  CANDIDATE_RECEIPTS,
  type CandidateReceiptJob,
  createCandidateReceiptJobs,
  RECEIPT_STATE,
} from './candidateReceiptJob';
import { fingerprintOf } from './fingerprint';
import { MOST_EVIDENCE_BYTES, MOST_PAGE_BYTES, requirePayloadSize } from './limits';

const ROWS_PER_STEP = 10;
/**
 * Flat allowance for a row's other columns, added to its payload in the page limit and in the
 * charge.
 */
const ROW_BYTES = 4096;
const LEDGER_BYTES = 8192;
const CHANGED = 'recovery_restore_candidate_changed';

/** An outbox row of the candidate, with the operation as which the server knows it. */
interface PageRow {
  row: StoredRow;
  payloadBytes: number;
  fingerprint: string;
  /**
   * Null when the row cannot be put as an operation; it is then judged as review without the
   * server being asked.
   */
  operation: AttendanceReceiptOperation | null;
}

/**
 * Asks the server once more about every operation of the candidate, also those that came from the native core, and then
 * proves that none was changed after its turn.
 */
export async function reconcileCandidateReceipts(
  db: SqliteConnection,
  scope: RestoreScope,
  lookup: ReceiptLookup,
  context: TransferStageContext<CandidateReady>,
): Promise<CandidateReceiptProgress> {
  const boundary = restoreTransferBoundaryJson(scope.revision, context.transfer);
  const generation = context.transfer?.generation ?? 0;
  const jobs = createCandidateReceiptJobs(db, scope, context, { generation, boundary });
  const { companyId, workerId, restoreId } = scope;
  const { charge, current, digest } = context;

  // Rows follow by id after the cursor. Sizes are listed first, and a payload is loaded only once
  // it fits the page.
  async function selectPage({ after_id, processed, total }: CandidateReceiptJob): Promise<PageRow[]> {
    const listed = await db.all<{ outbox_id: string; bytes: number }>(
      `SELECT outbox_id, octet_length(payload_json) AS bytes FROM outbox_v2
        WHERE outbox_id > ? ORDER BY outbox_id LIMIT ${ROWS_PER_STEP}`,
      [after_id],
    );
    const page: PageRow[] = [];
    let pageBytes = 0;
    // The two brackets of a JSON array. With a comma counted per operation, two of 300 and 500
    // bytes come to 2 + 301 + 501 = 804.
    let lookupBytes = 2;
    for (const { outbox_id, bytes } of listed) {
      requirePayloadSize(bytes);
      // The first row passes whatever the page limit, since a page without rows would make no
      // headway.
      if (page.length > 0 && pageBytes + bytes + ROW_BYTES > MOST_PAGE_BYTES) break;
      const row = await findRow<StoredRow>(db, 'outbox_v2', { outbox_id });
      demand(row, RECEIPT_STATE);
      demand(row.company_id === companyId && row.worker_id === workerId, 'recovery_restore_candidate_scope');
      const operation = findCapturedOperation(row, scope);
      const operationBytes = operation ? utf8Bytes(JSON.stringify(operation)) + 1 : 0;
      if (lookupBytes + operationBytes > MOST_PAGE_BYTES) break;
      page.push({ row, payloadBytes: bytes, operation, fingerprint: await fingerprintOf(row, operation, digest) });
      pageBytes += bytes + ROW_BYTES;
      lookupBytes += operationBytes;
      current();
    }
    const ids = page.flatMap(({ operation }) => operation?.operationId ?? []);
    // The page may be empty exactly when nothing is left. With 10 of 13 processed, three rows
    // pass, while none or four mean that the outbox no longer matches the job's count.
    const isSound = page.length > 0 === processed < total && processed + page.length <= total;
    demand(isSound && new Set(ids).size === ids.length, RECEIPT_STATE);
    return page;
  }

  async function prepare(): Promise<{ job: CandidateReceiptJob; page: PageRow[] }> {
    const job = await jobs.readAgain();
    return { job, page: job.phase === 'checking' ? await selectPage(job) : [] };
  }

  // Runs between the two transactions, so neither is held open while the server answers. Receipts
  // are taken by the position of their operation in the list asked for, not by the position of the
  // row: if the second of three rows has no operation, the third reads the receipt at index 1.
  async function judge(page: PageRow[]): Promise<RestoredReceiptVerdict[]> {
    const operations = page.flatMap(({ operation }) => operation ?? []);
    const receipts = operations.length > 0 ? checkedRestoreReceipts(operations, await lookup(operations)) : [];
    current();
    return page.map(({ row, operation }) => {
      if (!operation) return { outcome: 'review', evidence: { errorCode: OPERATION_IDENTITY } };
      return restoredReceiptVerdict(row, false, receipts[operations.indexOf(operation)]!);
    });
  }

  /** One entry of the server stands for one visit, and one visit for one entry. */
  async function withAnchorChecked(row: StoredRow, verdict: RestoredReceiptVerdict): Promise<RestoredReceiptVerdict> {
    const visit = await db.first<{ serverEntryId: string | null }>(
      `SELECT e.server_entry_id AS serverEntryId FROM time_entries_v2 e JOIN sessions s
          ON s.session_id = e.session_id AND s.company_id = e.company_id AND s.worker_id = e.worker_id
            AND s.project_id = e.project_id
        WHERE e.entry_id = ? AND e.session_id = ? AND e.project_id = ? AND e.company_id = ? AND e.worker_id = ?`,
      [row.entry_id!, row.session_id!, row.project_id!, companyId, workerId],
    );
    demand(visit, 'recovery_restore_candidate_linkage');
    if (verdict.outcome !== 'accepted') return verdict;
    const serverEntryId = verdict.evidence.serverEntryId!;
    const isTaken = await db.first('SELECT 1 FROM time_entries_v2 WHERE server_entry_id = ? AND entry_id <> ?', [
      serverEntryId,
      row.entry_id!,
    ]);
    // A visit without a server entry may take the accepted one, and a visit that already has it
    // keeps it. A visit tied to entry A that is answered with B, or an answer that another visit
    // holds, goes to review instead of being relinked.
    if (!isTaken && (visit.serverEntryId ?? serverEntryId) === serverEntryId) return verdict;
    const localConflict = 'recovery_restore_server_anchor_conflict';
    return { outcome: 'review', evidence: { ...verdict.evidence, localConflict } };
  }

  // Outcomes other than these two leave the outbox row as it was; their receipt still records
  // them.
  async function settle({ row, operation }: PageRow, { outcome, evidence }: RestoredReceiptVerdict, now: number) {
    const keys = {
      outboxId: row.outbox_id as string,
      operationId: row.operation_id as string,
      entryId: row.entry_id as string,
    };
    if (outcome === 'accepted') {
      const { serverEntryId, status, receiptId, acceptedAt, payloadHash } = evidence;
      const receipt = { serverReceiptStatus: status, serverReceiptId: receiptId, serverReceiptAt: acceptedAt };
      await markOutboxDoneTx(db, { ...keys, ...receipt, serverEntryId, payloadHash, clearNeedsReview: false }, now);
    }
    if (outcome === 'resolved_by_review') {
      const { mobileSessionId, mobileSegmentId, sessionGeneration } = operation!;
      // The expected hashes and update time tie the office's decision to the row that was judged.
      // A false answer makes the step fail.
      const isSettled = await markOutboxResolvedByReviewTx(
        db,
        {
          ...keys,
          ...{ companyId, workerId, mobileSessionId, mobileSegmentId, sessionGeneration },
          idempotencyKey: row.idempotency_key as string,
          sessionId: row.session_id as string,
          projectId: row.project_id as string,
          eventType: row.event_type as string,
          expectedPayloadHash: evidence.payloadHash!,
          expectedOperationFingerprint: evidence.operationFingerprint!,
          expectedUpdatedAt: row.updated_at as number,
          serverReceiptId: evidence.receiptId!,
          reviewResolutionV1: evidence.reviewResolutionV1!,
        },
        now,
      );
      demand(isSettled, 'recovery_restore_resolution_changed');
    }
  }

  async function keepReceipt(
    { row, fingerprint, payloadBytes }: PageRow,
    { outcome, evidence }: RestoredReceiptVerdict,
    now: number,
  ): Promise<void> {
    const key = { restore_id: restoreId, outbox_id: row.outbox_id! };
    const evidence_json = JSON.stringify(evidence);
    const isSettled = RECEIPT_OUTCOMES.settled.includes(outcome);
    const receipt = {
      operation_id: row.operation_id!,
      entry_id: row.entry_id!,
      fingerprint,
      outcome,
      evidence_json,
      receipt_id: isSettled ? (evidence.receiptId ?? null) : null,
      checked_at: now,
      boundary_generation: generation,
    };
    // For a payload of 1000 bytes and evidence of 500, this is 3 * (1000 + 500 + 4096) + 8192 =
    // 24,980 bytes.
    const bytes = 3 * (payloadBytes + utf8Bytes(evidence_json) + ROW_BYTES) + LEDGER_BYTES;
    const isKnown = await findRow(db, CANDIDATE_RECEIPTS, key);
    // A known receipt is replaced, so its size is handed over without being added to the charged
    // total a second time.
    await (isKnown ? charge(0, bytes) : charge(bytes));
    current();
    if (isKnown) await updateRow(db, CANDIDATE_RECEIPTS, key, receipt);
    else await insertRow(db, CANDIDATE_RECEIPTS, { ...key, ...receipt });
  }

  /** Comes after the operation's own change of the visit: a later operation that is fine never ends a review. */
  async function markVisitInReview({ entry_id }: StoredRow, now: number): Promise<void> {
    // Finds receipts of the visit from earlier pages too: if the check-in went to review and the
    // check-out on a later page is accepted, the visit is still marked.
    await db.run(
      `UPDATE time_entries_v2 SET needs_review = 1, status = 'pending_review', sync_state = 'failed', updated_at = ?
        WHERE entry_id = ? AND company_id = ? AND worker_id = ? AND EXISTS (SELECT 1 FROM ${CANDIDATE_RECEIPTS}
          WHERE restore_id = ? AND entry_id = ? AND outcome = 'review' AND boundary_generation = ?)`,
      [now, entry_id!, companyId, workerId, restoreId, entry_id!, generation],
    );
  }

  async function commit(prepared: CandidateReceiptJob, page: PageRow[], verdicts: RestoredReceiptVerdict[]) {
    const job = await jobs.read();
    // Another call has already moved the job on; its progress is returned and these verdicts are
    // dropped.
    if (job.revision > prepared.revision) return jobs.progress(job);
    const now = context.now();
    demand(JSON.stringify(job) === JSON.stringify(prepared) && isPositive(now), RECEIPT_STATE);
    for (const [index, selected] of page.entries()) {
      const { row } = selected;
      const stored = await findRow(db, 'outbox_v2', { outbox_id: row.outbox_id! });
      // A verdict holds for the row as it was read. One that changed while the server was asked,
      // even in its sending state, fails the step.
      demand(JSON.stringify(stored) === JSON.stringify(row), CHANGED);
      const verdict = await withAnchorChecked(row, verdicts[index]!);
      // Measured after the anchor check, which may have added a conflict to the evidence.
      requireEvidenceSize(verdict.evidence);
      // The receipt comes first, as the review mark is looked up from it; the mark comes last, as
      // settling may change the visit's state.
      await keepReceipt(selected, verdict, now);
      await settle(selected, verdict, now);
      await markVisitInReview(row, now);
      job[verdict.outcome] += 1;
      job.processed += 1;
      job.after_id = row.outbox_id as string;
      current();
    }
    // With no operations at all, an empty page leads straight here, and the job still goes through
    // verifying.
    if (job.processed === job.total) job.phase = 'verifying';
    job.checked_at = now;
    await jobs.save(job);
    return jobs.progress(await jobs.read());
  }

  async function verify(): Promise<CandidateReceiptProgress> {
    const job = await jobs.read();
    if (job.phase === 'checked') return jobs.progress(job);
    demand(job.phase === 'verifying', RECEIPT_STATE);
    // The left join keeps a receipt whose outbox row is gone in the list, with null for its size,
    // instead of letting it vanish unnoticed.
    const listed = await db.all<{ outbox_id: string; fingerprint: string; bytes: number | null }>(
      `SELECT r.outbox_id, r.fingerprint, octet_length(o.payload_json) AS bytes FROM ${CANDIDATE_RECEIPTS} r
        LEFT JOIN outbox_v2 o ON o.outbox_id = r.outbox_id
        WHERE r.restore_id = ? AND r.boundary_generation = ? AND r.outbox_id > ?
        ORDER BY r.outbox_id LIMIT ${ROWS_PER_STEP}`,
      [restoreId, generation, job.verified_after],
    );
    let pageBytes = 0;
    for (const { outbox_id, fingerprint, bytes } of listed) {
      requirePayloadSize(bytes);
      if (pageBytes > 0 && pageBytes + bytes + ROW_BYTES > MOST_PAGE_BYTES) break;
      const row = await findRow<StoredRow>(db, 'outbox_v2', { outbox_id });
      // Settling has changed rows by now, but the fingerprint covers what was captured and not the
      // sending state, so an untouched operation still matches.
      const isUnchanged = row && (await fingerprintOf(row, findCapturedOperation(row, scope), digest)) === fingerprint;
      demand(isUnchanged, CHANGED);
      job.verified += 1;
      job.verified_after = outbox_id;
      pageBytes += bytes + ROW_BYTES;
      current();
    }
    // Running out of receipts before the count is reached means that some are missing for this
    // generation.
    demand(listed.length > 0 || job.verified === job.total, RECEIPT_STATE);
    if (job.verified === job.total) job.phase = 'checked';
    await charge(0);
    current();
    await jobs.save(job);
    return jobs.progress(job);
  }

  const { job, page } = await runAtomicTransaction(db, 'restore_candidate_receipt_prepare', prepare);
  if (job.phase === 'checked') return jobs.progress(job);
  if (job.phase === 'verifying') return runAtomicTransaction(db, 'restore_candidate_receipt_verify', verify);
  const verdicts = await judge(page);
  return runAtomicTransaction(db, 'restore_candidate_receipt_commit', () => commit(job, page, verdicts));
}

function requireEvidenceSize(evidence: RestoreReceiptEvidence): void {
  demand(utf8Bytes(JSON.stringify(evidence)) <= MOST_EVIDENCE_BYTES, 'recovery_restore_receipt_mismatch');
}
