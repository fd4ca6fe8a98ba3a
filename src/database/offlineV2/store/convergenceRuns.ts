/*
 * Keeps a worker's convergence passes from overlapping by means of lease rows in
 * authority_convergence_runs_v1. A pass first acquires a run, refreshes it by heartbeats and
 * finally finishes it, and the later calls need the run id and the lease owner of that row. The
 * status column is the shared state: a row starts as 'active', and heartbeat and finish change it
 * only while it still is. Incomplete input makes acquiring throw, whereas the two later calls
 * answer false.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isWaitOver } from '@/utils/time';
import { runAtomicTransaction, runQueuedWrite } from '../../atomicTransaction';
import type { AuthorityConvergenceRunRow } from '../types';
import type { StoreContext } from './context';
import { insertRow, type StoredRow, toAuthorityConvergenceRunRow } from './rows';
import { trimmedText, wholeWithin } from './values';

export interface AuthorityConvergenceRunRequest {
  companyId: string;
  workerId: string;
  /** Names the state the run works towards. */
  targetFingerprint: string;
  /**
   * Only 'qa' is told apart; any other value counts as 'standard'.
   */
  repairMode: string;
  leaseOwner: string;
  trigger: string;
  /** Silence after which a run is set aside; without it a run is never replaced. */
  staleAfterMs?: number;
  now?: number;
}

export interface AuthorityConvergenceRunAcquisition {
  run: AuthorityConvergenceRunRow;
  /**
   * True for a joined run as well; false means that the run works towards another state and was
   * left untouched.
   */
  acquired: boolean;
  /** The run was under way already; only its first lease owner can refresh or end it. */
  joined: boolean;
  staleLeaseReplaced: boolean;
}

export async function getActiveAuthorityConvergenceRun(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<AuthorityConvergenceRunRow | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_active_authority_run');
  const worker = trimmedText(workerId);
  return worker ? findActiveRun(await context.getDb(), company, worker) : null;
}

/** The run for which native attendance has to wait: an active one, else one that stalled. */
export async function getBlockingAuthorityConvergenceRun(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<AuthorityConvergenceRunRow | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_blocking_authority_run');
  const worker = trimmedText(workerId);
  if (!worker) return null;
  // The outer parentheses keep the OR from escaping the company and worker conditions that findRun
  // puts before it. In the ordering, status <> 'active' is 0 for an active run and 1 for an
  // abandoned one, so an old active run still comes before a stall that ended later.
  return findRun(
    await context.getDb(),
    company,
    worker,
    `(status = 'active' OR (status = 'abandoned'
        AND (outcome = 'stalled' OR error_code = 'startup_materialization_stalled')))
      ORDER BY status <> 'active', COALESCE(finished_at, heartbeat_at, started_at) DESC`,
  );
}

/** Lets one convergence pass of a worker run at a time; another pass towards the same state joins it. */
export async function acquireAuthorityConvergenceRun(
  context: StoreContext,
  request: AuthorityConvergenceRunRequest,
): Promise<AuthorityConvergenceRunAcquisition> {
  const companyId = context.requireCompanyId(request.companyId, 'offline_v2_authority_run');
  const workerId = trimmedText(request.workerId);
  const targetFingerprint = trimmedText(request.targetFingerprint);
  const leaseOwner = trimmedText(request.leaseOwner);
  const trigger = trimmedText(request.trigger);
  const repairMode = request.repairMode === 'qa' ? 'qa' : 'standard';
  if (!workerId || !targetFingerprint || !leaseOwner || !trigger) {
    throw new Error('OfflineV2Store.acquireAuthorityConvergenceRun invalid input');
  }
  const now = timeOr(context, request.now);
  const staleAfterMs = wholeWithin(request.staleAfterMs, 0, Number.MAX_SAFE_INTEGER, 0);
  const runId = context.createId('authority_convergence');
  const database = await context.getDb();

  // Search, hand-over and insert share one transaction, so a failed insert does not leave the old
  // run abandoned with nothing in its place.
  return runAtomicTransaction(database, 'offline_v2_acquire_authority_convergence_run', async () => {
    const active = await findActiveRun(database, companyId, workerId);
    // With staleAfterMs at 60000 the wait is 60001 ms, so a run silent for exactly the limit still
    // counts as alive.
    const silence = active && { since: active.heartbeatAt, lengthMs: staleAfterMs + 1 };
    const stale = silence !== null && staleAfterMs > 0 && isWaitOver(silence, now);
    if (active && !stale) {
      // A 'qa' pass does not join a 'standard' run even when the fingerprints agree.
      const sameTarget = active.targetFingerprint === targetFingerprint && active.repairMode === repairMode;
      if (!sameTarget) return { run: active, acquired: false, joined: false, staleLeaseReplaced: false };
      // The stored lease owner stays the first one's, which is why changeOwnRun turns a joining
      // pass with another owner away. The column name is quoted because TRIGGER is an SQL keyword.
      await database.run(
        'UPDATE authority_convergence_runs_v1 SET heartbeat_at = ?, "trigger" = ?, error_code = NULL WHERE run_id = ?',
        [now, trigger, active.runId],
      );
      const run = { ...active, heartbeatAt: now, trigger, errorCode: null };
      return { run, acquired: true, joined: true, staleLeaseReplaced: false };
    }
    // Only a stale run gets here. COALESCE keeps an outcome or error code it already has. The
    // 'stale_lease_expired' filled in otherwise is not a value that
    // getBlockingAuthorityConvergenceRun looks for, so silence alone does not hold up native
    // attendance.
    if (active) {
      await database.run(
        `UPDATE authority_convergence_runs_v1 SET status = 'abandoned', finished_at = ?,
            outcome = COALESCE(outcome, 'stale_lease_expired'), error_code = COALESCE(error_code, 'stale_lease_expired')
          WHERE run_id = ?`,
        [now, active.runId],
      );
    }
    const row = {
      run_id: runId,
      company_id: companyId,
      worker_id: workerId,
      target_fingerprint: targetFingerprint,
      repair_mode: repairMode,
      lease_owner: leaseOwner,
      status: 'active',
      trigger,
      started_at: now,
      heartbeat_at: now,
      finished_at: null,
      outcome: null,
      error_code: null,
    };
    await insertRow(database, 'authority_convergence_runs_v1', row);
    return { run: toAuthorityConvergenceRunRow(row), acquired: true, joined: false, staleLeaseReplaced: stale };
  });
}

