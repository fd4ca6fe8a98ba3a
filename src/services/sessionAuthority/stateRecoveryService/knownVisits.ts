import { getCurrentCompanyId, offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import type { OpenCanonicalSession } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import type { ActiveWorkSession } from './snapshot';

async function findInLedger({ workerId, projectId }: ActiveWorkSession, checkInTs: number, toleranceMs: number) {
  const store = findOfflineV2Store();
  const companyId = getCurrentCompanyId();
  if (!store || !companyId) return [];
  const query = { companyId, workerId, projectId, checkInTs, toleranceMs, requireOpen: false };
  return (await store.resolveEntryLinkage(query)).candidates;
}

/** Whether the ledger has the visit, without a departure: also one that was interrupted. It will get one there. */
export async function lacksDepartureInLedger(session: ActiveWorkSession): Promise<boolean> {
  const visits = await findInLedger(session, session.checkInTime, CHECKIN_TOLERANCE_MS);
  return visits.some(({ checkOutTs }) => checkOutTs === null);
}

/** Whether the ledger has the visit, and it does not go on: it was checked out or interrupted. */
export async function isOverInLedger(session: ActiveWorkSession): Promise<boolean> {
  const visits = await findInLedger(session, session.checkInTime, CHECKIN_TOLERANCE_MS);
  const isActive = (visit: OpenCanonicalSession) =>
    isAttendanceOperationallyActive(visit.checkOutTs, visit.operationalState);
  return visits.length > 0 && !visits.some(isActive);
}

/** Whether an entry of this worker and project with the very same check-in is there already. */
export async function isEntryKnown(session: ActiveWorkSession, checkIn: number): Promise<boolean> {
  if (findOfflineV2Store()) return (await findInLedger(session, checkIn, 0)).length > 0;
  const entries = await offlineDb.getTimeEntriesByWorker(session.workerId);
  return entries.some((entry) => entry.project_id === session.projectId && entry.check_in === checkIn);
}
