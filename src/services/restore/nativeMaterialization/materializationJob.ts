/*
 * Keeps the state of one restore's materialization: a single job row with phase, cursor and round,
 * and one outcome row for each planned record. Reading creates the job when there is none and
 * checks it against the current records and transfer boundary. Progress is not stored but counted
 * from the outcome rows, then compared with the job and the ledger. Callers read the job, change
 * it in memory, save it and ask for progress, all in one transaction.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow, insertRow, updateRow } from '@/database/sql';
import { demand, importInteger, type RestoreScope } from '@/services/recovery/formats';
import { countOf, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { NativeMaterializationProgress, TransferStageContext } from '../types';
import { countNativeRecords, JOB_CHARGE, RECORDS_PER_STEP } from './nativeRecords';

export const MATERIALIZATION_STATE = 'recovery_restore_native_materialization_state';
export const MATERIALIZATIONS = 'restore_native_materializations_v1';
const JOBS = 'restore_native_materialization_jobs_v1';
/**
 * Progress adds up these five, so a stored outcome outside the list makes the sum fall short of
 * planned and fails the step.
 */
const OUTCOMES = ['queued', 'materialized', 'review', 'represented', 'tombstones'] as const;

export type MaterializationOutcome = (typeof OUTCOMES)[number];

export interface MaterializationJob {
  phase: NativeMaterializationProgress['phase'];
  /**
   * The record_id planned last, or empty before the first. The next selection starts right after
   * it.
   */
  after_id: string;
  planned: number;
  total: number;
  revision: number;
  /** Records that had to wait are tried again in the next round. */
  round: number;
  /**
   * How many records were queued when the round began; the end of planning sets it for the first
   * round.
   */
  round_start: number;
  /** A whole round brought nothing: what is left will never come. */
  stalled: number;
  version: number;
  /**
   * Taken from the scope's revision and the transfer. A job begun under one boundary cannot go on
   * under another.
   */
  boundary_json: string;
}

/** A record that waits to become a fact of the ledger. */
export interface QueuedRecord {
  record_id: string;
  pack_id: string;
  record_offset: number;
  /**
   * The hint as JSON text, or the text null where planning had none.
   */
  hint_json: string;
  captured_at: number;
  /**
   * 0 for a check-in, 1 for an interruption, 2 for a check-out. It puts records of the same
   * captured_at in a workable order.
   */
  event_order: number;
  operation_id: string;
}

export type MaterializationJobs = ReturnType<typeof createMaterializationJobs>;

