import { findOfflineV2Store } from '@/database/findLedger';
import { isSameArrival } from '@/database/offlineV2/sameVisit';
import { VISIT_NOT_ACTIVE } from '@/database/offlineV2/store/adoption';
import { type ActiveSession, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { anchorServerTime } from '@/services/offlineSync/serverTimeAnchor';
import { errorText } from '@/utils/errorText';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { byClock, MIN_CORRECTION_MS, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { longestShiftMs } from '../forgottenVisit';
import { getAuthScopeForWorker, getRecentLocalActivity, listOfflineV2OpenEntries } from './ledger';
import { shouldHardProtectLocalOpenEntries } from './payrollOpenEntryGuard';
import { mapOfflineV2EntryToActiveSession, mapServerEntryToActiveSession, type ServerOpenEntry } from './sessions';

/** Whether what this phone knows contradicts the server's open visit. Fails when the ledger cannot be read. */
export async function shouldBlockServerBootstrap(
  workerId: string | null,
  serverSession: ActiveSession | null,
): Promise<boolean> {
  if (!workerId || !serverSession) return false;
  // The server may have the visit under a check-in time that was set right on the way.
  const isOther = ({ serverEntryId }: { serverEntryId: string | null }) => serverEntryId !== serverSession.localEntryId;
  const openEntries = await listOfflineV2OpenEntries(workerId);
  if (!openEntries) throw new Error('offline_v2_open_entries_unreadable');
  if (openEntries.length === 0) return false;
  const others = openEntries.filter(isOther);
  const hardWindowMs = await longestShiftMs();
  if (shouldHardProtectLocalOpenEntries(others, serverSession, phoneTime.now(), { hardWindowMs })) return true;

  const recent = await getRecentLocalActivity(workerId);
  if (!recent || recent.checkOutTs !== null || !isOther(recent)) return false;
  return !isSameArrival(recent, visitOf(serverSession));
}

/** Takes the server's open visit over into the ledger: the worker checked in elsewhere, or this phone was emptied. */
export async function bootstrapCanonicalFromServer(
  serverEntry: ServerOpenEntry | null | undefined,
): Promise<ActiveSession | null> {
  const store = findOfflineV2Store();
  const session = mapServerEntryToActiveSession(serverEntry);
  const serverEntryId = trimmedOrNull(serverEntry?._id);
  const { companyId } = getAuthScopeForWorker(session?.workerId);
  if (!store || !session || !serverEntryId || !companyId) return null;

  const { workerId, projectId, projectName, checkInTime, date } = session;
  const operationId = `server_bootstrap_${serverEntryId}`;
  // The core takes a check-in for the phone's time, and its check-out is set right by the clock's error.
  await anchorServerTime();
  const offsetMs = serverTimeOffsetService.likelyOffsetMs();
  // The clock is behind, by nobody knows how much: the core would add the wait for this check-in to the visit.
  if (offsetMs === null && checkInTime > phoneTime.now() + MIN_CORRECTION_MS) return null;
  const phoneCheckInTs = byClock(checkInTime, offsetMs);
  if (getAuthScopeForWorker(workerId).companyId !== companyId) return null;
  try {
    const { entryId } = await offlineSyncService.runNativeAttendanceMaterializationExclusive(() =>
      store.mirrorServerCheckIn({
        companyId,
        workerId,
        projectId,
        projectName,
        serverEntryId,
        checkInTs: checkInTime,
        phoneCheckInTs,
        dateKey: date,
        operationId,
        idempotencyKey: operationId,
      }),
    );
    // Whoever came first has chosen its time.
    const known = (await listOfflineV2OpenEntries(workerId))?.find((entry) => entry.entryId === entryId);
    return known ? mapOfflineV2EntryToActiveSession(known) : null;
  } catch (error) {
    // The phone knows the end of this visit, and the server will.
    if (errorText(error).includes(VISIT_NOT_ACTIVE)) return null;
    throw error;
  }
}
