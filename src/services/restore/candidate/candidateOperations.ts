/*
 * Looks up rows of the candidate together with their visit and receipt, and refuses any that do
 * not fit one another. A row must belong to the scope and to a finished project, its entry and
 * session must match it, and its receipt must lead to the same verdict when judged again. The
 * functions share a tally of bytes and rows that starts at zero and is never reset, so one
 * instance serves one step. A caller counts a row with countRow before it looks up further
 * operations for it, because takeBytes relies on that order.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow, sqlList } from '@/database/sql';
import { restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import { demand, importText, type RestoreScope, type RestoreTransfer } from '@/services/recovery/formats';
import { attempt } from '@/utils/attempt';
import { findCapturedOperation, storedEvidence } from '../receipts/capturedReceipt';
import { createRestoreRecordReader } from '../records/recordReader';
import { RECEIPT_OUTCOMES } from '../states';
import type { CandidateReady, ReceiptOutcome, RestoreStageContext } from '../types';
import { CANDIDATE_RECEIPTS } from './candidateReceiptJob';
import { fingerprintOf } from './fingerprint';
import { MOST_EVIDENCE_BYTES, MOST_PAGE_BYTES, requirePayloadSize } from './limits';
import { demandOfCandidate, requireVisitOfRow } from './visitRules';

/** The row asks for more than this step may still read: the next one begins with it. */
export class PageFull extends Error {}

/**
 * Bounds the whole tally while the first row is handled, including the operations looked up for
 * it. Without this allowance a large first row would be put off at every step and the job would
 * never get past it.
 */
const MOST_BYTES_OF_FIRST_ROW = 1_433_600;

