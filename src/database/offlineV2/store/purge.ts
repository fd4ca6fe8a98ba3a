/*
 * Empties the local ledger in three ways: entirely, entirely but only when nothing is waiting to
 * be sent, or for named workers of one company. The first two share one routine that goes table by
 * table and passes over a table that refuses. The purge of workers instead gives each table its
 * own condition and lets errors through. Its steps depend on their order, because some conditions
 * look at rows that later steps delete.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { runAtomicTransaction } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { readableRawSql } from '../rawEvidenceRetention';
import { CLAIM_STATES, ENTRY_SYNC_STATES, OUTBOX_STATES } from '../schema/states';
import type { StoreContext } from './context';

export interface PurgeWorkersResult {
  workerIds: string[];
  sessionRowsDeleted: number;
  timeEntryRowsDeleted: number;
  outboxRowsDeleted: number;
  sampleRowsDeleted: number;
  policyViolationRowsDeleted: number;
  nativeCheckoutClaimRowsDeleted: number;
  authorityRunRowsDeleted: number;
}

/** Rows that refer to others come before them. */
const CLEARED_TABLES = [
  'policy_violations_v2',
  'dead_letter_v2',
  'operation_journal_v2',
  'authority_convergence_runs_v1',
  'native_checkout_claims_v2',
  'outbox_v2',
  'time_entries_v2',
  'sessions',
];

/**
 * The columns carry no table name, so they belong to the innermost query: to the row being deleted
 * in the outbox purge, and to the other row inside the EXISTS of the policy purge.
 */
const ACCEPTED = `state = 'done' AND server_receipt_status IS NOT NULL AND payload_hash IS NOT NULL`;

/** An interrupted visit never gets a check-out: it counts until people have settled its hours. */
const UNSENT = `SELECT 1 FROM outbox_v2 WHERE state NOT IN (${sqlList(OUTBOX_STATES.settled)})
  UNION ALL SELECT 1 FROM time_entries_v2
    WHERE (check_out_ts IS NULL AND (operational_state IS NOT 'interrupted' OR needs_review = 1))
      OR sync_state NOT IN (${sqlList(ENTRY_SYNC_STATES.settled)})
  LIMIT 1`;

const UNSENT_SAMPLE = `raw_retention_version = 1 AND raw_retired_reason IS NULL
  AND (synced_activity = 0 OR (archive_state = 'unassigned' AND latitude IS NOT NULL))`;

/** As far as each table lets itself be emptied. */
async function clearTables(database: SqliteConnection, keptSamples = '0'): Promise<void> {
  // Each failure is swallowed by itself, so one table that cannot be emptied does not keep the
  // others from being cleared.
  for (const table of CLEARED_TABLES) await database.run(`DELETE FROM ${table}`).catch(() => undefined);
  await database
    .run(`DELETE FROM location_activity_samples_v2 WHERE (${keptSamples}) IS NOT TRUE`)
    .catch(() => undefined);
}

/** Empties the ledger of every owner. */
export async function clearAllData(context: StoreContext): Promise<void> {
  const database = await context.getDb();
  await runAtomicTransaction(database, 'offline_v2_clear_all_data', () => clearTables(database));
}

/**
 * Empties the ledger, unless anybody's attendance in it is open or not sent yet. Answers whether it did. GPS points that
 * are in no chunk yet and unsent activity have no other copy: like the chunks, they wait for their worker or for the end
 * of their retention.
 */
export async function clearAllDataWhenSent(context: StoreContext): Promise<boolean> {
  const database = await context.getDb();
  return runAtomicTransaction(database, 'offline_v2_clear_sent_data', async () => {
    // Asked inside the transaction that deletes, so that the answer and the clearing belong
    // together.
    if (await database.first(UNSENT)) return false;
    await clearTables(database, UNSENT_SAMPLE);
    return true;
  });
}

/** Deletes what the backend has safely received of workers who left this phone; all else stays. */
export async function purgeWorkers(
  context: StoreContext,
  companyId: string,
  workerIds: readonly string[],
): Promise<PurgeWorkersResult> {
  const company = context.requireCompanyId(companyId, 'offline_v2_purge_workers');
  // Ids are trimmed and made unique: ' worker ' and 'worker' become one.
  const workers = [...new Set(workerIds.filter(isFilled).map((id) => id.trim()))];
  const result: PurgeWorkersResult = {
    workerIds: workers,
    sessionRowsDeleted: 0,
    timeEntryRowsDeleted: 0,
    outboxRowsDeleted: 0,
    sampleRowsDeleted: 0,
    policyViolationRowsDeleted: 0,
    nativeCheckoutClaimRowsDeleted: 0,
    authorityRunRowsDeleted: 0,
  };
  if (workers.length === 0) return result;

  const database = await context.getDb();
  // The workers travel as one JSON text that json_each unfolds, so the statement has two
  // parameters however many workers are named.
  const owners = [company, JSON.stringify(workers)];
  // The condition is appended after AND without brackets. One with an OR at its top level must
  // bring its own, or it would reach rows of other owners.
  const purge = async (table: string, condition: string) => {
    const { changes } = await database.run(
      `DELETE FROM ${table} AS doomed
        WHERE doomed.company_id = ? AND doomed.worker_id IN (SELECT value FROM json_each(?)) AND ${condition}`,
      owners,
    );
    return changes;
  };
  const ofSameOwner = 'other.company_id = doomed.company_id AND other.worker_id = doomed.worker_id';
  await runAtomicTransaction(database, 'offline_v2_purge_workers', async () => {
    result.sampleRowsDeleted = await purge(
      'location_activity_samples_v2',
      `synced_location = 1 AND synced_activity = 1 AND archive_state = 'verified' AND ${readableRawSql('doomed')}`,
    );
    // Must run before the outbox purge: it finds the accepted operation there, and once that row
    // is gone the violation would stay behind.
    result.policyViolationRowsDeleted = await purge(
      'policy_violations_v2',
      `EXISTS (SELECT 1 FROM outbox_v2 other
        WHERE ${ofSameOwner} AND other.operation_id = doomed.operation_id AND ${ACCEPTED})`,
    );
    result.nativeCheckoutClaimRowsDeleted = await purge(
      'native_checkout_claims_v2',
      `claim_state IN (${sqlList(CLAIM_STATES.closed)})`,
    );
    result.authorityRunRowsDeleted = await purge(
      'authority_convergence_runs_v1',
      `status IN ('completed', 'abandoned')`,
    );
    result.outboxRowsDeleted = await purge('outbox_v2', ACCEPTED);
    // One operation of the visit in any state but 'done' keeps the entry, even one resolved by
    // review.
    result.timeEntryRowsDeleted = await purge(
      'time_entries_v2',
      `status = 'synced' AND sync_state = 'synced' AND server_entry_id IS NOT NULL AND NOT EXISTS (
        SELECT 1 FROM outbox_v2 other WHERE ${ofSameOwner} AND other.entry_id = doomed.entry_id AND other.state <> 'done')`,
    );
    // Comes last, because a session goes only when none of its entries and operations are left,
    // and the steps above have just removed those that could go.
    result.sessionRowsDeleted = await purge(
      'sessions',
      `status = 'closed_local'
        AND NOT EXISTS (SELECT 1 FROM time_entries_v2 other WHERE ${ofSameOwner} AND other.session_id = doomed.session_id)
        AND NOT EXISTS (SELECT 1 FROM outbox_v2 other WHERE ${ofSameOwner} AND other.session_id = doomed.session_id)`,
    );
  });
  return result;
}
