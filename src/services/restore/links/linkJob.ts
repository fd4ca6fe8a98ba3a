/*
 * Keeps the job row of the link walk: its position, its phase and a counter for each outcome.
 * Opening first confirms the number of staged records, then reads the job and compares its
 * counters with the links stored so far. A missing job is begun, and one of the first version is
 * started over while its links stay to be rewritten one by one. The caller advances the job in
 * memory and must save it in the same transaction as the links, or the next opening refuses it.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow, insertRow, updateRow } from '@/database/sql';
import { demand, importInteger, type RestoreScope } from '@/services/recovery/formats';
import { countOf, LINK_OUTCOMES, type LinkJob, RESTORE_LINK_VALIDATION_VERSION, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { LinkOutcome, RestoreLinkProgress, RestoreStageContext } from '../types';
import { LINK_STATE_INVALID as INVALID } from './linkedRecords';

export const LINKS = 'restore_links_v1';
/**
 * The unit charged for writing one link or one job row.
 */
export const ROW_CHARGE = 4096;
const JOBS = 'restore_link_jobs_v1';
/** Of verdicts that have to be given anew. */
export const FIRST_VERSION = 1;
/**
 * Serves both as the counters of a new job and as the list of outcomes that a stored link may
 * have.
 */
const NO_OUTCOMES = { valid: 0, review: 0, interruption: 0, nativePending: 0, tombstones: 0 };

/** How far the links are judged, and how often each way. */
export function createLinkJobs(
  db: SqliteConnection,
  scope: RestoreScope,
  { charge, requireReady }: Pick<RestoreStageContext<number>, 'charge' | 'requireReady'>,
) {
  const key = { restore_id: scope.restoreId };

  // The total that the previous stage reports must match the staged records found, within the
  // limit for one restore.
  async function requireTotal(): Promise<number> {
    const total = await requireReady();
    const found = await db.first<{ refs: number }>(
      `SELECT count(*) AS refs FROM
        (SELECT 1 FROM restore_record_refs_v1 WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})`,
      [scope.restoreId],
    );
    demand(importInteger(total) && total <= MOST_RESTORE_RECORDS && found?.refs === total, INVALID);
    return total;
  }

  /** From the first record, under the rules of today. */
  function startOf(total: number): LinkJob {
    const validation_version = RESTORE_LINK_VALIDATION_VERSION;
    // With no records there is nothing to walk, and `isSound` expects `checked` once `processed`
    // equals the total, here 0 and 0.
    const phase = total === 0 ? 'checked' : 'checking';
    return { phase, after_table: '', after_id: '', processed: 0, ...NO_OUTCOMES, validation_version };
  }

  async function readJob(total: number): Promise<LinkJob> {
    const counted = await db.all<{ outcome: LinkOutcome; validation_version: number; found: number }>(
      `SELECT outcome, validation_version, count(*) AS found FROM
        (SELECT outcome, validation_version FROM ${LINKS} WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})
        GROUP BY outcome, validation_version`,
      [scope.restoreId],
    );
    const job = await findRow<LinkJob>(db, JOBS, key);
    if (!job) {
      // Links without a job would have no counters to vouch for them.
      demand(counted.length === 0, INVALID);
      await charge(ROW_CHARGE);
      const begun = startOf(total);
      await insertRow(db, JOBS, { ...key, ...begun });
      return begun;
    }
    const { validation_version: version } = job;
    // Besides the job's own version only the first is allowed, for links still waiting to be
    // judged anew.
    const isKnownVersion = (one: number) => one === FIRST_VERSION || one === version;
    const areSound = counted.every((row) => isKnownVersion(row.validation_version) && row.outcome in NO_OUTCOMES);
    const isCovered = sumOf(counted.map(({ found }) => found)) <= total;
    demand(isSound(job, total) && areSound && isCovered, INVALID);
    // Only the job row is rewritten here, hence no charge for new rows. The walk then meets the
    // old links from the first record on.
    if (version === FIRST_VERSION) {
      // Its counters cover what an interrupted walk had judged anew, and its rows all that there is.
      await charge(0, ROW_CHARGE);
      const again = startOf(total);
      await updateRow(db, JOBS, key, { ...again });
      return again;
    }
    const judged = counted.filter((row) => row.validation_version === version);
    // Old links are left out of the comparison, because the counters cover only what was judged
    // under the job's version.
    demand(
      LINK_OUTCOMES.every((outcome) => countOf(judged, outcome) === job[outcome]),
      INVALID,
    );
    // Old links may lie ahead of the position but not behind it. With the job at `('sessions',
    // 's4')`, an old link of `s7` is still to come, while one of `s2` means that the walk passed
    // it without judging it.
    const hasStale = counted.some((row) => row.validation_version === FIRST_VERSION);
    const passed =
      hasStale &&
      (await db.first(
        `SELECT 1 FROM ${LINKS} WHERE restore_id = ? AND validation_version = ? AND (source_table, record_id) <= (?, ?)
        LIMIT 1`,
        [scope.restoreId, FIRST_VERSION, job.after_table, job.after_id],
      ));
    demand(!passed, INVALID);
    return job;
  }

  return {
    async open() {
      const total = await requireTotal();
      return { job: await readJob(total), total };
    },
    save: (job: LinkJob) => updateRow(db, JOBS, key, job),
  };
}

/**
 * Leaves out the position and the version, which only the stored job needs.
 */
export function toProgress(job: LinkJob): RestoreLinkProgress {
  const { phase, processed, valid, review, interruption, nativePending, tombstones } = job;
  return { phase, processed, valid, review, interruption, nativePending, tombstones };
}

/**
 * Each processed record has exactly one outcome, so the counters add up to `processed`. The phase
 * must match as well: of 12 records, 12 processed means `checked`, and 11 means `checking`.
 */
function isSound(job: LinkJob, total: number): boolean {
  const { phase, processed, validation_version: version } = job;
  const counts = LINK_OUTCOMES.map((outcome) => job[outcome]);
  return (
    (version === FIRST_VERSION || version === RESTORE_LINK_VALIDATION_VERSION) &&
    (phase === 'checking' || phase === 'checked') &&
    [processed, ...counts].every(importInteger) &&
    sumOf(counts) === processed &&
    processed <= total &&
    (phase === 'checked') === (processed === total) &&
    typeof job.after_table === 'string' &&
    typeof job.after_id === 'string'
  );
}
