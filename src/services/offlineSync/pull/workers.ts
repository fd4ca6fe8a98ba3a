/*
 * Brings workers onto the phone and, for a session without a token, follows up on those whom the
 * company's list has dropped. With a token there is at most one worker, taken from the bootstrap
 * or else put together from the signed-in state. Changed records are written first, then stale
 * ones removed, and then ledger data and possibly the session itself follow. The engine's set of
 * workers with failed pushes holds that last part back.
 */
import type { OfflineWorker, Unsaved } from '@/database/asyncStorageDb';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { convex } from '@/services/foundation/convex';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { findOfflineSyncPartner, offlineSyncPartner } from '../partners';
import { withTimeout } from '../timing';
import { changedRecords, noteStoredRecords } from './changedRecords';
import type { PullScope } from './scope';

interface ServerWorker {
  _id: string;
  companyId?: string | null;
  name?: string;
  role?: string;
  phone?: string;
  hourlyRate?: number;
  isActive?: boolean;
}

const REMOVED = 'worker_removed_from_server';

/** Answers how many workers came. */
export async function pullWorkers(scope: PullScope): Promise<number> {
  const workers = await listWorkers(scope);
  // An empty answer ends here, before any removal, so it cannot clear the phone of workers.
  if (workers.length === 0 || !scope.session.isCurrent()) return 0;
  // The first worker's company stands in for those that name none, and the stored one is used if
  // the first names none either.
  const companyId = workers[0]!.companyId || scope.storedCompanyId;
  const offlineDb = offlineSyncPartner('offlineDb');
  // Read before anything is removed, since the removals are worked out from it below. If the read
  // fails, the list is empty and no removal is followed up.
  const known = companyId ? await offlineDb.getWorkers(companyId).catch(() => []) : [];
  const records = workers.map((worker) => toStoredWorker(worker, companyId));
  const changed = changedRecords('workers', records, known);
  if (changed.length > 0) await offlineDb.bulkUpsertWorkers(changed);
  // With a token the list holds just one worker, and removing by it would take all the others.
  if (!scope.hasToken) {
    const listed = workers.map(({ _id }) => _id);
    await offlineDb.removeStaleWorkers(listed);
    // With a and b known and only a listed, this gives b. Records without a server id are passed
    // over.
    const removed = known.flatMap(({ convex_id }) => (convex_id && !listed.includes(convex_id) ? [convex_id] : []));
    if (companyId && removed.length > 0) await followRemovals(scope, companyId, removed);
  }
  noteStoredRecords('workers', records);
  return workers.length;
}

async function listWorkers({ hasToken, bootstrap, storedCompanyId }: PullScope): Promise<ServerWorker[]> {
  if (!hasToken) return recordsOf(await withTimeout(convex.query<ServerWorker[]>('workers:list')));
  if (bootstrap?.status === 'ok' && bootstrap.worker) return [bootstrap.worker];
  const session = useAuthStore.getState();
  const { user } = session;
  const { workerId: _id, companyId: own } = consentOwner(session);
  const companyId = own ?? storedCompanyId;
  // Without both ids no record can be made, so the pull answers 0.
  if (!_id || !companyId) return [];
  const fullName = (user as { fullName?: string } | null)?.fullName;
  const name = user?.name || fullName || 'Muncitor';
  return [{ _id, companyId, name, role: user?.role, phone: user?.phone, isActive: true }];
}

function toStoredWorker(worker: ServerWorker, companyId: string | null): Unsaved<OfflineWorker> {
  return {
    convex_id: worker._id,
    company_id: worker.companyId || companyId || '',
    name: worker.name ?? '',
    role: worker.role,
    phone: worker.phone,
    hourly_rate: worker.hourlyRate,
    is_active: worker.isActive === true ? 1 : 0,
    synced: 1,
    updated_at: phoneTime.now(),
  };
}

/** What the company's list no longer names leaves the phone, but never attendance that has not been sent. */
async function followRemovals({ engine, session }: PullScope, companyId: string, removed: string[]): Promise<void> {
  const unsent = engine.offlineV2AttendancePushFailedWorkerIds;
  const protectedId = await workerOfLedgerVisit().catch(() => null);
  // With a, b and c removed, b among the unsent and c on the visit in the ledger, only a is
  // purged.
  const purgeable = removed.filter((id) => id !== protectedId && !unsent.has(id));
  if (purgeable.length > 0) await engine.offlineV2Store?.purgeWorkers(companyId, purgeable).catch(() => undefined);

  const { markSessionInvalid } = useAuthStore.getState();
  const workerId = engine.getAuthenticatedWorkerId();
  // Goes on only if the signed-in worker is among the removed and has nothing unsent; otherwise
  // the session is left as it is.
  if (!session.isCurrent() || !workerId || !removed.includes(workerId) || unsent.has(workerId)) return;
  await findOfflineSyncPartner('sessionAuthorityResolver')
    ?.clearStaleNativeProjection(REMOVED)
    .catch(() => undefined);
  // Tested again, because somebody else may have signed in while the projection was being cleared.
  if (session.isCurrent()) await markSessionInvalid(REMOVED).catch(() => undefined);
}

async function workerOfLedgerVisit(): Promise<string | null> {
  const { session, pointerKind } = await activeSessionPointer.read();
  // Any one of the three signs is enough to count the visit as one of the ledger.
  const isInLedger = pointerKind === 'offline_v2_mirror' || session?.offlineV2EntryId || session?.offlineV2SessionId;
  return isInLedger ? (session?.workerId ?? null) : null;
}
