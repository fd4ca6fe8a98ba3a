/*
 * Finds out whose rows a start may record and whether a convergence run has to finish before that.
 * The worker comes from a chain of sources in which the first answer ends the search, and a
 * fallback that cannot be read counts as no answer. The blocking check takes that worker together
 * with the signed-in company and asks the store for their run.
 */
import { openOfflineV2Database } from '@/database/findLedger';
import type { AuthorityConvergenceRunRow } from '@/database/offlineV2';
import { OPEN_ENTRY } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { findOfflineSyncPartner } from '../partners';

type ConvergenceRun = Pick<AuthorityConvergenceRunRow, 'runId' | 'leaseOwner' | 'workerId'>;

/** Whose rows a pass may record: the worker that is asked for or signed in, else the only one who can be meant. */
export async function deriveStartupConvergenceWorkerId(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<string | null> {
  // The order goes from what was said outright to what can only be inferred: open entries are
  // queried only when nobody is named, signed in or held in the session pointer.
  return (
    trimmedOrNull(workerId) ??
    engine.getAuthenticatedWorkerId() ??
    (await getPersistedActiveSessionWorkerId()) ??
    (await getSoleOfflineV2OpenEntryWorkerId()) ??
    (await getSoleLegacyOpenEntryWorkerId())
  );
}

async function getPersistedActiveSessionWorkerId(): Promise<string | null> {
  const pointer = await activeSessionPointer.read().catch(() => null);
  return pointer?.session?.workerId ?? null;
}

async function getSoleOfflineV2OpenEntryWorkerId(): Promise<string | null> {
  try {
    const database = await openOfflineV2Database();
    // Only the twenty latest check-ins are compared; a different worker further back goes
    // unnoticed.
    const open = await database?.all<{ workerId: unknown }>(
      `SELECT worker_id AS workerId FROM time_entries_v2 e WHERE ${OPEN_ENTRY}
        ORDER BY check_in_ts DESC LIMIT 20`,
    );
    return onlyOne(open?.map(({ workerId }) => workerId));
  } catch {
    return null;
  }
}

async function getSoleLegacyOpenEntryWorkerId(): Promise<string | null> {
  try {
    const open = await findOfflineSyncPartner('offlineDb')?.getOpenTimeEntries();
    return onlyOne(open?.map(({ worker_id }) => worker_id));
  } catch {
    return null;
  }
}

/** The one id that the rows agree on. */
export function onlyOne(ids: unknown[] = []): string | null {
  // Repeats and blank ids do not count: `dan`, `dan`, null gives `dan`. Two different workers give
  // null, as does an empty list, because hours must not be booked on a guess.
  const different = new Set(ids.map(trimmedOrNull).filter((id) => id !== null));
  return different.size === 1 ? [...different][0]! : null;
}

/** The convergence run of the start that has to come first; a run that was given up blocks nobody. */
export async function getBlockingStartupConvergenceRun(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<ConvergenceRun | null> {
  const worker = await engine.deriveStartupConvergenceWorkerId(workerId);
  const companyId = engine.getAuthenticatedCompanyId();
  const store = engine.offlineV2Store;
  if (!worker || !companyId || !store) return null;

  // The second query runs only if the first one fails, not if it finds nothing. When both fail the
  // answer is null, so an unreadable store holds nobody up.
  const run = await store
    .getBlockingAuthorityConvergenceRun(companyId, worker)
    .catch(() => store.getActiveAuthorityConvergenceRun(companyId, worker))
    .catch(() => null);
  return isStartupConvergenceRunBlockingNativeMaterialization(run) ? run : null;
}

function isStartupConvergenceRunBlockingNativeMaterialization(run: AuthorityConvergenceRunRow | null): boolean {
  return run?.status === 'active';
}
