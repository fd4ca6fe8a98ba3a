import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow } from '@/database/mobileAgentV1/sql';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { capturedReceiptOperation, restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import {
  agreeIn,
  demand,
  importInteger,
  importScopeJson,
  isPositive,
  NATIVE_OUTBOX_TABLE,
  parsedOrNothing,
  type RestoreScope,
  utf8Bytes,
} from '@/services/recovery/formats';
import { storedEvidence } from '../receipts/capturedReceipt';
import { createRestoreRecordReader } from '../records/recordReader';
import { createInactiveLedgerSchema, nativeMaterializedRowCounts } from '../staging/candidateLedger';
import { isRowCounts, type LinkJob, RESTORE_LINK_VALIDATION_VERSION, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type {
  CandidateRowCounts,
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

const RECORDS_PER_STEP = 10;
const BYTES_PER_STEP = 1_048_576;
const CANDIDATE_CHARGE = 1_048_576;
const JOBS = 'restore_ledger_job_v1';
const IMPORT_VERSION = 1;
const KEY = { id: 1 };
const NOTHING_COPIED: CandidateRowCounts = [0, 0, 0, 0];

type Job = {
  identity_json: string;
  phase: RestoreLedgerProgress['phase'];
  /** The place in `RECOVERY_EXPORT_SOURCES` that has been reached. */
  source_index: number;
  after_id: string;
  processed: number;
  copied: number;
  tombstones: number;
  nativeRecords: number;
  nativePending: number;
  interruption: number;
  copied_counts_json: string;
  ledger_schema: number;
  import_version: number;
};

/** How many records the copy has, by the table that they go to. */
interface Expected {
  bySource: number[];
  total: number;
  native: number;
}

/** Builds the candidate ledger beside the staging tables, out of the records whose links were found sound. */
export function importRestoreLedger(
  db: SqliteConnection,
  scope: RestoreScope,
  context: RestoreStageContext<LinkJob>,
): Promise<RestoreLedgerProgress> {
  const { restoreId } = scope;
  const { charge, current, digest } = context;

  async function countRecords(links: LinkJob): Promise<Expected> {
    const groups = await db.all<{ source_table: string; found: number }>(
      `SELECT source_table, count(*) AS found FROM
        (SELECT source_table FROM restore_record_refs_v1 WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})
        GROUP BY source_table`,
      [restoreId],
    );
    const countOf = (name: string) => groups.find(({ source_table }) => source_table === name)?.found ?? 0;
    const bySource = RECOVERY_EXPORT_SOURCES.map(({ table }) => countOf(table));
    const [total, native] = [sumOf(bySource), countOf(NATIVE_OUTBOX_TABLE)];
    const all = sumOf(groups.map(({ found }) => found));
    demand(total + native === all && all <= MOST_RESTORE_RECORDS && all === links.processed, INVALID);
    return { bySource, total, native };
  }

  async function readJob(links: LinkJob, { native }: Expected, now: number): Promise<Job> {
    const identity_json = importScopeJson(scope);
    const stored = await findRow<Job>(db, JOBS, KEY);
    demand(!stored || stored.identity_json === identity_json, 'recovery_restore_candidate_exists');
    if (stored) return stored;
    await charge(CANDIDATE_CHARGE);
    current();
    await createInactiveLedgerSchema(db, now);
    const job: Job = {
      identity_json,
      phase: 'copying',
      source_index: 0,
      after_id: '',
      processed: 0,
      copied: 0,
      tombstones: 0,
      nativeRecords: native,
      nativePending: links.nativePending,
      interruption: links.interruption,
      copied_counts_json: JSON.stringify(NOTHING_COPIED),
      ledger_schema: OFFLINE_V2_SCHEMA_VERSION,
      import_version: IMPORT_VERSION,
    };
    await insertRow(db, JOBS, { ...KEY, ...job });
    return job;
  }

  /** Nobody else may have written into the candidate. */
  async function requireRows(job: Job, counts: CandidateRowCounts, { bySource }: Expected): Promise<void> {
    const added = await nativeMaterializedRowCounts(db, restoreId);
    demand(job.phase === 'copied' || sumOf(added) === 0, INVALID);
    for (const [index, { table }] of RECOVERY_EXPORT_SOURCES.entries()) {
      const row = await db.first<{ found: number }>(
        `SELECT count(*) AS found FROM (SELECT 1 FROM ${table} LIMIT ${MOST_COUNTED_ROWS})`,
      );
      demand(row?.found === counts[index]! + added[index]! && counts[index]! <= bySource[index]!, INVALID);
    }
  }

  async function requireLink({ ref, deleted }: RestoreRecord): Promise<void> {
    const { source_table, record_id } = ref;
    const key = { restore_id: restoreId, source_table, record_id };
    const link = await findRow<{ outcome: LinkOutcome; validation_version: number }>(db, 'restore_links_v1', key);
    const isOfRecord =
      link?.validation_version === RESTORE_LINK_VALIDATION_VERSION && agreeIn(link, ref, ['pack_id', 'record_offset']);
    demand(isOfRecord && link.outcome !== 'review' && deleted === (link.outcome === 'tombstones'), INVALID);
  }

  async function judgeOperation({ ref, row, deleted }: RestoreRecord) {
    const key = { restore_id: restoreId, outbox_id: ref.record_id };
    const receipt = await findRow<{ outcome: ReceiptOutcome; evidence_json: string }>(db, 'restore_receipts_v1', key);
    demand(receipt && agreeIn(receipt, ref, ['pack_id', 'record_offset']), INVALID);
    const operation = capturedReceiptOperation(row, scope);
    const verdict = restoredReceiptVerdict(row, deleted, storedEvidence(operation, receipt.evidence_json));
    demand(verdict.outcome !== 'review' && verdict.outcome === receipt.outcome, INVALID);
    return verdict;
  }

  async function countOperations({ ref, row }: RestoreRecord): Promise<VisitOperations> {
    const counted = await db.first<VisitOperations>(
      `SELECT count(*) AS total, min(link.server_entry_id) AS serverEntryId,
          ifnull(sum(receipt.outcome IS NULL OR receipt.outcome NOT IN ('accepted', 'resolved_by_review')), 0) AS unresolved,
          ifnull(sum(receipt.outcome = 'resolved_by_review'), 0) AS resolved
        FROM restore_links_v1 AS link LEFT JOIN restore_receipts_v1 AS receipt
          ON receipt.restore_id = link.restore_id AND receipt.outbox_id = link.record_id
        WHERE link.restore_id = ? AND link.source_table = 'outbox_v2' AND link.entry_id = ?`,
      [restoreId, ref.record_id],
    );
    demand(counted && (counted.total > 0 || row.server_entry_id), INVALID);
    return counted;
  }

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
    const expected = await countRecords(links);
    const job = await readJob(links, expected, now);
    const counts = parsedOrNothing(job.copied_counts_json);
    demand(isRowCounts(counts) && isSound(job, counts, expected, links), INVALID);
    await requireRows(job, counts, expected);
    if (job.phase === 'copied') {
      current();
      return toProgress(job);
    }

    const reader = createRestoreRecordReader(db, scope, digest);
    let taken = 0;
    let takenBytes = 0;
    for (let source = RECOVERY_EXPORT_SOURCES[job.source_index]; source && taken < RECORDS_PER_STEP; ) {
      const ref = await db.first<RestoreRecordRef>(
        `SELECT * FROM restore_record_refs_v1 WHERE restore_id = ? AND source_table = ? AND record_id > ?
          ORDER BY record_id LIMIT 1`,
        [restoreId, source.table, job.after_id],
      );
      if (!ref) {
        job.source_index += 1;
        job.after_id = '';
        source = RECOVERY_EXPORT_SOURCES[job.source_index];
        continue;
      }
      current();
      const record = await reader.read(ref);
      const bytes = utf8Bytes(JSON.stringify(record.row));
      if (taken > 0 && takenBytes + bytes > BYTES_PER_STEP) break;
      await requireLink(record);
      const columns = await columnsOf(record, now);
      if (columns) {
        await charge(3 * (bytes + 4096) + 8192);
        current();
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
    if (job.source_index === RECOVERY_EXPORT_SOURCES.length) {
      demand(job.processed === expected.total, INVALID);
      job.phase = 'copied';
    }
    await updateRow(db, JOBS, KEY, { ...job, copied_counts_json: JSON.stringify(counts) });
    current();
    return toProgress(job);
  });
}

function toProgress(job: Job): RestoreLedgerProgress {
  const { phase, processed, copied, tombstones, nativeRecords, nativePending, interruption } = job;
  return { phase, processed, copied, tombstones, nativeRecords, nativePending, interruption };
}

function isSound(job: Job, counts: CandidateRowCounts, { total, native }: Expected, links: LinkJob): boolean {
  const { phase, source_index, processed, copied, tombstones } = job;
  return (
    [source_index, processed, copied, tombstones].every(importInteger) &&
    source_index <= RECOVERY_EXPORT_SOURCES.length &&
    typeof job.after_id === 'string' &&
    job.ledger_schema === OFFLINE_V2_SCHEMA_VERSION &&
    job.import_version === IMPORT_VERSION &&
    job.nativeRecords === native &&
    agreeIn(job, links, ['nativePending', 'interruption']) &&
    copied + tombstones === processed &&
    processed <= total &&
    sumOf(counts) === copied &&
    (phase === 'copying' || phase === 'copied') &&
    (phase === 'copied') === (source_index === RECOVERY_EXPORT_SOURCES.length) &&
    (phase === 'copying' || processed === total)
  );
}
