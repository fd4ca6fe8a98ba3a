/*
 * Trims the phone's local tables by age, and the journal by row count as well. Expired raw
 * evidence is dealt with first, then the journal, outbox, visits, sessions and samples, where an
 * error ends the run and reaches the caller. The remaining steps tidy up safety reports, claims
 * and convergence runs, and a failure there counts as zero rows. The order matters: deleting a
 * visit releases its session and its claim for the steps that follow.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { sqlList } from '../sql';
import { retireRawEvidenceBatch } from './rawEvidenceRetention';
import { CLAIM_STATES, OUTBOX_STATES } from './schema/states';

const DAY_MS = 86_400_000;

export const OPERATION_JOURNAL_RETENTION_DAYS = 14;
export const OPERATION_JOURNAL_MAX_ROWS = 50_000;
export const OUTBOX_DONE_RETENTION_DAYS = 30;
export const TIME_ENTRIES_LOCAL_RETENTION_DAYS = 90;
export const SESSIONS_LOCAL_RETENTION_DAYS = 90;
export const LOCATION_ACTIVITY_LOCAL_RETENTION_DAYS = 30;
export const SAFETY_INCIDENT_ACCEPTED_RETENTION_DAYS = 30;
export const SAFETY_INCIDENT_ACCEPTED_RETENTION_BATCH_ROWS = 500;
/**
 * A limit on the heartbeat, in milliseconds, unlike the day counts around it.
 */
export const AUTHORITY_CONVERGENCE_ACTIVE_STALE_MS = 86_400_000;
export const AUTHORITY_CONVERGENCE_TERMINAL_RETENTION_DAYS = 7;

export interface OfflineV2RetentionResult {
  /**
   * Rows deleted for being older than this time are not included in the trimmed count below.
   */
  journalAgeCutoffApplied: number;
  /** Rows above the cap when it was applied; those of unfinished operations stay all the same. */
  journalRowsTrimmed: number;
  outboxRowsTrimmed: number;
  timeEntriesRowsTrimmed: number;
  sessionRowsTrimmed: number;
  locationActivityRowsTrimmed: number;
  nativeCheckoutClaimRowsTrimmed: number;
  authorityConvergenceRowsTrimmed: number;
  safetyIncidentRowsTrimmed: number;
}

/** Their journal may still have to explain what happened. */
export const UNFINISHED_OPERATIONS = `SELECT operation_id FROM outbox_v2
    WHERE state IN (${sqlList(OUTBOX_STATES.unsettled)})
  UNION SELECT operation_id FROM dead_letter_v2
  UNION SELECT operation_id FROM time_entries_v2 WHERE needs_review = 1 OR sync_state IS NOT 'synced'`;

/**
 * Removes what the phone no longer needs. Nothing that is unsent, under review or needed to explain an unfinished
 * operation is ever touched. Runs on the connection as it stands and opens no transaction of its own.
 */