/** Finds what belongs together in the candidate, and proves that the server confirmed it under this transfer. */
export function createCandidateOperations(
  db: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  { digest }: RestoreStageContext<CandidateReady>,
) {
  const { companyId, workerId, restoreId } = scope;
  const reader = createRestoreRecordReader(db, scope, digest);
  let pageBytes = 0;
  let inspectedRows = 0;

  async function requireOwner(row: StoredRow): Promise<void> {
    const { project_id } = row;
    const isOwn = row.company_id === companyId && row.worker_id === workerId && importText(project_id);
    demandOfCandidate(isOwn, 'foreign_candidate_scope');
    // Only a project marked as finished for this restore counts; one still in progress is refused
    // like an unknown one.
    const project = await findRow(db, 'restore_projects_v1', { restore_id: restoreId, project_id, finished: 1 });
    demandOfCandidate(project, 'unapproved_candidate_project');
  }

  // Ownership is checked before the ids are looked up. Entry and session are searched by id alone,
  // so requireVisitOfRow gets the row beside them to compare, and also gets the null of a missing
  // one.
  async function visitOf(row: StoredRow): Promise<StoredRow> {
    await requireOwner(row);
    const { entry_id, session_id } = row;
    demandOfCandidate(importText(entry_id) && importText(session_id), 'missing_visit_identity');
    const entry = await findRow<StoredRow>(db, 'time_entries_v2', { entry_id });
    return requireVisitOfRow(row, entry, await findRow<StoredRow>(db, 'sessions', { session_id }));
  }

  async function requireReceipt(row: StoredRow, entry: StoredRow): Promise<void> {
    // Evidence over the limit is left out by the query itself and then looks like a missing
    // receipt. The same goes for a receipt of another generation.
    const receipt = await db.first<{
      outcome: ReceiptOutcome;
      fingerprint: string;
      receipt_id: string | null;
      evidence_json: string;
    }>(
      `SELECT outcome, fingerprint, receipt_id, evidence_json FROM ${CANDIDATE_RECEIPTS}
        WHERE restore_id = ? AND outbox_id = ? AND boundary_generation = ?
          AND octet_length(evidence_json) <= ${MOST_EVIDENCE_BYTES}`,
      [restoreId, row.outbox_id!, transfer.generation],
    );
    const operation = findCapturedOperation(row, scope);
    demandOfCandidate(operation, 'invalid_operation_identity');
    // An operation under review never passes. The fingerprint shows that the row is still the one
    // the receipt was given for, and an accepted one must also be done and carry the same receipt
    // id.
    const isSame =
      receipt &&
      receipt.outcome !== 'review' &&
      receipt.fingerprint === (await fingerprintOf(row, operation, digest)) &&
      (receipt.outcome !== 'accepted' || (row.state === 'done' && row.server_receipt_id === receipt.receipt_id));
    demandOfCandidate(isSame, 'changed_candidate_operation');

    // The stored outcome is not taken at its word: the evidence is judged once more, and both must
    // agree.
    const verdict = attempt(() => restoredReceiptVerdict(row, false, storedEvidence(operation, receipt.evidence_json)));
    demandOfCandidate(verdict, 'invalid_candidate_receipt');
    const { outcome, evidence } = verdict;
    demandOfCandidate(outcome === receipt.outcome, 'changed_candidate_receipt');
    if (outcome === 'resolved_by_review') {
      // The resolution is compared as JSON text, so the row must hold exactly what JSON.stringify
      // gives for the evidence, key order included.
      const isSettled =
        row.state === 'resolved_by_review' &&
        row.server_receipt_id === receipt.receipt_id &&
        row.review_resolution_json === JSON.stringify(evidence.reviewResolutionV1);
      demandOfCandidate(isSettled, 'changed_candidate_resolution');
    }
    // Only an accepted operation has to point to the same server entry as its visit; the other
    // outcomes skip this comparison.
    const isAnchored = outcome !== 'accepted' || entry.server_entry_id === evidence.serverEntryId;
    demandOfCandidate(isAnchored, 'different_server_entry');
  }

  // Books the payload of a looked-up operation before it is loaded. Past the page limit, a second
  // or later row throws PageFull and is left for the next step. The first row may go on to a total
  // of 1,433,600 bytes; one byte more is an error, as waiting would not help it.
  function takeBytes(bytes: unknown): void {
    requirePayloadSize(bytes);
    if (pageBytes + bytes > MOST_PAGE_BYTES) {
      // The row that asks is counted already.
      if (inspectedRows > 1) throw new PageFull();
      demand(pageBytes + bytes <= MOST_BYTES_OF_FIRST_ROW, 'recovery_restore_candidate_payload_size');
    }
    pageBytes += bytes;
  }

  /** Also one that the old phone had sent and put away. Null when nothing tells of it. */
  async function findOperation(operationId: string): Promise<StoredRow | null> {
    // Asks for the size alone, so that a payload too large for this step is never read into
    // memory.
    const listed = await db.first<{ outbox_id: string; bytes: number }>(
      `SELECT outbox_id, octet_length(payload_json) AS bytes FROM outbox_v2
        WHERE company_id = ? AND worker_id = ? AND operation_id = ?`,
      [companyId, workerId, operationId],
    );
    if (listed) {
      takeBytes(listed.bytes);
      const row = await findRow<StoredRow>(db, 'outbox_v2', { outbox_id: listed.outbox_id });
      demandOfCandidate(row, 'missing_operation');
      // A row still listed is handed out only after its visit and its receipt have been proven.
      await requireReceipt(row, await visitOf(row));
      return row;
    }
    // Only a settled receipt leads to an archived operation. With any other outcome the answer is
    // null, as if nothing were known.
    const archived = await db.first<{ outbox_id: string }>(
      `SELECT outbox_id FROM restore_receipts_v1
        WHERE restore_id = ? AND operation_id = ? AND outcome IN (${sqlList(RECEIPT_OUTCOMES.settled)})`,
      [restoreId, operationId],
    );
    if (!archived) return null;
    const record = await reader.get('outbox_v2', archived.outbox_id);
    // The record must be marked as deleted and name the operation asked for, since the receipt led
    // here by its outbox id alone.
    const isPutAway = record?.deleted && record.row.operation_id === operationId;
    demandOfCandidate(isPutAway, 'missing_candidate_operation');
    return record.row;
  }

  return {
    reader,
    requireOwner,
    visitOf,
    requireReceipt,
    findOperation,

    /** The visit as the old phone had it, or null for one that only its native core knew. */
    async restoredVisit(entryId: unknown): Promise<StoredRow | null> {
      // An id that is no text gives null and no error, and so does a visit that the record marks
      // as deleted.
      const record = importText(entryId) ? await reader.get('time_entries_v2', entryId) : null;
      return record && !record.deleted ? record.row : null;
    },

    /** Whether a row has to wait for the next step. */
    isFull: (bytes: number) => inspectedRows > 0 && pageBytes + bytes > MOST_PAGE_BYTES,

    // Adds without a limit of its own; isFull is the question to ask beforehand. It lets the first
    // row through whatever its size, so a step always has something to work on.
    countRow(bytes: number): void {
      pageBytes += bytes;
      inspectedRows += 1;
    },
  };
}
