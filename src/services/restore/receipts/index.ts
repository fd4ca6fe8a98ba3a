/*
 * Takes one step through the restored packs per call and returns the progress, so a caller has to
 * repeat it until the phase is checked. A first transaction reads the cursor and picks rows, the
 * lookup runs outside of it, and a second transaction stores the verdicts and moves the cursor.
 * The cursor's revision ties the two together: if it has moved meanwhile, the verdicts are dropped
 * and the stored progress is returned. The cursor also carries the tally of outcomes, which must
 * pass requireTotals at the end.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow, insertRow, updateRow } from '@/database/sql';
import {
  checkedRestoreReceipts,
  type RestoredReceiptVerdict,
  restoredReceiptVerdict,
} from '@/services/offlineSync/attendanceReceiptChecks';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import {
  demand,
  importInteger,
  importText,
  type RecoveryPackRecord,
  type RestoreScope,
  utf8Bytes,
} from '@/services/recovery/formats';
import { findRecordRef } from '../records/recordReader';
import { findStoredPack, requireProject, verifyStoredPack } from '../records/storedPacks';
import type { ReceiptLookup, ReceiptOutcome, RestoreReceiptProgress, RestoreStageContext } from '../types';
import { findCapturedOperation, OPERATION_IDENTITY } from './capturedReceipt';
import {
  AT_START,
  createReceiptCursors,
  INVALID,
  RECEIPTS,
  type ReceiptCursor,
  ROW_CHARGE,
  toProgress,
} from './receiptCursor';

const RECORDS_PER_STEP = 50;
const MOST_LOOKUP_BYTES = 1_048_576;

interface Selected {
  row: StoredRow;
  pack_id: string;
  record_offset: number;
  isTombstone: boolean;
  operation: AttendanceReceiptOperation | null;
}

interface Batch {
  before: ReceiptCursor;
  after: ReceiptCursor;
  selected: Selected[];
}

/** Asks the server what became of each restored outbox row, a stretch of one pack at a time. */
export async function reconcileRestoreReceipts(
  db: SqliteConnection,
  scope: RestoreScope,
  lookup: ReceiptLookup,
  context: RestoreStageContext<unknown>,
): Promise<RestoreReceiptProgress> {
  const { projectCount } = scope;
  const { charge, current, digest } = context;
  const key = { restore_id: scope.restoreId };
  const cursors = createReceiptCursors(db, scope, context);

  /** Only the newest version of a row counts. */
  async function isNewest(entry: RecoveryPackRecord, ordinal: number, pack_id: string, offset: number) {
    const ref = await findRecordRef(db, scope, entry.sourceTable, entry.recordId);
    demand(ref, INVALID);
    // An older version is merely skipped. When pack and offset agree but sequence, change kind or
    // ordinal do not, the reference and the pack contradict each other, and the step fails.
    if (ref.pack_id !== pack_id || ref.record_offset !== offset) return false;
    const isSame = ref.sequence === entry.sequence && ref.change_kind === entry.changeKind;
    demand(isSame && ref.ordinal === ordinal, INVALID);
    return true;
  }

  async function prepare(): Promise<Batch | RestoreReceiptProgress> {
    const cursor = await cursors.open();
    if (cursor.phase === 'checked') {
      await cursors.requireTotals(cursor);
      current();
      return toProgress(cursor);
    }

    const { ordinal, from_sequence } = cursor;
    const item = await requireProject(db, scope, ordinal, INVALID);
    const stored = await findStoredPack(db, scope, { ordinal, source: 'offline_v2', from_sequence });
    demand(stored, 'recovery_restore_receipt_pack_missing');
    const { metadata, body } = await verifyStoredPack(stored, scope, item, digest, INVALID);
    const { records } = body;
    demand(cursor.record_offset < records.length, INVALID);

    const end = Math.min(records.length, cursor.record_offset + RECORDS_PER_STEP);
    const selected: Selected[] = [];
    // Counts the operations as a JSON array: two bytes for the brackets and one per operation for
    // a comma. Two operations of 300 bytes come to 2 + 301 + 301 = 604.
    let lookupBytes = 2;
    let record_offset = cursor.record_offset;
    for (; record_offset < end; record_offset += 1) {
      const entry = records[record_offset]!;
      if (entry.sourceTable !== 'outbox_v2') continue;
      if (!(await isNewest(entry, ordinal, stored.pack_id, record_offset))) continue;
      const row = entry.record as StoredRow;
      const operation = findCapturedOperation(row, scope);
      // A row without an operation takes no lookup bytes but stays selected, since judge sends it
      // to review.
      if (operation) {
        const bytes = utf8Bytes(JSON.stringify(operation)) + 1;
        // The offset has not moved past this record yet, so the next step starts with it.
        if (lookupBytes + bytes > MOST_LOOKUP_BYTES) break;
        lookupBytes += bytes;
      }
      const isTombstone = entry.changeKind === 'tombstone';
      selected.push({ row, pack_id: stored.pack_id, record_offset, isTombstone, operation });
    }
    requireDistinct(selected);
    current();
    const isLastPack = stored.pack_id === item.offlineHead;
    // Within a pack only the offset moves: with 120 records and no stop for bytes, it goes from 0
    // to 50 to 100, and then to the next pack. A pack that ends at sequence 800 is followed by the
    // one from 801. After a project's last pack comes the next ordinal.
    const after =
      record_offset < records.length
        ? { record_offset }
        : isLastPack
          ? { ...AT_START, ordinal: ordinal + 1 }
          : { record_offset: 0, from_sequence: metadata.toSequence + 1 };
    // With three projects, ordinal 4 means that all are done. The other two cases set no ordinal,
    // and undefined does not match.
    const phase = (after as Partial<ReceiptCursor>).ordinal === projectCount + 1 ? 'checked' : 'checking';
    return { before: cursor, after: { ...cursor, ...after, phase, revision: cursor.revision + 1 }, selected };
  }

  async function judge(selected: Selected[]): Promise<RestoredReceiptVerdict[]> {
    const operations = selected.flatMap(({ operation }) => operation ?? []);
    const receipts = operations.length > 0 ? checkedRestoreReceipts(operations, await lookup(operations)) : [];
    current();
    return selected.map(({ row, isTombstone, operation }) => {
      // The same objects are in both lists, so indexOf finds them by reference. The receipts have
      // to be in the order of the operations.
      const evidence = operation && receipts[operations.indexOf(operation)]!;
      if (evidence) return restoredReceiptVerdict(row, isTombstone, evidence);
      return { outcome: 'review', evidence: { errorCode: OPERATION_IDENTITY } };
    });
  }

  async function commit({ before, after, selected }: Batch, verdicts: RestoredReceiptVerdict[]) {
    const stored = await cursors.read();
    demand(stored, INVALID);
    if (stored.revision !== before.revision) {
      if (stored.phase === 'checked') await cursors.requireTotals(stored);
      current();
      return toProgress(stored);
    }
    const now = context.now();
    demand(importInteger(now) && now > 0, INVALID);
    await charge(ROW_CHARGE * selected.length);
    current();
    const next = { ...after };
    let hasSettledReview = false;
    for (const [index, { row, pack_id, record_offset }] of selected.entries()) {
      const { outcome, evidence } = verdicts[index]!;
      const id = { ...key, outbox_id: row.outbox_id as string };
      const receipt = {
        operation_id: importText(row.operation_id) ? row.operation_id : null,
        idempotency_key: importText(row.idempotency_key) ? row.idempotency_key : null,
        pack_id,
        record_offset,
        outcome,
        evidence_json: JSON.stringify(evidence),
        checked_at: now,
      };
      const earlier = await findRow<{ outcome: ReceiptOutcome }>(db, RECEIPTS, id);
      hasSettledReview ||= earlier?.outcome === 'review' && outcome !== 'review';
      if (earlier) await updateRow(db, RECEIPTS, id, receipt);
      else await insertRow(db, RECEIPTS, { ...id, ...receipt });
      // The outcome's name is also the name of its counter on the cursor, so a new outcome needs a
      // counter there.
      next[outcome] += 1;
    }
    if (hasSettledReview) await judgeLinksAgain();
    // The totals are demanded before the cursor is saved, so a tally that does not add up fails
    // the step instead of being stored as checked.
    if (next.phase === 'checked') await cursors.requireTotals(next);
    await cursors.save(next);
    current();
    return toProgress(next);
  }

  async function judgeLinksAgain(): Promise<void> {
    // This runs within the commit's transaction, so the links are marked together with the
    // receipts that call for it.
    for (const table of ['restore_links_v1', 'restore_link_jobs_v1']) {
      await updateRow(db, table, key, { validation_version: 1 });
    }
  }

  const batch = await runAtomicTransaction(db, 'restore_receipt_prepare', prepare);
  // Only a Batch has selected rows. Otherwise prepare found the check finished, and there is
  // nothing to look up.
  if (!('selected' in batch)) return batch;
  const verdicts = await judge(batch.selected);
  return runAtomicTransaction(db, 'restore_receipt_commit', () => commit(batch, verdicts));
}

/**
 * Answers could not be told apart if two selected rows shared an operation id or an idempotency
 * key, so the step fails before the lookup. Rows without an operation do not count here.
 */
function requireDistinct(selected: Selected[]): void {
  const operations = selected.flatMap(({ operation }) => operation ?? []);
  const isDistinct = (name: 'operationId' | 'idempotencyKey') =>
    new Set(operations.map((operation) => operation[name])).size === operations.length;
  demand(isDistinct('operationId') && isDistinct('idempotencyKey'), OPERATION_IDENTITY);
}
