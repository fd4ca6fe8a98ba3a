/*
 * Copies checked records into the candidate ledger in small steps, each within one atomic
 * transaction. A step opens the stored job, walks the export sources from the place it had
 * reached, and for each record checks its link, works out the changed columns and inserts the row
 * or counts a tombstone. The job and its counts are saved last, in the same transaction as the
 * rows, so that the two cannot drift apart. The caller repeats the step until the phase is
 * `copied`. The link stage must be `checked` with nothing left in review.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { findRow, insertRow, sqlList } from '@/database/sql';
import { capturedReceiptOperation, restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import { agreeIn, demand, isPositive, type RestoreScope, utf8Bytes } from '@/services/recovery/formats';
import { storedEvidence } from '../receipts/capturedReceipt';
import { createRestoreRecordReader } from '../records/recordReader';
import { type LinkJob, RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import { RECEIPT_OUTCOMES } from '../states';
import type {
  LinkOutcome,
  ReceiptOutcome,
  RestoreLedgerProgress,
  RestoreRecord,
  RestoreRecordRef,
  RestoreStageContext,
} from '../types';
import {
  claimColumns,
  LEDGER_INVALID as INVALID,
  operationColumns,
  sessionColumns,
  type VisitOperations,
  visitColumns,
} from './candidateRows';
import { createLedgerJobs, toProgress } from './ledgerJob';

/**
 * A step ends after ten records or about 1 MiB of row JSON, whichever comes first, which bounds
 * the length of one transaction.
 */
const RECORDS_PER_STEP = 10;
const BYTES_PER_STEP = 1_048_576;

