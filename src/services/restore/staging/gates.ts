/*
 * Decides whether a stage may run by reading what the stages before it wrote into their job rows.
 * Most gates build on one another: the download, the index, the receipts, the links, the copied
 * ledger and the native identities, each passing on a number that the next compares with its own.
 * Two more look at the candidate as a whole, one before the native records are materialized and
 * one after. A gate fails with the code of the stage that is unfinished, so callers need no
 * knowledge of the tables.
 */
import { findRow } from '@/database/sql';
import { demand, importInteger, importScopeJson, type RestoreScope } from '@/services/recovery/formats';
import type { CandidateReady, CandidateRowCounts, LinkOutcome } from '../types';
import { nativeMaterializedRowCounts } from './candidateLedger';
import type { StagingJobs } from './jobs';
import { MOST_COUNTED_ROWS } from './limits';

/** The rules by which links are judged. Verdicts of other versions are due again. */
export const RESTORE_LINK_VALIDATION_VERSION = 2;

/** What the stages after the transfer charge for an operation, and for a native record that the ledger lacks. */
const OPERATION_ROOM = 40_960;
const NATIVE_RECORD_ROOM = 65_536;
/** What the activation asks for. */
const LEDGER_ROOM = 2_097_152;
/**
 * Room for one row of the ledger copy. It counts towards free space, and is not charged as such.
 */
const ROW_ROOM = 16_384;

const INDEX = 'recovery_restore_index_incomplete';
const RECEIPTS = 'recovery_restore_receipt_incomplete';
const LINKS = 'recovery_restore_links_incomplete';
const LEDGER = 'recovery_restore_ledger_incomplete';
const IDENTITIES = 'recovery_restore_native_identity_incomplete';
const CANDIDATE = 'recovery_restore_candidate_incomplete';

/**
 * These are also the columns of the link job. Their sum must equal the records processed, so an
 * outcome that is left out here would make a sound job fail.
 */
export const LINK_OUTCOMES: readonly LinkOutcome[] = ['valid', 'review', 'interruption', 'nativePending', 'tombstones'];

export type LinkJob = Record<LinkOutcome, number> & {
  phase: 'checking' | 'checked';
  after_table: string;
  after_id: string;
  processed: number;
  validation_version: number;
};

/**
 * Its table holds one row for the whole staging file, not one for each restore.
 */
interface LedgerJob {
  identity_json: string;
  phase: string;
  import_version: number;
  nativeRecords: number;
  copied_counts_json: string;
}

interface NativeJob {
  phase: string;
  processed: number;
  available: number;
  missing: number;
  review: number;
  discovery_version: number;
}

interface MaterializationJob {
  phase: string;
  version: number;
  total: number;
  planned: number;
  boundary_json: string;
}