/** False when the lease is no longer this owner's, or could not be refreshed. */
export async function heartbeatAuthorityConvergenceRun(
  context: StoreContext,
  input: { runId: string; leaseOwner: string; heartbeatAt?: number },
): Promise<boolean> {
  return changeOwnRun(context, input, 'heartbeat_at = ?, error_code = NULL', [timeOr(context, input.heartbeatAt)]);
}

/** False when the lease is no longer this owner's, or could not be ended. */
export async function finishAuthorityConvergenceRun(
  context: StoreContext,
  input: {
    runId: string;
    leaseOwner: string;
    status?: string;
    outcome: string;
    errorCode?: string | null;
    finishedAt?: number;
  },
): Promise<boolean> {
  const finishedAt = timeOr(context, input.finishedAt);
  // The end counts as the last heartbeat too, and any status but 'abandoned' is stored as
  // 'completed'.
  return changeOwnRun(context, input, 'status = ?, finished_at = ?, heartbeat_at = ?, outcome = ?, error_code = ?', [
    input.status === 'abandoned' ? 'abandoned' : 'completed',
    finishedAt,
    finishedAt,
    input.outcome ?? null,
    input.errorCode ?? null,
  ]);
}

/**
 * Checks ownership and writes in a single UPDATE, so nothing can slip between the two. A finished
 * run matches nothing, hence a second finish answers false. The change text goes into the SQL as
 * it is: its placeholders must match values in number and order.
 */
async function changeOwnRun(
  context: StoreContext,
  lease: { runId: string; leaseOwner: string },
  change: string,
  values: (string | number | null)[],
): Promise<boolean> {
  const runId = trimmedText(lease.runId);
  const leaseOwner = trimmedText(lease.leaseOwner);
  if (!runId || !leaseOwner) return false;
  try {
    const database = await context.getDb();
    const { changes } = await runQueuedWrite(database, () =>
      database.run(
        `UPDATE authority_convergence_runs_v1 SET ${change} WHERE run_id = ? AND lease_owner = ? AND status = 'active'`,
        [...values, runId, leaseOwner],
      ),
    );
    return changes > 0;
  } catch {
    return false;
  }
}

function timeOr(context: StoreContext, given: number | undefined): number {
  // Undefined, NaN and the infinities fall back to the clock, while 0 is kept as given.
  return Number.isFinite(given) ? given! : context.now();
}

function findActiveRun(database: SqliteConnection, companyId: string, workerId: string) {
  return findRun(database, companyId, workerId, `status = 'active' ORDER BY started_at DESC`);
}

/** Null also when the read fails. */
async function findRun(
  database: SqliteConnection,
  companyId: string,
  workerId: string,
  condition: string,
): Promise<AuthorityConvergenceRunRow | null> {
  const row = await database
    .first<StoredRow>(
      `SELECT * FROM authority_convergence_runs_v1 WHERE company_id = ? AND worker_id = ? AND ${condition} LIMIT 1`,
      [companyId, workerId],
    )
    .catch(() => null);
  return row && toAuthorityConvergenceRunRow(row);
}
