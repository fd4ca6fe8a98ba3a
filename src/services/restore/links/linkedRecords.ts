/*
 * Resolves the ids that one restored record holds into the records behind them, and raises a link
 * issue where the target is absent or does not fit. Visits and operations are both reached through
 * find, so the owner check there covers them too. For an operation the path runs from its id to a
 * stored receipt, from there to the outbox row, and back through a second judgement of that pair.
 * A broken link becomes the reason for one record, whereas a stored outcome that no longer matches
 * goes through demand with LINK_STATE_INVALID.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow } from '@/database/sql';
import { type RestoredReceiptVerdict, restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import { agreeIn, demand, importText, type RestoreScope } from '@/services/recovery/formats';
import { findCapturedOperation, storedEvidence } from '../receipts/capturedReceipt';
import type { RestoreRecordReader } from '../records/recordReader';
import type { ReceiptOutcome, RestoreRecord } from '../types';
import { demandOfLink, isTime } from './verdict';

export const LINK_STATE_INVALID = 'recovery_restore_link_state_invalid';
const OWNER_COLUMNS = ['company_id', 'worker_id', 'project_id'];

interface StoredReceipt {
  outbox_id: string;
  pack_id: string;
  record_offset: number;
  outcome: ReceiptOutcome;
  evidence_json: string;
}

export type LinkedRecords = ReturnType<typeof createLinkedRecords>;

/** Follows the ids that records name one another by. What they lead to must belong to the same worker and project. */
export function createLinkedRecords(db: SqliteConnection, scope: RestoreScope, reader: RestoreRecordReader) {
  async function find(
    from: RestoreRecord,
    table: string,
    id: unknown,
    { mayBeDeleted = false } = {},
  ): Promise<RestoreRecord> {
    demandOfLink(importText(id), 'missing_link_identity');
    const record = await reader.get(table, id);
    demandOfLink(record && (mayBeDeleted || !record.deleted), 'missing_link_record');
    // Equal owner columns are not enough: the target must also have the same ordinal as the record
    // that names it.
    const isOfSame = record.ref.ordinal === from.ref.ordinal && agreeIn(record.row, from.row, OWNER_COLUMNS);
    demandOfLink(isOfSame, 'foreign_link_scope');
    return record;
  }

  async function findReceipt(operationId: unknown): Promise<StoredReceipt | null> {
    if (!importText(operationId)) return null;
    const key = { restore_id: scope.restoreId, operation_id: operationId };
    return findRow<StoredReceipt>(db, 'restore_receipts_v1', key);
  }

  /** What the server said of the operation, judged once more. */
  async function checkReceipt(
    { ref, row, deleted }: RestoreRecord,
    receipt: StoredReceipt | null,
  ): Promise<RestoredReceiptVerdict> {
    // A null receipt fails this comparison too, so an operation without a receipt ends as
    // missing_exact_receipt. The pack and offset tie the receipt to this very copy of the row.
    const isOfRecord = receipt?.outbox_id === ref.record_id && agreeIn(receipt, ref, ['pack_id', 'record_offset']);
    demandOfLink(isOfRecord, 'missing_exact_receipt');
    const operation = findCapturedOperation(row, scope);
    demandOfLink(operation, 'ambiguous_operation_identity');
    const verdict = restoredReceiptVerdict(row, deleted, storedEvidence(operation, receipt.evidence_json));
    // Compared before the check for review: if 'accepted' is stored and the judgement now gives
    // 'review', that is a broken state and not an issue for a person.
    demand(verdict.outcome === receipt.outcome, LINK_STATE_INVALID);
    demandOfLink(verdict.outcome !== 'review', 'operation_needs_review');
    return verdict;
  }

  return {
    find,
    findReceipt,
    checkReceipt,
    // An id that is no text counts as gone, and no owner is compared here.
    isGone: async (table: string, id: unknown) => {
      const record = importText(id) ? await reader.get(table, id) : null;
      return !record || record.deleted;
    },

    /** The outbox row of an operation, which may have been sent and put away. Null when nothing tells of it. */
    async findOperation(from: RestoreRecord, operationId: unknown): Promise<RestoreRecord | null> {
      const receipt = await findReceipt(operationId);
      if (!receipt) return null;
      // Null is given for a missing receipt alone. A receipt whose outbox row cannot be found
      // raises missing_link_record.
      const record = await find(from, 'outbox_v2', receipt.outbox_id, { mayBeDeleted: true });
      await checkReceipt(record, receipt);
      return record;
    },

    /** The visit that a record names, which agrees with its session. */
    async findVisit(from: RestoreRecord): Promise<RestoreRecord> {
      const visit = await find(from, 'time_entries_v2', from.row.entry_id);
      demandOfLink(visit.row.session_id === from.row.session_id, 'different_visit_session');
      const { row: session } = await find(from, 'sessions', visit.row.session_id);
      const { check_in_ts: checkIn, check_out_ts: checkOut } = visit.row;
      // An open visit passes with null on both sides, but the check-in has to be a real time, or
      // two absent values would count as equal.
      const isSameTime = isTime(checkIn) && checkIn === session.check_in_ts && checkOut === session.check_out_ts;
      demandOfLink(isSameTime, 'different_visit_times');
      return visit;
    },
  };
}