export async function runOfflineV2Retention(
  connection: SqliteConnection,
  now: number = phoneTime.now(),
  journalMaxRows: number = OPERATION_JOURNAL_MAX_ROWS,
): Promise<OfflineV2RetentionResult> {
  const daysAgo = (days: number) => now - days * DAY_MS;
  const change = async (sql: string, params: SqlValue[]) => (await connection.run(sql, params)).changes;

  await retireRawEvidenceBatch(connection);

  // The comparison is strict, so a row exactly fourteen days old stays for now.
  const journalAgeCutoffApplied = daysAgo(OPERATION_JOURNAL_RETENTION_DAYS);
  await change(
    `DELETE FROM operation_journal_v2 WHERE created_at < ? AND operation_id NOT IN (${UNFINISHED_OPERATIONS})`,
    [journalAgeCutoffApplied],
  );
  // Comes after the deletion by age, so that expired rows do not use up the cap.
  const journalRowsTrimmed = await trimJournalToCap(connection, journalMaxRows);

  // A sent row is kept beyond its thirty days while its visit is open, interrupted or under
  // review. With no such visit on the phone, age alone decides.
  const outboxRowsTrimmed = await change(
    `DELETE FROM outbox_v2 AS sent WHERE state = 'done' AND created_at < ? AND NOT EXISTS (
      SELECT 1 FROM time_entries_v2 AS entry
      WHERE entry.entry_id = sent.entry_id AND entry.company_id = sent.company_id AND entry.worker_id = sent.worker_id
        AND (entry.check_out_ts IS NULL OR entry.operational_state = 'interrupted' OR entry.needs_review = 1))`,
    [daysAgo(OUTBOX_DONE_RETENTION_DAYS)],
  );
  // An entry can be accepted by the backend and still await a person's review.
  const timeEntriesRowsTrimmed = await change(
    `DELETE FROM time_entries_v2 WHERE status = 'synced' AND sync_state = 'synced' AND needs_review IS NOT 1
      AND COALESCE(check_out_ts, updated_at, created_at) < ?`,
    [daysAgo(TIME_ENTRIES_LOCAL_RETENTION_DAYS)],
  );
  // Runs after the visits are trimmed: a session is held for as long as any visit names it, and
  // one whose last visit has just gone can follow at once.
  const sessionRowsTrimmed = await change(
    `DELETE FROM sessions WHERE status = 'closed_local' AND COALESCE(check_out_ts, updated_at, created_at) < ?
      AND session_id NOT IN (SELECT session_id FROM time_entries_v2)`,
    [daysAgo(SESSIONS_LOCAL_RETENTION_DAYS)],
  );
  // The plus signs lead SQLite to the few rows without an envelope, past all that were sent.
  const locationActivityRowsTrimmed = await change(
    `DELETE FROM location_activity_samples_v2
      WHERE raw_retention_version IS NULL AND timestamp < ? AND +synced_location = 1 AND +synced_activity = 1
        AND (archive_stream_id IS NULL OR archive_state = 'verified')`,
    [daysAgo(LOCATION_ACTIVITY_LOCAL_RETENTION_DAYS)],
  );

  // What follows only keeps the file small: it must not undo what was achieved so far.
  const changeIfPossible = (sql: string, params: SqlValue[]) => change(sql, params).catch(() => 0);

  // The inner query picks the oldest accepted reports and caps the batch, so a large backlog is
  // worked off over several runs. A report that lacks its receipt or incident id stays, however
  // old.
  const safetyIncidentRowsTrimmed = await changeIfPossible(
    `DELETE FROM safety_incident_outbox_v1 WHERE outbox_id IN (
      SELECT outbox_id FROM safety_incident_outbox_v1
      WHERE state = 'accepted' AND server_receipt_id IS NOT NULL AND canonical_incident_id IS NOT NULL
        AND server_receipt_json IS NOT NULL AND accepted_at < ?
      ORDER BY accepted_at, outbox_id LIMIT ?)`,
    [daysAgo(SAFETY_INCIDENT_ACCEPTED_RETENTION_DAYS), SAFETY_INCIDENT_ACCEPTED_RETENTION_BATCH_ROWS],
  );
  // A claim without an entry id matches no visit and goes by age alone.
  const nativeCheckoutClaimRowsTrimmed = await changeIfPossible(
    `DELETE FROM native_checkout_claims_v2 AS claim
      WHERE claim_state IN (${sqlList(CLAIM_STATES.finished)}) AND updated_at < ?
        AND NOT EXISTS (SELECT 1 FROM time_entries_v2 AS entry WHERE entry.entry_id = claim.entry_id)`,
    [daysAgo(OUTBOX_DONE_RETENTION_DAYS)],
  );
  // Must come before the deletion below, which passes over active runs. COALESCE keeps an outcome,
  // end or error code that is already there; otherwise the run ends now and its seven days start
  // here.
  const runsAbandoned = await changeIfPossible(
    `UPDATE authority_convergence_runs_v1
      SET status = 'abandoned', outcome = COALESCE(outcome, 'stale_lease_expired'),
        finished_at = COALESCE(finished_at, ?), error_code = COALESCE(error_code, 'stale_lease_expired')
      WHERE status = 'active' AND heartbeat_at < ?`,
    [now, now - AUTHORITY_CONVERGENCE_ACTIVE_STALE_MS],
  );
  const runsDeleted = await changeIfPossible(
    `DELETE FROM authority_convergence_runs_v1
      WHERE status IN ('completed', 'abandoned') AND COALESCE(finished_at, heartbeat_at, started_at) < ?`,
    [daysAgo(AUTHORITY_CONVERGENCE_TERMINAL_RETENTION_DAYS)],
  );

  return {
    journalAgeCutoffApplied,
    journalRowsTrimmed,
    outboxRowsTrimmed,
    timeEntriesRowsTrimmed,
    sessionRowsTrimmed,
    locationActivityRowsTrimmed,
    nativeCheckoutClaimRowsTrimmed,
    authorityConvergenceRowsTrimmed: Math.max(0, runsDeleted - runsAbandoned),
    safetyIncidentRowsTrimmed,
  };
}

async function trimJournalToCap(connection: SqliteConnection, maxRows: number): Promise<number> {
  const counted = await connection.first<{ rows: number }>('SELECT COUNT(*) AS rows FROM operation_journal_v2');
  // With 50,003 rows and a cap of 50,000 the excess is 3; below the cap it is 0 and nothing is
  // deleted.
  const excess = Math.max(0, (counted?.rows ?? 0) - maxRows);
  if (excess > 0) {
    // Unfinished operations are left out before the limit applies, so they do not use up places in
    // it. The id settles the order of rows created at the same moment.
    await connection.run(
      `DELETE FROM operation_journal_v2 WHERE id IN (
        SELECT id FROM operation_journal_v2 WHERE operation_id NOT IN (${UNFINISHED_OPERATIONS})
        ORDER BY created_at, id LIMIT ?)`,
      [excess],
    );
  }
  return excess;
}
