import { findOfflineV2Store } from '@/database/findLedger';
import { VISIT_NOT_ACTIVE } from '@/database/offlineV2/store/adoption';
import { reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { errorText } from '@/utils/errorText';
import { dropUndefined, finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { holdSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from './owner';
import type { ActiveSession, ServerCheckIn } from './types';

/** Takes over a visit that the server has open, in place of whatever is held. Rejects when this phone knows its end. */
export async function setActiveSessionFromServer(
  service: TimeTrackingService,
  projectId: string,
  projectName: string,
  workerId: string,
  { serverEntryId, checkInTs, operationId }: ServerCheckIn,
): Promise<void> {
  // A colleague may sign in while the server answers. Its worker hears of the visit from the server when he is back.
  const isForeign = () => hasWorkerIdentityMismatch(workerId, resolveAuthenticatedWorkerId());
  const entryId = trimmedOrNull(serverEntryId);
  const checkInTime = finiteOrNull(checkInTs) ?? phoneTime.now();
  const checkInLocation = await service.getCurrentLocation({ workerId, projectId });
  if (isForeign()) return;
  const session = dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    checkInTime,
    checkInLocation: checkInLocation ?? undefined,
    date: toRomaniaDateKey(checkInTime),
    localEntryId: entryId ?? `server-${checkInTime}`,
  });
  if (entryId) await mirrorToLedger(session, entryId, operationId);
  if (isForeign()) return;
  const source = session.offlineV2EntryId ? 'server_bootstrap' : 'legacy';
  service.transitions += 1;
  holdSession(service, session);
  await service.syncCanonicalSessionMirrors(session);
  service.recordLocalAuthoritySource(source);
  service.notifyListeners();
}

async function mirrorToLedger(session: ActiveSession, serverEntryId: string, operationId?: string): Promise<void> {
  const store = findOfflineV2Store();
  const { companyId } = resolveCriticalTelemetryContext();
  if (!store || !companyId) return;
  const { workerId, projectId, projectName, checkInTime: checkInTs, date: dateKey } = session;
  try {
    const visit = { companyId, workerId, projectId, projectName, serverEntryId, checkInTs, dateKey, operationId };
    const { sessionId, entryId } = await store.mirrorServerCheckIn(visit);
    session.offlineV2SessionId = sessionId;
    session.offlineV2EntryId = entryId;
  } catch (error) {
    // Held all the same, it would be recorded here as another visit.
    if (errorText(error).includes(VISIT_NOT_ACTIVE)) throw error;
    reportFailure(error, 'offline_v2_mirror_server_checkin_failed');
  }
}
