/*
 * Puts outbox rows that were left in 'processing' back to 'pending', for one worker of one
 * company. The candidates are listed first, outside a transaction, and each is then released in a
 * transaction of its own together with its time entry and a journal record. Because time passes
 * between the two, the release tests the row again by the same cutoff and by the updatedAt it was
 * listed with. The journal supplies the start time that both tests use.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../../atomicTransaction';
import type { StoreContext } from './context';
import { journalOutboxMove } from './outboxMoves';
import { trimmedText, wholeWithin } from './values';

/** A row that a sync pass claimed and has not finished. */
export interface InterruptedOperationCandidate {
  outboxId: string;
  operationId: string;
  entryId: string;
  sessionId: string;
  createdAt: number;
  updatedAt: number;
  lastProcessingStartedAt: number | null;
  lastTerminalAt: number | null;
}

export interface InterruptedReplayOptions {
  companyId: string;
  workerId: string;
  now?: number;
  minProcessingAgeMs?: number;
}

export interface InterruptedReplayResult {
  /** Candidates looked at. */
  scanned: number;
  recovered: number;
  recoveredOutboxIds: string[];
}

/** No sync pass needs longer for one row; a younger claim may still be at work. */
const MIN_PROCESSING_AGE_MS = 120_000;

/**
 * Both users append a stage condition and then close the bracket, so this text must stay open at
 * its end. It needs an outer table named o, which is why the UPDATE below gives outbox_v2 that
 * alias. MAX over no matching journal rows gives NULL.
 */
const JOURNAL_OF_ROW = `SELECT MAX(j.created_at) FROM operation_journal_v2 j
    WHERE j.operation_id = o.operation_id AND j.aggregate_type = 'outbox' AND j.aggregate_id = o.outbox_id`;

/**
 * The inner SELECT computes the two journal times so that the outer one can filter by name. A row
 * is listed when its creation, its last update and its last journalled start all lie at or before
 * the cutoff; a row with no journalled start passes on the first two alone. The oldest come first,
 * with the id deciding ties.
 */
export async function listInterruptedOperationCandidates(
  context: StoreContext,
  limit: number,
  companyId: string,
  workerId: string,
  cutoff: number,
): Promise<InterruptedOperationCandidate[]> {
  const database = await context.getDb();
  return database.all<InterruptedOperationCandidate>(
    `SELECT * FROM (
      SELECT o.outbox_id AS outboxId, o.operation_id AS operationId, o.entry_id AS entryId, o.session_id AS sessionId,
          o.created_at AS createdAt, o.updated_at AS updatedAt,
          (${JOURNAL_OF_ROW} AND j.stage = 'sync_processing_started') AS lastProcessingStartedAt,
          (${JOURNAL_OF_ROW} AND j.stage IN ('sync_completed', 'sync_retry_scheduled', 'sync_blocked_auth',
            'sync_dead_letter')) AS lastTerminalAt
        FROM outbox_v2 o
        WHERE o.company_id = ? AND o.worker_id = ? AND o.state = 'processing' AND o.updated_at <= ?
          AND o.created_at <= ?)
      WHERE lastProcessingStartedAt IS NULL OR lastProcessingStartedAt <= ?
      ORDER BY createdAt, outboxId LIMIT ?`,
    [companyId, workerId, cutoff, cutoff, cutoff, limit],
  );
}

/** Releases what a sync pass claimed and never finished, because its process died. */
export async function replayInterruptedOperations(
  context: StoreContext,
  limit: number | undefined,
  options: InterruptedReplayOptions,
): Promise<InterruptedReplayResult> {
  const companyId = trimmedText(options.companyId);
  const workerId = trimmedText(options.workerId);
  if (!companyId || !workerId) return { scanned: 0, recovered: 0, recoveredOutboxIds: [] };
  const now = Number.isFinite(options.now) ? options.now! : context.now();
  const givenAge = Number.isFinite(options.minProcessingAgeMs) ? options.minProcessingAgeMs! : 0;
  // A caller can lengthen the wait but not shorten it: 30,000 becomes 120,000, while 300,000
  // stays. With now at 1,000,000 and the shortest wait, the cutoff is 880,000.
  const minProcessingAgeMs = Math.max(givenAge, MIN_PROCESSING_AGE_MS);
  const cutoff = now - minProcessingAgeMs;

  const rows = wholeWithin(limit, 1, 100, 100);
  const candidates = await listInterruptedOperationCandidates(context, rows, companyId, workerId, cutoff);
  const database = await context.getDb();
  const recoveredOutboxIds: string[] = [];
  for (const candidate of candidates) {
    // The row, its entry and its journal record change together or not at all. An error ends the
    // loop and rejects the call, so later candidates are left for another run.
    const released = await runAtomicTransaction(database, 'offline_v2_replay_interrupted_operation', () =>
      releaseTx(database, candidate, { companyId, workerId, now, cutoff, minProcessingAgeMs }),
    );
    if (released) recoveredOutboxIds.push(candidate.outboxId);
  }
  return { scanned: candidates.length, recovered: recoveredOutboxIds.length, recoveredOutboxIds };
}

/** A live pass may have claimed the row again since it was listed; then it keeps it. */
async function releaseTx(
  database: SqliteConnection,
  candidate: InterruptedOperationCandidate,
  replay: { companyId: string; workerId: string; now: number; cutoff: number; minProcessingAgeMs: number },
): Promise<boolean> {
  const { outboxId, operationId, entryId, lastProcessingStartedAt, lastTerminalAt } = candidate;
  const { companyId, workerId, now, cutoff, minProcessingAgeMs } = replay;
  // The listed updatedAt serves as a version: any write that moved it since makes this match
  // nothing. A missing journal start is replaced by the cutoff, which then passes its own test,
  // just as NULL does in the listing.
  const { changes } = await database.run(
    `UPDATE outbox_v2 AS o SET state = 'pending', next_retry_at = NULL, last_error_code = NULL,
        last_error_message = NULL, updated_at = ?
      WHERE outbox_id = ? AND company_id = ? AND worker_id = ? AND operation_id = ? AND entry_id = ?
        AND state = 'processing' AND updated_at = ?
        AND COALESCE((${JOURNAL_OF_ROW} AND j.stage = 'sync_processing_started'), ?) <= ?`,
    [now, outboxId, companyId, workerId, operationId, entryId, candidate.updatedAt, cutoff, cutoff],
  );
  // Without a released row, neither the entry nor the journal may be touched.
  if (changes !== 1) return false;
  // An entry that is already 'synced' keeps that state; any other state becomes 'pending'. The
  // update time moves in both cases.
  await database.run(
    `UPDATE time_entries_v2 SET sync_state = CASE sync_state WHEN 'synced' THEN 'synced' ELSE 'pending' END,
        updated_at = ?
      WHERE entry_id = ? AND company_id = ? AND worker_id = ?`,
    [now, entryId, companyId, workerId],
  );
  await journalOutboxMove(database, candidate, 'startup_replay_recovered', 'info', {
    entryId,
    previousState: 'processing',
    lastProcessingStartedAt,
    lastTerminalAt,
    minProcessingAgeMs,
  });
  return true;
}
