import type { SqliteConnection } from '#platform/sqlite';
import { findRow } from '@/database/mobileAgentV1/sql';
import { updateNativeCheckoutClaimTx } from '@/database/offlineV2/store';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import {
  demand,
  importText,
  NATIVE_OUTBOX_TABLE,
  type RestoreScope,
  type RestoreTransfer,
} from '@/services/recovery/formats';
import { attempt } from '@/utils/attempt';
import { findCapturedOperation, storedEvidence } from '../receipts/capturedReceipt';
import { createRestoreRecordReader } from '../records/recordReader';
import { RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { CandidateReady, FinalValidationProgress, ReceiptOutcome, RestoreStageContext } from '../types';
import { CANDIDATE_RECEIPTS } from './candidateReceiptJob';
import { fingerprintOf } from './fingerprint';
import { MOST_EVIDENCE_BYTES, MOST_PAGE_BYTES, requirePayloadSize } from './limits';
import {
  CandidateIssue,
  demandOfCandidate,
  mayLackCheckIn,
  mayLackCheckOut,
  payloadOf,
  requireOpenOrClosed,
  requireOperationOfVisit,
  requireVisitOfRow,
} from './visitRules';

export type SealCounts = Pick<FinalValidationProgress, 'openVisits' | 'interruptedVisits' | 'resolvedClaims'>;

/** The row asks for more than this step may still read: the next one begins with it. */
export class PageFull extends Error {}

const MOST_BYTES_OF_FIRST_ROW = 1_433_600;
const CLAIM_CHARGE = 16_384;

/** Proves one row of the candidate after the other. A broken rule is a `CandidateIssue`. */
export function createCandidateInspection(
  db: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  context: RestoreStageContext<CandidateReady>,
  counts: SealCounts,
) {
  const { companyId, workerId, restoreId } = scope;
  const { digest, charge, current } = context;
  const reader = createRestoreRecordReader(db, scope, digest);
  const now = context.now();
  let pageBytes = 0;
  let inspectedRows = 0;

  async function requireOwner(row: StoredRow): Promise<void> {
    const { project_id } = row;
    const isOwn = row.company_id === companyId && row.worker_id === workerId && importText(project_id);
    demandOfCandidate(isOwn, 'foreign_candidate_scope');
    const project = await findRow(db, 'restore_projects_v1', { restore_id: restoreId, project_id, finished: 1 });
    demandOfCandidate(project, 'unapproved_candidate_project');
  }

  async function visitOf(row: StoredRow): Promise<StoredRow> {
    await requireOwner(row);
    const { entry_id, session_id } = row;
    demandOfCandidate(importText(entry_id) && importText(session_id), 'missing_visit_identity');
    const entry = await findRow<StoredRow>(db, 'time_entries_v2', { entry_id });
    return requireVisitOfRow(row, entry, await findRow<StoredRow>(db, 'sessions', { session_id }));
  }

  /** The visit as the old phone had it, or null for one that only its native core knew. */
  async function restoredVisit(entryId: unknown): Promise<StoredRow | null> {
    const record = importText(entryId) ? await reader.get('time_entries_v2', entryId) : null;
    return record && !record.deleted ? record.row : null;
  }

  async function requireReceipt(row: StoredRow, entry: StoredRow): Promise<void> {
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
    const isSame =
      receipt &&
      receipt.outcome !== 'review' &&
      receipt.fingerprint === (await fingerprintOf(row, operation, digest)) &&
      (receipt.outcome !== 'accepted' || (row.state === 'done' && row.server_receipt_id === receipt.receipt_id));
    demandOfCandidate(isSame, 'changed_candidate_operation');

    const verdict = attempt(() => restoredReceiptVerdict(row, false, storedEvidence(operation, receipt.evidence_json)));
    demandOfCandidate(verdict, 'invalid_candidate_receipt');
    const { outcome, evidence } = verdict;
    demandOfCandidate(outcome === receipt.outcome, 'changed_candidate_receipt');
    if (outcome === 'resolved_by_review') {
      const isSettled =
        row.state === 'resolved_by_review' &&
        row.server_receipt_id === receipt.receipt_id &&
        row.review_resolution_json === JSON.stringify(evidence.reviewResolutionV1);
      demandOfCandidate(isSettled, 'changed_candidate_resolution');
    }
    const isAnchored = outcome !== 'accepted' || entry.server_entry_id === evidence.serverEntryId;
    demandOfCandidate(isAnchored, 'different_server_entry');
  }

  function takeBytes(bytes: unknown): void {
    requirePayloadSize(bytes);
    if (pageBytes + bytes > MOST_PAGE_BYTES) {
      if (inspectedRows > 0) throw new PageFull();
      demand(pageBytes + bytes <= MOST_BYTES_OF_FIRST_ROW, 'recovery_restore_candidate_payload_size');
    }
    pageBytes += bytes;
  }

  /** Also one that the old phone had sent and put away. Null when nothing tells of it. */
  async function findOperation(operationId: string): Promise<StoredRow | null> {
    const listed = await db.first<{ outbox_id: string; bytes: number }>(
      `SELECT outbox_id, octet_length(payload_json) AS bytes FROM outbox_v2
        WHERE company_id = ? AND worker_id = ? AND operation_id = ?`,
      [companyId, workerId, operationId],
    );
    if (listed) {
      takeBytes(listed.bytes);
      const row = await findRow<StoredRow>(db, 'outbox_v2', { outbox_id: listed.outbox_id });
      demandOfCandidate(row, 'missing_operation');
      await requireReceipt(row, await visitOf(row));
      return row;
    }
    const archived = await db.first<{ outbox_id: string }>(
      `SELECT outbox_id FROM restore_receipts_v1
        WHERE restore_id = ? AND operation_id = ? AND outcome IN ('accepted', 'resolved_by_review')`,
      [restoreId, operationId],
    );
    if (!archived) return null;
    const record = await reader.get('outbox_v2', archived.outbox_id);
    const isPutAway = record?.deleted && record.row.operation_id === operationId;
    demandOfCandidate(isPutAway, 'missing_candidate_operation');
    return record.row;
  }

  const isOfVisit = (operation: StoredRow | null, { entry_id, session_id }: StoredRow): operation is StoredRow =>
    operation?.entry_id === entry_id && operation?.session_id === session_id;

  async function inspectOperation(row: StoredRow): Promise<void> {
    const entry = await visitOf(row);
    requireOperationOfVisit(row, entry);
    await requireReceipt(row, entry);
  }

  async function inspectVisit(row: StoredRow): Promise<void> {
    const entry = await visitOf(row);
    const { entry_id, operation_id } = entry;
    demandOfCandidate(importText(operation_id), 'missing_checkin_identity');
    const restored = await restoredVisit(entry_id);
    const checkIn = await findOperation(operation_id);
    if (checkIn || !mayLackCheckIn(restored)) {
      const isCheckIn = isOfVisit(checkIn, entry) && checkIn.event_type === 'checkin_create';
      demandOfCandidate(isCheckIn, 'missing_checkin_operation');
      requireOperationOfVisit(checkIn, entry);
    }

    const state = requireOpenOrClosed(entry);
    if (state === 'open') counts.openVisits += 1;
    if (state === 'interrupted') {
      await requireInterruption(entry);
      counts.interruptedVisits += 1;
    }
    if (state === 'closed') {
      if (restored && restored.check_out_ts !== null) {
        const isSame = entry.check_out_ts === restored.check_out_ts && entry.hours_worked === restored.hours_worked;
        demandOfCandidate(isSame, 'changed_closed_visit');
      }
      await requireCheckOut(entry, restored);
    }
  }

  async function requireInterruption(entry: StoredRow): Promise<void> {
    const { interruption_operation_id: operationId } = entry;
    demandOfCandidate(importText(operationId), 'missing_interruption_operation');
    const row = await findOperation(operationId);
    const isInterruption =
      isOfVisit(row, entry) &&
      row.event_type === 'session_interrupted' &&
      row.idempotency_key === entry.interruption_idempotency_key;
    demandOfCandidate(isInterruption, 'different_interruption');
    requireOperationOfVisit(row, entry);
    const { interruptedAt, interruptionReason } = payloadOf(row);
    const isSame = interruptedAt === entry.interrupted_at && interruptionReason === entry.interruption_reason;
    demandOfCandidate(isSame, 'different_interruption');
  }

  async function requireCheckOut(entry: StoredRow, restored: StoredRow | null): Promise<void> {
    const present = await db.first(
      `SELECT 1 FROM ${CANDIDATE_RECEIPTS} r JOIN outbox_v2 o ON o.outbox_id = r.outbox_id
        WHERE r.restore_id = ? AND r.entry_id = ? AND o.event_type = 'checkout_update' LIMIT 1`,
      [restoreId, entry.entry_id!],
    );
    if (present) return;
    const putAway = await findRow<{ record_id: string }>(db, 'restore_links_v1', {
      restore_id: restoreId,
      source_table: 'outbox_v2',
      entry_id: entry.entry_id!,
      event_type: 'checkout_update',
      outcome: 'tombstones',
      validation_version: RESTORE_LINK_VALIDATION_VERSION,
    });
    if (!putAway && mayLackCheckOut(restored)) return;
    const record = putAway && (await reader.get('outbox_v2', putAway.record_id));
    demandOfCandidate(record?.deleted, 'missing_checkout_operation');
    requireOperationOfVisit(record.row, entry);
  }

  async function transitionOf({ native_transition_id: transitionId, native_outbox_id: outboxId }: StoredRow) {
    if (importText(transitionId) || !importText(outboxId)) return transitionId;
    const record = await reader.get(NATIVE_OUTBOX_TABLE, outboxId);
    demandOfCandidate(record && !record.deleted, 'missing_native_capture');
    await requireOwner(record.row);
    return record.row.operation_id;
  }

  async function inspectClaim(claim: StoredRow): Promise<void> {
    await requireOwner(claim);
    const transitionId = await transitionOf(claim);
    demandOfCandidate(importText(transitionId), 'missing_native_claim_identity');
    const isFinished = claim.claim_state === 'done' || claim.claim_state === 'closed_success';
    const checkOut = await findOperation(transitionId);
    if (!checkOut && isFinished && mayLackCheckOut(await restoredVisit(claim.entry_id))) return;
    const isCheckOut = checkOut?.event_type === 'checkout_update' && checkOut.project_id === claim.project_id;
    demandOfCandidate(isCheckOut, 'missing_native_checkout');

    const entry = await visitOf(checkOut);
    requireOperationOfVisit(checkOut, entry);
    const { entry_id: entryId, session_id: sessionId } = entry;
    const isSame = (claim.entry_id ?? entryId) === entryId && (claim.session_id ?? sessionId) === sessionId;
    demandOfCandidate(isSame, 'different_native_checkout');
    if (isFinished) {
      demandOfCandidate(claim.entry_id !== null && claim.session_id !== null, 'incomplete_terminal_claim');
      return;
    }
    demandOfCandidate(claim.claim_state === 'retry_waiting_linkage', 'native_claim_needs_review');
    const proof = payloadOf(checkOut);
    const isProven =
      proof.native_transition_id === transitionId &&
      proof.claim_key === claim.claim_key &&
      importText(proof.completion_owner) &&
      (claim.native_outbox_id ?? proof.native_outbox_id) === proof.native_outbox_id;
    demandOfCandidate(isProven, 'different_native_claim_proof');
    await charge(CLAIM_CHARGE);
    current();
    await updateNativeCheckoutClaimTx(
      db,
      {
        companyId,
        claimKey: claim.claim_key as string,
        claimState: 'closed_success',
        entryId: entryId as string,
        sessionId: sessionId as string,
        nativeTransitionId: transitionId,
        lastResolutionKind: 'exact_entry',
      },
      now,
    );
    counts.resolvedClaims += 1;
  }

  const inspections: Record<string, (row: StoredRow) => Promise<void>> = {
    outbox_v2: inspectOperation,
    time_entries_v2: inspectVisit,
    native_checkout_claims_v2: inspectClaim,
  };

  return {
    /** Whether a row has to wait for the next step. */
    isFull: (bytes: number) => inspectedRows > 0 && pageBytes + bytes > MOST_PAGE_BYTES,

    /** Answers the first broken rule, or null. */
    async inspect(table: string, row: StoredRow, bytes: number): Promise<string | null> {
      pageBytes += bytes;
      try {
        await inspections[table]!(row);
        return null;
      } catch (error) {
        if (error instanceof CandidateIssue) return error.message;
        throw error;
      } finally {
        inspectedRows += 1;
      }
    },
  };
}
