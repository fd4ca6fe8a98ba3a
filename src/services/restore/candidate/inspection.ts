/*
 * Proves operations, visits and native check-out claims against each other, one row per call. The
 * table picks the inspection, which loads the related rows through shared helpers and throws a
 * CandidateIssue at the first broken rule; that comes back as a short text, while other errors
 * pass on. Open and interrupted visits and resolved claims are added to counters that belong to
 * the caller. Claims are also written to: an unfinished one whose visit proves to be closed is
 * closed in passing.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { CLAIM_STATES } from '@/database/offlineV2/schema/states';
import { updateNativeCheckoutClaimTx } from '@/database/offlineV2/store';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow } from '@/database/sql';
import { defaultCheckoutOperationId } from '@/services/attendanceCore/checkoutCompletion';
import { importText, NATIVE_OUTBOX_TABLE, type RestoreScope, type RestoreTransfer } from '@/services/recovery/formats';
import { isTime } from '../links/verdict';
import { mayLackCheckIn, mayLackCheckOut } from '../links/visitLinks';
import { RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { CandidateReady, FinalValidationProgress, RestoreStageContext } from '../types';
import { createCandidateOperations } from './candidateOperations';
import { CANDIDATE_RECEIPTS } from './candidateReceiptJob';
import {
  CandidateIssue,
  demandOfCandidate,
  payloadOf,
  requireOpenOrClosed,
  requireOperationOfVisit,
} from './visitRules';

const CLAIM_CHARGE = 16_384;

/** Proves one row of the candidate after the other. A broken rule is a `CandidateIssue`. */
export function createCandidateInspection(
  db: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  context: RestoreStageContext<CandidateReady>,
  counts: Pick<FinalValidationProgress, 'openVisits' | 'interruptedVisits' | 'resolvedClaims'>,
) {
  const { companyId, restoreId } = scope;
  const operations = createCandidateOperations(db, scope, transfer, context);
  const { reader, requireOwner, visitOf, findOperation, restoredVisit } = operations;

  // Visit and session must both match; a missing operation answers false.
  const isOfVisit = (operation: StoredRow | null, { entry_id, session_id }: StoredRow): operation is StoredRow =>
    operation?.entry_id === entry_id && operation?.session_id === session_id;

  async function inspectOperation(row: StoredRow): Promise<void> {
    const entry = await visitOf(row);
    requireOperationOfVisit(row, entry);
    // The receipt is asked for last, once the operation is known to describe its visit.
    await operations.requireReceipt(row, entry);
  }

  async function inspectVisit(row: StoredRow): Promise<void> {
    const entry = await visitOf(row);
    const { entry_id, operation_id } = entry;
    demandOfCandidate(importText(operation_id), 'missing_checkin_identity');
    const restored = await restoredVisit(entry_id);
    const checkIn = await findOperation(operation_id);
    // A missing check-in is excused solely for a restored visit that may lack one. An operation
    // that is found must fit, excused or not.
    if (checkIn || !restored || !mayLackCheckIn(restored)) {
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
      // A visit that was closed when restored must keep its end and hours: 5.3 hours that now read
      // 5.301 are an issue. One restored open may have been closed since.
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
    // The operation has to agree twice: by its visit, type and idempotency key, and then by the
    // time and reason in its payload.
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

  // Looks for evidence in order: a check-out with a receipt of this restore, then one put away as
  // a tombstone, then a restored visit that may do without.
  async function requireCheckOut(entry: StoredRow, restored: StoredRow | null): Promise<void> {
    const present = await db.first(
      `SELECT 1 FROM ${CANDIDATE_RECEIPTS} r JOIN outbox_v2 o ON o.outbox_id = r.outbox_id
        WHERE r.restore_id = ? AND r.entry_id = ? AND o.event_type = 'checkout_update' LIMIT 1`,
      [restoreId, entry.entry_id!],
    );
    // Enough here, because the operation itself is proven on its own turn as an outbox row.
    if (present) return;
    const putAway = await findRow<{ record_id: string }>(db, 'restore_links_v1', {
      restore_id: restoreId,
      source_table: 'outbox_v2',
      entry_id: entry.entry_id!,
      event_type: 'checkout_update',
      outcome: 'tombstones',
      validation_version: RESTORE_LINK_VALIDATION_VERSION,
    });
    if (!putAway && restored && mayLackCheckOut(restored)) return;
    const record = putAway && (await reader.get('outbox_v2', putAway.record_id));
    demandOfCandidate(record?.deleted, 'missing_checkout_operation');
    requireOperationOfVisit(record.row, entry);
  }

  async function transitionOf({ native_transition_id: transitionId, native_outbox_id: outboxId }: StoredRow) {
    // The claim's own transition id wins. Failing that, the native outbox record it names supplies
    // one; with neither, the unusable value goes back and the caller reports it.
    if (importText(transitionId) || !importText(outboxId)) return transitionId;
    const record = await reader.get(NATIVE_OUTBOX_TABLE, outboxId);
    demandOfCandidate(record && !record.deleted, 'missing_native_capture');
    await requireOwner(record.row);
    return record.row.operation_id;
  }

  /** Of a claim that had not got as far as its visit: the core's record says when that began. */
  async function findCapturedVisit({ native_outbox_id: outboxId, project_id }: StoredRow): Promise<StoredRow | null> {
    const record = importText(outboxId) ? await reader.get(NATIVE_OUTBOX_TABLE, outboxId) : null;
    const checkInTs = record && payloadOf(record.row).checkInTs;
    // Without a usable start there is nothing to search by, and the caller reports a missing
    // check-out.
    if (!isTime(checkInTs)) return null;
    const owner = { company_id: companyId, worker_id: scope.workerId, project_id: project_id! };
    const entry = await findRow<StoredRow>(db, 'time_entries_v2', { ...owner, check_in_ts: checkInTs });
    return entry && visitOf(entry);
  }

  async function inspectClaim(claim: StoredRow): Promise<void> {
    await requireOwner(claim);
    const transitionId = await transitionOf(claim);
    demandOfCandidate(importText(transitionId), 'missing_native_claim_identity');
    const isFinished = CLAIM_STATES.closed.includes(claim.claim_state as string);
    // Looked up by transition id first, then by the default id derived from the claim key.
    const checkOut =
      (await findOperation(transitionId)) ??
      (await findOperation(defaultCheckoutOperationId(claim.claim_key as string)));
    if (!checkOut) {
      // Something else has closed the visit, which answers for itself.
      const visit = importText(claim.entry_id) ? await visitOf(claim) : await findCapturedVisit(claim);
      // A visit that is still open fails here, since nothing would show how the claim ended.
      demandOfCandidate(visit && visit.check_out_ts !== null, 'missing_native_checkout');
      if (!isFinished) await closeClaim(claim, transitionId, visit);
      return;
    }
    const isCheckOut = checkOut.event_type === 'checkout_update' && checkOut.project_id === claim.project_id;
    demandOfCandidate(isCheckOut, 'missing_native_checkout');

    const entry = await visitOf(checkOut);
    requireOperationOfVisit(checkOut, entry);
    const { entry_id: entryId, session_id: sessionId } = entry;
    // A null on the claim agrees with the visit found, while a different id does not. That
    // leniency ends for finished claims, which must name both.
    const isSame = (claim.entry_id ?? entryId) === entryId && (claim.session_id ?? sessionId) === sessionId;
    demandOfCandidate(isSame, 'different_native_checkout');
    if (isFinished) {
      demandOfCandidate(claim.entry_id !== null && claim.session_id !== null, 'incomplete_terminal_claim');
      return;
    }
    // Of the unfinished claims that have a check-out, those in this state alone go on to be
    // closed.
    demandOfCandidate(claim.claim_state === 'retry_waiting_linkage', 'native_claim_needs_review');
    const proof = payloadOf(checkOut);
    // The check-out must carry the same transition and claim key and name an owner. A claim
    // without a native outbox id passes that comparison with whatever the proof names.
    const isProven =
      proof.native_transition_id === transitionId &&
      proof.claim_key === claim.claim_key &&
      importText(proof.completion_owner) &&
      (claim.native_outbox_id ?? proof.native_outbox_id) === proof.native_outbox_id;
    demandOfCandidate(isProven, 'different_native_claim_proof');
    await closeClaim(claim, transitionId, entry);
  }

  async function closeClaim(claim: StoredRow, nativeTransitionId: string, entry: StoredRow): Promise<void> {
    // Charged before the claim is written, so a refused charge leaves it as it was.
    await context.charge(CLAIM_CHARGE);
    context.current();
    const closed = {
      companyId,
      claimKey: claim.claim_key as string,
      claimState: 'closed_success',
      entryId: entry.entry_id as string,
      sessionId: entry.session_id as string,
      nativeTransitionId,
      lastResolutionKind: 'exact_entry',
    };
    await updateNativeCheckoutClaimTx(db, closed, context.now());
    counts.resolvedClaims += 1;
  }

  const inspections: Record<string, (row: StoredRow) => Promise<void>> = {
    outbox_v2: inspectOperation,
    time_entries_v2: inspectVisit,
    native_checkout_claims_v2: inspectClaim,
  };

  return {
    isFull: operations.isFull,

    /** Answers the first broken rule, or null. */
    async inspect(table: string, row: StoredRow, bytes: number): Promise<string | null> {
      // Counted before the inspection, so even a row that breaks a rule uses up its part of the
      // page.
      operations.countRow(bytes);
      try {
        await inspections[table]!(row);
        return null;
      } catch (error) {
        // A broken rule is a result; anything else, such as a full page, goes on to the caller.
        if (error instanceof CandidateIssue) return error.message;
        throw error;
      }
    },
  };
}
