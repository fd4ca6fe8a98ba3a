/*
 * Keeps the single job row that says how far the candidate ledger is built, and proves that row
 * against the database whenever it is opened. Opening counts the staged records, finds the job or
 * creates it along with the inactive schema, checks its numbers, and compares the candidate's
 * tables with them. The importer then changes the job and counts in memory and hands both back to
 * `save`. Without that call the next `open` would find more rows than the job admits.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { findRow, insertRow, updateRow } from '@/database/sql';
import {
  agreeIn,
  demand,
  importInteger,
  importScopeJson,
  NATIVE_OUTBOX_TABLE,
  parsedOrNothing,
  type RestoreScope,
} from '@/services/recovery/formats';
import { createInactiveLedgerSchema, nativeMaterializedRowCounts } from '../staging/candidateLedger';
import { isRowCounts, type LinkJob, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { CandidateRowCounts, RestoreLedgerProgress, RestoreStageContext } from '../types';
import { LEDGER_INVALID as INVALID } from './candidateRows';

/**
 * Charged once, before the candidate's tables are created.
 */
const CANDIDATE_CHARGE = 1_048_576;
const JOBS = 'restore_ledger_job_v1';
const IMPORT_VERSION = 1;
/**
 * A fixed key, so that the table holds one job whatever the restore; the scope is compared
 * separately.
 */
const KEY = { id: 1 };
/**
 * One counter for each export source, in the order of `RECOVERY_EXPORT_SOURCES`.
 */
const NOTHING_COPIED: CandidateRowCounts = [0, 0, 0, 0];

export type LedgerJob = {
  identity_json: string;
  phase: RestoreLedgerProgress['phase'];
  /** The place in `RECOVERY_EXPORT_SOURCES` that has been reached. */
  source_index: number;
  /**
   * The last record handled in the current source, empty at the start of one.
   */
  after_id: string;
  /**
   * Equals `copied` plus `tombstones` at each save.
   */
  processed: number;
  copied: number;
  tombstones: number;
  nativeRecords: number;
  /**
   * Taken over from the link job, as is `interruption`; both must still agree with it whenever the
   * job is opened.
   */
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
  /**
   * Records of the native outbox, counted apart because the importer does not walk them.
   */
  native: number;
}

/** How far the candidate is built. The file has room for one. */
export function createLedgerJobs(
  db: SqliteConnection,
  scope: RestoreScope,
  { charge, current }: Pick<RestoreStageContext, 'charge' | 'current'>,
) {
  const { restoreId } = scope;

  // Counts staged records by table. The inner LIMIT bounds the work.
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
    // A record of an unknown table shows up here: with 7 records in the sources and 2 native ones,
    // `all` must be 9, and the link stage must have processed 9 as well.
    demand(total + native === all && all <= MOST_RESTORE_RECORDS && all === links.processed, INVALID);
    return { bySource, total, native };
  }

  // Returns the stored job if it is of the same scope. Another scope's job is refused rather than
  // replaced, since its rows may already fill the candidate.
  async function findOrBegin(links: LinkJob, { native }: Expected, now: number): Promise<LedgerJob> {
    const identity_json = importScopeJson(scope);
    const stored = await findRow<LedgerJob>(db, JOBS, KEY);
    demand(!stored || stored.identity_json === identity_json, 'recovery_restore_candidate_exists');
    if (stored) return stored;
    // The charge comes before the schema, so a refusal leaves nothing created.
    await charge(CANDIDATE_CHARGE);
    current();
    await createInactiveLedgerSchema(db, now);
    const job: LedgerJob = {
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
  async function requireRows(job: LedgerJob, counts: CandidateRowCounts, { bySource }: Expected): Promise<void> {
    const added = await nativeMaterializedRowCounts(db, restoreId);
    // Rows materialized from native records may appear only after the copy is finished.
    demand(job.phase === 'copied' || sumOf(added) === 0, INVALID);
    for (const [index, { table }] of RECOVERY_EXPORT_SOURCES.entries()) {
      const row = await db.first<{ found: number }>(
        `SELECT count(*) AS found FROM (SELECT 1 FROM ${table} LIMIT ${MOST_COUNTED_ROWS})`,
      );
      // With 5 rows copied and 1 added from native records the table must hold 6, and the 5 may
      // not exceed what was staged for that source.
      demand(row?.found === counts[index]! + added[index]! && counts[index]! <= bySource[index]!, INVALID);
    }
  }

  return {
    /** The job with its counts, once all that it says of the file has proved true. */
    async open(links: LinkJob, now: number) {
      const expected = await countRecords(links);
      const job = await findOrBegin(links, expected, now);
      const counts = parsedOrNothing(job.copied_counts_json);
      // The shape of the counts is checked first because `isSound` adds them up. Text that is no
      // valid count list ends here.
      demand(isRowCounts(counts) && isSound(job, counts, expected, links), INVALID);
      await requireRows(job, counts, expected);
      return { job, counts, total: expected.total };
    },

    // The counts are passed separately and serialized last, replacing the older JSON that the job
    // object still carries.
    save: (job: LedgerJob, counts: CandidateRowCounts) =>
      updateRow(db, JOBS, KEY, { ...job, copied_counts_json: JSON.stringify(counts) }),
  };
}

/**
 * Leaves out the identity, position and versions, which matter only to the stored job.
 */
export function toProgress(job: LedgerJob): RestoreLedgerProgress {
  const { phase, processed, copied, tombstones, nativeRecords, nativePending, interruption } = job;
  return { phase, processed, copied, tombstones, nativeRecords, nativePending, interruption };
}

/**
 * Ties the numbers to each other: counts by source add up to `copied`, and the phase is `copied`
 * exactly when the position is past the last source. A job still `copying` may have processed
 * everything; a `copied` one must have.
 */
function isSound(job: LedgerJob, counts: CandidateRowCounts, { total, native }: Expected, links: LinkJob): boolean {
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