/** The stage's own rows, checked at every reading. Each operation stands inside the caller's transaction. */
export function createMaterializationJobs(
  db: SqliteConnection,
  scope: RestoreScope,
  context: TransferStageContext<number>,
  boundary: string,
) {
  const key = { restore_id: scope.restoreId };

  // The charge comes before the insert, so a refused charge leaves no job row behind.
  async function begin(total: number): Promise<void> {
    await context.charge(JOB_CHARGE);
    context.current();
    const start = { phase: 'planning', after_id: '', planned: 0, total, revision: 0 };
    const rounds = { round: 0, round_start: 0, stalled: 0 };
    await insertRow(db, JOBS, { ...key, ...start, ...rounds, version: 1, boundary_json: boundary });
  }

  async function read(): Promise<MaterializationJob> {
    const total = await context.requireReady();
    demand(importInteger(total) && total <= MOST_RESTORE_RECORDS, MATERIALIZATION_STATE);
    // The records are counted afresh at each reading. One added or removed since the context gave
    // its total stops the step here.
    demand((await countNativeRecords(db, scope)) === total, MATERIALIZATION_STATE);
    // A new job is read back instead of being returned directly, so it passes the same checks as
    // an old one.
    if (!(await findRow(db, JOBS, key))) await begin(total);
    const job = await findRow<MaterializationJob>(db, JOBS, key);
    // This has its own error code, apart from the general state error, as the row may be sound and
    // merely belong to another transfer state.
    demand(job?.boundary_json === boundary, 'recovery_restore_native_boundary_changed');
    demand(isSound(job, total), MATERIALIZATION_STATE);
    context.current();
    return job;
  }

  /** Every materialized record must still stand in the ledger as it was written. */
  async function requireLinkedFacts(materialized: number): Promise<void> {
    // The inner joins drop a record whose outbox, entry or session row is gone or names another
    // company, worker or project. With 7 materialized and one such row, 6 are found and the step
    // fails.
    const linked = await db.first<{ found: number }>(
      `SELECT count(*) AS found FROM ${MATERIALIZATIONS} m
        JOIN outbox_v2 o ON o.outbox_id = m.outbox_id AND o.operation_id = m.operation_id
          AND o.entry_id = m.entry_id AND o.session_id = m.session_id
        JOIN time_entries_v2 e ON e.entry_id = o.entry_id AND e.session_id = o.session_id
          AND e.company_id = o.company_id AND e.worker_id = o.worker_id AND e.project_id = o.project_id
        JOIN sessions s ON s.session_id = o.session_id
          AND s.company_id = o.company_id AND s.worker_id = o.worker_id AND s.project_id = o.project_id
        WHERE m.restore_id = ? AND m.outcome = 'materialized' AND o.company_id = ? AND o.worker_id = ?`,
      [scope.restoreId, scope.companyId, scope.workerId],
    );
    demand(linked?.found === materialized, MATERIALIZATION_STATE);
  }

  return {
    key,
    read,

    async save(job: MaterializationJob): Promise<void> {
      // The object is changed in place before the write, and commit relies on that number to
      // notice that another step was faster.
      job.revision += 1;
      await updateRow(db, JOBS, key, { ...job });
    },

    async countQueued(): Promise<number> {
      const row = await db.first<{ queued: number }>(
        `SELECT count(*) AS queued FROM ${MATERIALIZATIONS} WHERE restore_id = ? AND outcome = 'queued'`,
        [scope.restoreId],
      );
      return row?.queued ?? 0;
    },

    /** In the order in which they happened. */
    listDue(round: number): Promise<QueuedRecord[]> {
      // A record is due when its attempts equal the round. Planning writes 0, which matches the
      // round a job starts with. The record_id at the end of the sort makes the order definite for
      // equal times and events.
      return db.all<QueuedRecord>(
        `SELECT record_id, pack_id, record_offset, hint_json, captured_at, event_order, operation_id
          FROM ${MATERIALIZATIONS} WHERE restore_id = ? AND outcome = 'queued' AND attempts = ?
          ORDER BY captured_at, event_order, record_id LIMIT ${RECORDS_PER_STEP}`,
        [scope.restoreId, round],
      );
    },

    async progress({ phase, planned, revision }: MaterializationJob): Promise<NativeMaterializationProgress> {
      // The inner limit bounds the rows counted, whatever the table holds.
      const groups = await db.all<{ outcome: MaterializationOutcome; found: number; provisional: number }>(
        `SELECT outcome, count(*) AS found, sum(provisional) AS provisional
          FROM (SELECT outcome, provisional FROM ${MATERIALIZATIONS} WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})
          GROUP BY outcome`,
        [scope.restoreId],
      );
      const pending = countOf(groups, 'queued');
      const materialized = countOf(groups, 'materialized');
      const provisional = sumOf(groups.map((group) => group.provisional));
      // Provisional is a mark on materialized records, not a sixth outcome: it may not exceed
      // their number, and other outcomes must carry 0.
      const isSoundProvisional =
        importInteger(provisional) &&
        provisional <= materialized &&
        groups.every((group) => group.outcome === 'materialized' || group.provisional === 0);
      // With 10 planned, 4 queued, 3 materialized, 2 in review and 1 represented add up to 10;
      // pending is then 4 and processed 6. A sum of 9 would fail.
      demand(
        isSoundProvisional && sumOf(OUTCOMES.map((outcome) => countOf(groups, outcome))) === planned,
        MATERIALIZATION_STATE,
      );
      // A job may not count as finished while a record is still queued.
      demand(phase !== 'materialized' || pending === 0, MATERIALIZATION_STATE);
      await requireLinkedFacts(materialized);
      context.current();
      return {
        phase,
        planned,
        pending,
        processed: planned - pending,
        materialized,
        review: countOf(groups, 'review'),
        represented: countOf(groups, 'represented'),
        tombstones: countOf(groups, 'tombstones'),
        provisional,
        revision,
      };
    },
  };
}

/**
 * Checks the row against itself and the expected total. The cursor and the planned count must move
 * together: 0 goes with an empty after_id, anything above 0 with a filled one. Past planning, all
 * records must have been planned.
 */
function isSound(job: MaterializationJob, expected: number): boolean {
  const { phase, after_id, planned, total, revision, round, round_start, stalled, version } = job;
  return (
    ['planning', 'materializing', 'materialized'].includes(phase) &&
    version === 1 &&
    total === expected &&
    [planned, revision, round, round_start, stalled].every(importInteger) &&
    planned <= total &&
    round_start <= total &&
    stalled <= 1 &&
    typeof after_id === 'string' &&
    planned > 0 === (after_id !== '') &&
    (phase === 'planning' || planned === total)
  );
}
