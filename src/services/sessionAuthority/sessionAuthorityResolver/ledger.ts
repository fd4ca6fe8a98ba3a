import { isOfflineV2Enabled } from '@/config/featureFlags';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findOfflineV2Store, openOfflineV2Database } from '@/database/findLedger';
import type { OpenCanonicalSession } from '@/database/offlineV2';
import { PLACEHOLDER_WORKER_ID } from '@/services/attendanceCore/activeSessionPointer';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

export interface OwnerScope {
  companyId: string | null;
  sessionGeneration: number | null;
}

/** What a worker did last on this phone. */
export interface RecentLocalActivity {
  workerId: string;
  projectId: string;
  projectName: string;
  serverEntryId: string | null;
  checkInTs: number;
  checkOutTs: number | null;
  updatedAt: number;
}

const MAX_OPEN_ENTRIES = 20;
const RECENT_ACTIVITY_MS = 900_000;

/** The company under which the ledger keeps a worker: only the signed-in worker's is known. */
export function getAuthScopeForWorker(workerId: string | null | undefined): OwnerScope {
  const signedIn = resolveCriticalTelemetryContext();
  const worker = trimmedOrNull(workerId);
  if (!worker || (signedIn.workerId && signedIn.workerId !== worker)) {
    return { companyId: null, sessionGeneration: null };
  }
  const { companyId = null, sessionGeneration = 0 } = signedIn;
  return { companyId, sessionGeneration: sessionGeneration > 0 ? sessionGeneration : null };
}

/**
 * The worker's open visits, newest check-in first. Null when they could not be read: that is not the same as none, and
 * nothing may be dropped, cleared or written for it.
 */
export async function listOfflineV2OpenEntries(workerId: string | null): Promise<OpenCanonicalSession[] | null> {
  if (!isOfflineV2Enabled() || !workerId || workerId === PLACEHOLDER_WORKER_ID) return [];
  const { companyId } = getAuthScopeForWorker(workerId);
  const store = findOfflineV2Store();
  if (!companyId || !store) return null;
  return await store.listOpenCanonicalSessions(companyId, workerId, MAX_OPEN_ENTRIES).catch(() => null);
}

/** Fails when the ledger cannot be read. */
export async function getRecentLocalActivity(workerId: string | null): Promise<RecentLocalActivity | null> {
  const { companyId } = getAuthScopeForWorker(workerId);
  if (!workerId || !companyId || workerId === PLACEHOLDER_WORKER_ID) return null;
  const database = await openOfflineV2Database();
  const entry = await database?.first<{ [Field in keyof RecentLocalActivity]: unknown }>(
    `SELECT worker_id AS workerId, project_id AS projectId, project_name AS projectName,
        server_entry_id AS serverEntryId, check_in_ts AS checkInTs, check_out_ts AS checkOutTs, updated_at AS updatedAt
      FROM time_entries_v2 WHERE company_id = ? AND worker_id = ? AND updated_at >= ?
      ORDER BY updated_at DESC LIMIT 1`,
    [companyId, workerId, phoneTime.now() - RECENT_ACTIVITY_MS],
  );
  const { projectId, projectName } = entry ?? {};
  const checkInTs = finiteOrNull(entry?.checkInTs);
  const updatedAt = finiteOrNull(entry?.updatedAt);
  if (typeof projectId !== 'string' || typeof projectName !== 'string' || checkInTs === null || updatedAt === null) {
    return null;
  }
  const serverEntryId = trimmedOrNull(entry?.serverEntryId);
  const checkOutTs = finiteOrNull(entry?.checkOutTs);
  return { workerId, projectId, projectName, serverEntryId, checkInTs, checkOutTs, updatedAt };
}

/** Removes whatever stands under the core's own name: no worker's hours are among it. Never rejects. */
export async function purgeSyntheticOfflineV2Entries(): Promise<void> {
  try {
    const database = await openOfflineV2Database();
    const found = await database?.first<{ rows: number }>(
      'SELECT count(*) AS rows FROM time_entries_v2 WHERE worker_id = ?',
      [PLACEHOLDER_WORKER_ID],
    );
    if (!database || !found?.rows) return;
    await runAtomicTransaction(database, 'offline_v2_purge_synthetic_worker', async () => {
      for (const table of ['outbox_v2', 'time_entries_v2', 'sessions']) {
        await database.run(`DELETE FROM ${table} WHERE worker_id = ?`, [PLACEHOLDER_WORKER_ID]);
      }
    });
  } catch {
    // The next resolution tries again.
  }
}