/** Builds the candidate ledger beside the staging tables, out of the records whose links were found sound. */
export function importRestoreLedger(
  db: SqliteConnection,
  scope: RestoreScope,
  context: RestoreStageContext<LinkJob>,
): Promise<RestoreLedgerProgress> {
  const { restoreId } = scope;
  const { charge, current, digest } = context;
  const jobs = createLedgerJobs(db, scope, context);

  /** Answers whether the record belongs into the ledger: a deleted one does not, nor does a session without a visit. */
  async function requireLink({ ref, deleted }: RestoreRecord): Promise<boolean> {
    const { source_table, record_id } = ref;
    const key = { restore_id: restoreId, source_table, record_id };
    const link = await findRow<{ outcome: LinkOutcome; validation_version: number }>(db, 'restore_links_v1', key);
    // A verdict counts only if it was given under the current rules and for this very place in the
    // pack.
    const isOfRecord =
      link?.validation_version === RESTORE_LINK_VALIDATION_VERSION && agreeIn(link, ref, ['pack_id', 'record_offset']);
    demand(isOfRecord && link.outcome !== 'review', INVALID);
    const isGone = link.outcome === 'tombstones';
    // Deletion and tombstone must agree, with one exception: the link stage also marks sessions
    // without a visit as tombstones, though their records are not deleted.
    demand(deleted === isGone || (isGone && source_table === 'sessions'), INVALID);
    return !isGone;
  }

  // Judges the stored evidence afresh and demands the outcome that the receipt was filed under, so
  // a receipt that no longer fits its operation stops the import instead of shaping a row.
  async function judgeOperation({ ref, row, deleted }: RestoreRecord) {
    const key = { restore_id: restoreId, outbox_id: ref.record_id };
    const receipt = await findRow<{ outcome: ReceiptOutcome; evidence_json: string }>(db, 'restore_receipts_v1', key);
    demand(receipt && agreeIn(receipt, ref, ['pack_id', 'record_offset']), INVALID);
    const operation = capturedReceiptOperation(row, scope);
    const verdict = restoredReceiptVerdict(row, deleted, storedEvidence(operation, receipt.evidence_json));
    demand(verdict.outcome !== 'review' && verdict.outcome === receipt.outcome, INVALID);
    return verdict;
  }

  // Tallies a visit's operations through their links. The left join keeps operations without a
  // receipt, and `IS NULL` is needed for them: `NOT IN` alone yields NULL there, which `sum`
  // skips, and the operation would pass for settled. `ifnull` turns the sum over no rows into 0.
  async function countOperations({ ref, row }: RestoreRecord): Promise<VisitOperations> {
    const counted = await db.first<VisitOperations>(
      `SELECT count(*) AS total, min(link.server_entry_id) AS serverEntryId,
          ifnull(sum(receipt.outcome IS NULL OR receipt.outcome NOT IN (${sqlList(RECEIPT_OUTCOMES.settled)})), 0) AS unresolved,
          ifnull(sum(receipt.outcome = 'resolved_by_review'), 0) AS resolved
        FROM restore_links_v1 AS link LEFT JOIN restore_receipts_v1 AS receipt
          ON receipt.restore_id = link.restore_id AND receipt.outbox_id = link.record_id
        WHERE link.restore_id = ? AND link.source_table = 'outbox_v2' AND link.entry_id = ?`,
      [restoreId, ref.record_id],
    );
    // A visit without operations is accepted only if its row already names the server's entry.
    demand(counted && (counted.total > 0 || row.server_entry_id), INVALID);
    return counted;
  }

  // Returns null for a deleted record. An operation is judged before that, so even a deleted one
  // needs a receipt that agrees.
  async function columnsOf(record: RestoreRecord, now: number): Promise<Record<string, SqlValue> | null> {
    const { row, deleted } = record;
    const table = record.ref.source_table;
    const verdict = table === 'outbox_v2' ? await judgeOperation(record) : null;
    if (deleted) return null;
    if (verdict) return operationColumns(row, verdict);
    if (table === 'sessions') return sessionColumns(row);
    if (table === 'time_entries_v2') return visitColumns(row, await countOperations(record));
    return claimColumns(row, scope, now);
  }

  return runAtomicTransaction(db, 'restore_inactive_ledger_copy', async () => {
    const links = await context.requireReady();
    const now = context.now();
    demand(links.phase === 'checked', 'recovery_restore_links_incomplete');
    demand(links.review === 0, 'recovery_restore_links_need_review');
    demand(isPositive(now), INVALID);
    const { job, counts, total } = await jobs.open(links, now);
    // A finished job is reported again without copying, so a repeated call does no harm to the
    // counts.
    if (job.phase === 'copied') {
      current();
      return toProgress(job);
    }

    const reader = createRestoreRecordReader(db, scope, digest);
    let taken = 0;
    let takenBytes = 0;
    for (let source = RECOVERY_EXPORT_SOURCES[job.source_index]; source && taken < RECORDS_PER_STEP; ) {
      // Takes the next id after the last one handled; the empty `after_id` starts a table from its
      // first record.
      const ref = await db.first<RestoreRecordRef>(
        `SELECT * FROM restore_record_refs_v1 WHERE restore_id = ? AND source_table = ? AND record_id > ?
          ORDER BY record_id LIMIT 1`,
        [restoreId, source.table, job.after_id],
      );
      // The table is exhausted. `after_id` is reset because the next table's ids may sort before
      // the last one here. Moving on does not count towards the ten records.
      if (!ref) {
        job.source_index += 1;
        job.after_id = '';
        source = RECOVERY_EXPORT_SOURCES[job.source_index];
        continue;
      }
      current();
      const record = await reader.read(ref);
      const bytes = utf8Bytes(JSON.stringify(record.row));
      // The first record is taken whatever its size, or one of 2 MiB would block every step. A
      // later one that does not fit is left unrecorded and read again next time.
      if (taken > 0 && takenBytes + bytes > BYTES_PER_STEP) break;
      const isOfLedger = await requireLink(record);
      const columns = await columnsOf(record, now);
      if (columns && isOfLedger) {
        // Space is charged before the write: a row of 1000 bytes costs 3 × 5096 + 8192 = 23480.
        await charge(3 * (bytes + 4096) + 8192);
        current();
        // Only the source's listed columns go in, with null for those that the record lacks. In
        // the insert the overrides follow the exported values and so win over them.
        const exported = Object.fromEntries(source.columns.map((column) => [column, record.row[column] ?? null]));
        await insertRow(db, source.table, { ...exported, ...columns, updated_at: now });
        job.copied += 1;
        counts[job.source_index]! += 1;
      } else {
        job.tombstones += 1;
      }
      job.after_id = ref.record_id;
      job.processed += 1;
      taken += 1;
      takenBytes += bytes;
    }
    // Reached once the walk has run past the last source. If the tenth record was also the last,
    // the phase stays `copying` until another call finds the tables empty.
    if (job.source_index === RECOVERY_EXPORT_SOURCES.length) {
      demand(job.processed === total, INVALID);
      job.phase = 'copied';
    }
    await jobs.save(job, counts);
    current();
    return toProgress(job);
  });
}