/** Each answers what its stage needs to know of the stages before it, or fails while one of them is unfinished. */
export function createStageGates(jobs: StagingJobs) {
  const { db, current } = jobs;

  // Null for a stage that has not begun, which the gates refuse just like an unfinished one.
  const findStage = <Row>(table: string, { restoreId }: RestoreScope) =>
    findRow<Row>(db, table, { restore_id: restoreId });

  async function requireDownloaded(scope: RestoreScope): Promise<number> {
    const job = await jobs.require(scope);
    demand(job.phase === 'downloaded', 'recovery_restore_download_incomplete');
    return job.pack_count;
  }

  async function requireIndexed(scope: RestoreScope): Promise<number> {
    const { phase } = await jobs.require(scope);
    const index = await findStage<{ phase: string; index_version: number; record_count: number }>(
      'restore_index_jobs_v1',
      scope,
    );
    // Both are asked: an index is worth nothing unless the restore it belongs to is fully
    // downloaded.
    demand(phase === 'downloaded' && index?.phase === 'indexed' && index.index_version === 1, INDEX);
    demand(importInteger(index.record_count), INDEX);
    return index.record_count;
  }

  /** The number of records whose links are to be checked. */
  async function requireReceipts(scope: RestoreScope): Promise<number> {
    const recordCount = await requireIndexed(scope);
    const receipts = await findStage<{ phase: string }>('restore_receipt_jobs_v1', scope);
    demand(receipts?.phase === 'checked', RECEIPTS);
    return recordCount;
  }

  // Records left for review do not fail here. The count is handed on, and the callers that need it
  // to be zero demand that themselves.
  async function requireLedgerLinks(scope: RestoreScope): Promise<LinkJob> {
    const recordCount = await requireReceipts(scope);
    const links = await findStage<LinkJob>('restore_link_jobs_v1', scope);
    demand(links?.phase === 'checked' && links.validation_version === RESTORE_LINK_VALIDATION_VERSION, LINKS);
    // Ties the verdicts to the present index: if that counts other records than were judged, the
    // links are incomplete.
    demand(links.processed === recordCount, LINKS);
    const counts = LINK_OUTCOMES.map((outcome) => links[outcome]);
    // Each record has exactly one outcome. Of 10 records, 7 valid, 1 in review and 2 interruptions
    // add up; 9 or 11 in all would mean a damaged job.
    demand(counts.every(importInteger) && sumOf(counts) === links.processed, 'recovery_restore_link_state_invalid');
    current();
    return links;
  }

  /** The copied ledger of this very restore, or null. */
  async function findCopiedLedger(scope: RestoreScope): Promise<LedgerJob | null> {
    // The row may belong to another restore, so the identity is compared. A foreign or unfinished
    // ledger then reads as null, and the caller chooses the error.
    const ledger = await db.first<LedgerJob>('SELECT * FROM restore_ledger_job_v1 WHERE id = 1');
    const isCopied = ledger?.phase === 'copied' && ledger.identity_json === importScopeJson(scope);
    return isCopied && ledger.import_version === 1 ? ledger : null;
  }

  async function requireLedger(scope: RestoreScope): Promise<number> {
    const { review } = await requireLedgerLinks(scope);
    const ledger = await findCopiedLedger(scope);
    demand(review === 0 && ledger, LEDGER);
    return ledger.nativeRecords;
  }

  async function requireNativeIdentities(scope: RestoreScope): Promise<number> {
    const nativeRecords = await requireLedger(scope);
    const native = await findStage<NativeJob>('restore_native_jobs_v1', scope);
    const isChecked = native?.phase === 'checked' && native.discovery_version === 1;
    // Each native record that the copy counted must have been looked at, not merely the stage
    // marked as checked.
    demand(isChecked && native.processed === nativeRecords, IDENTITIES);
    return nativeRecords;
  }

  /** The candidate is whole, and nothing in it was left to be judged. */
  async function requireCandidateReady(scope: RestoreScope): Promise<CandidateReady> {
    const { review } = await requireLedgerLinks(scope);
    const ledger = await findCopiedLedger(scope);
    const native = await findStage<MaterializationJob>('restore_native_materialization_jobs_v1', scope);
    demand(review === 0 && ledger && native?.phase === 'materialized' && native.version === 1, CANDIDATE);
    // Three counts have to agree: the native records of the copied ledger, those the
    // materialization set out with, and those it planned.
    demand(native.total === ledger.nativeRecords && native.planned === native.total, CANDIDATE);
    // The inner limit bounds the work: beyond the most that a restore takes, the total stays at
    // 32,769. Over no rows the sum is null, which passes below as nothing open, so a restore
    // without native records is ready with a total of 0.
    const rows = await db.first<{ total: number; open: number | null }>(
      `SELECT count(*) AS total, sum(outcome IN ('queued', 'review')) AS open FROM
        (SELECT outcome FROM restore_native_materializations_v1 WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})`,
      [scope.restoreId],
    );
    demand(rows?.total === native.total && !rows.open, CANDIDATE);
    const copied: unknown = JSON.parse(ledger.copied_counts_json);
    demand(isRowCounts(copied), CANDIDATE);
    const added = await nativeMaterializedRowCounts(db, scope.restoreId);
    // Adds what was copied and what was materialized, place by place: [3, 5, 2, 1] and [1, 1, 0,
    // 1] give [4, 6, 2, 2]. The third place is the number of outboxes, here 2.
    const counts = copied.map((count, index) => count + added[index]!) as CandidateRowCounts;
    current();
    return { counts, outboxes: counts[2], nativeBoundary: native.boundary_json };
  }

  /**
   * Before the transfer: all that can be known without it is known, nothing waits for a person, and there is room for
   * all that is still to be written. Afterwards no phone could record until the worker had freed some.
   */
  async function requirePrepared(scope: RestoreScope): Promise<void> {
    const { review } = await requireLedgerLinks(scope);
    const ledger = await findCopiedLedger(scope);
    const native = await findStage<NativeJob>('restore_native_jobs_v1', scope);
    demand(review === 0 && ledger && native?.phase === 'checked' && native.review === 0, CANDIDATE);
    // Once the materialization has a job, its boundary is fixed, and this preparation can no
    // longer be made for it.
    const begun = await findStage('restore_native_materialization_jobs_v1', scope);
    demand(!begun, 'recovery_restore_native_boundary_changed');
    const copied: unknown = JSON.parse(ledger.copied_counts_json);
    demand(isRowCounts(copied), CANDIDATE);
    // Available records need room as well as missing ones, for neither is in the copied ledger
    // yet.
    const unrecorded = native.available + native.missing;
    // With 10 operations and 2 unrecorded records the charges are 409,600 + 131,072 = 540,672. If
    // 40 rows were copied, the copy takes 2,097,152 + 16,384 × 44 = 2,818,048.
    const charges = OPERATION_ROOM * copied[2] + NATIVE_RECORD_ROOM * unrecorded;
    const copy = LEDGER_ROOM + ROW_ROOM * (sumOf(copied) + 2 * unrecorded);
    // Only the charges count against the limit of the staging file. What the copy needs beyond
    // them, 2,277,376 in that example, is asked of the free space alone. Nothing is charged yet.
    await jobs.capacity(charges, Math.max(0, copy - charges));
  }

  return {
    requireDownloaded,
    requireIndexed,
    requireReceipts,
    requireLedgerLinks,
    requireLedger,
    requireNativeIdentities,
    requireCandidateReady,
    requirePrepared,
  };
}

/**
 * Guards counts that come out of stored JSON, since the callers read them by position.
 */
export function isRowCounts(value: unknown): value is CandidateRowCounts {
  return Array.isArray(value) && value.length === 4 && value.every(importInteger);
}

/** Out of rows that are counted by their outcome. */
export const countOf = <Outcome>(groups: readonly { outcome: Outcome; found: number }[], wanted: Outcome) =>
  groups.find(({ outcome }) => outcome === wanted)?.found ?? 0;

export const sumOf = (counts: readonly number[]) => counts.reduce((sum, count) => sum + count, 0);
