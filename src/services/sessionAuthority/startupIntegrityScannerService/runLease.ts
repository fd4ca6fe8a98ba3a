import { findOfflineV2Store } from '@/database/findLedger';
import type {
  AuthorityConvergenceRunAcquisition,
  AuthorityConvergenceRunRequest,
  AuthorityConvergenceRunRow,
} from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';

/** After this silence the process of a run counts as dead. */
export const STALE_AFTER_MS = 45_000;

type RunRequest = Omit<AuthorityConvergenceRunRequest, 'leaseOwner' | 'staleAfterMs' | 'now'>;

/**
 * While a run stands, the sync engine leaves the native core's attendance to it. Null without a ledger.
 *
 * The answered run may be that of a process that was killed. It obeys only the owner that it was started with: whoever
 * goes on with it renews and ends it in that owner's name, or it would stand for a day.
 */
export async function acquireRun(
  request: RunRequest,
  startedAt: number,
): Promise<AuthorityConvergenceRunAcquisition | null> {
  const store = findOfflineV2Store();
  if (!store) return null;
  const leaseOwner = `startup_integrity_scanner_${startedAt}`;
  return store.acquireAuthorityConvergenceRun({ ...request, leaseOwner, staleAfterMs: STALE_AFTER_MS, now: startedAt });
}

export async function renewRun({ runId, leaseOwner }: AuthorityConvergenceRunRow): Promise<void> {
  const heartbeatAt = phoneTime.now();
  await findOfflineV2Store()?.heartbeatAuthorityConvergenceRun({ runId, leaseOwner, heartbeatAt });
}

/** False when the run may still stand. */
export async function endRun(
  { runId, leaseOwner }: AuthorityConvergenceRunRow,
  how: { outcome: 'converged' | 'repaired' | 'stalled'; errorCode: string | null },
): Promise<boolean> {
  const status = how.outcome === 'stalled' ? 'abandoned' : 'completed';
  const end = { ...how, runId, leaseOwner, status, finishedAt: phoneTime.now() };
  return (await findOfflineV2Store()?.finishAuthorityConvergenceRun(end)) === true;
}

/** Ends a run that nobody has renewed since it was seen, also when another worker is signed in by now. */
export async function endSilentRun(seen: AuthorityConvergenceRunRow): Promise<void> {
  const store = findOfflineV2Store();
  const active = await store?.getActiveAuthorityConvergenceRun(seen.companyId, seen.workerId);
  if (active?.runId !== seen.runId || active.heartbeatAt > seen.heartbeatAt) return;
  const { runId, leaseOwner } = active;
  const reason = 'stale_lease_expired';
  const end = { runId, leaseOwner, status: 'abandoned', outcome: reason, errorCode: reason };
  await store?.finishAuthorityConvergenceRun(end);
}
