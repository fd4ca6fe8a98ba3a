/*
 * Finds the visit that was still open when the last process ended and makes the service hold it.
 * The crash record is asked first, and only without an active record in it is the session loaded
 * through the resolver. Whatever is found is checked for being forgotten before it is used, and
 * then the resolver's answer outranks the snapshot. Sensing is started last, from the session that
 * the service holds by then.
 */
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { contextOf } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { type ActiveWorkSession, stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { dropUndefined } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { forgetStoredSession, holdCanonicalSession, holdSession, RELOAD, resolveSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from './owner';
import { letGoOfForgotten } from './reset';
import type { ActiveSession } from './types';

/** Takes up the visit that an earlier process left open. Listeners are told however it ends. */
export async function initialize(service: TimeTrackingService): Promise<void> {
  try {
    await takeUpSession(service, (snapshot, isPreserved) => takeUpSnapshot(service, snapshot, isPreserved));
  } finally {
    service.notifyListeners();
  }
}

/** `takeUpSnapshot` is given what the crash record has of a visit that is still open. */
export async function takeUpSession(
  service: TimeTrackingService,
  takeUpSnapshot: (snapshot: ActiveWorkSession, isPreserved: boolean) => Promise<void>,
): Promise<void> {
  const { recovered, session, startupDisposition = 'resolved_none' } = await stateRecoveryService.initialize();
  // Only when recovery found nothing at all may the pointer be touched. A failure here is
  // swallowed, since the load below has to run in any case.
  if (startupDisposition === 'resolved_none' && !recovered && !session) {
    await forgetEarlierDay().catch(() => undefined);
  }
  const snapshot = session?.status === 'active' ? session : null;
  if (!snapshot) await service.loadActiveSession();
  const found = snapshot ?? service.activeSession;
  // Asked before sensing starts, so that none is begun for a visit that is about to be let go.
  if (found && (await isForgotten(found))) {
    await letGoOfForgotten(service);
    return;
  }
  if (snapshot) await takeUpSnapshot(snapshot, startupDisposition === 'unresolved_preserve');
  void service.ensureTrackingRuntimeForSession(service.activeSession);
}

/** A pointer of another day, to a visit that nothing else knows of. */
async function forgetEarlierDay(): Promise<void> {
  const { session } = await activeSessionPointer.read();
  if (!session || session.date === toRomaniaDateKey(phoneTime.now())) return;
  // A pointer that belongs to another worker than the one signed in stays where it is.
  if (hasWorkerIdentityMismatch(session.workerId, resolveAuthenticatedWorkerId())) return;
  await forgetStoredSession();
}

async function takeUpSnapshot(
  service: TimeTrackingService,
  snapshot: ActiveWorkSession,
  isPreserved: boolean,
): Promise<void> {
  const resolution = await resolveSession(service, { ...RELOAD, workerId: snapshot.workerId });
  service.recordAuthorityResolution(resolution);
  // An unresolved start with no canonical session is the one case that goes on to the snapshot:
  // the resolver's silence does not prove there that the visit is over.
  if (resolution.canonicalSession || !isPreserved) {
    await holdCanonicalSession(service, resolution);
    if (!resolution.canonicalSession) await service.loadActiveSession();
    return;
  }
  holdSession(service, fromSnapshot(snapshot));
  await service.saveActiveSession();
}

/**
 * Undefined fields are dropped. Without a stored entry id one is built from the check-in time, so
 * 1000 gives "local-1000", and the same snapshot gives the same id at each start.
 */
export function fromSnapshot(snapshot: ActiveWorkSession): ActiveSession {
  const { workerId, projectId, projectName, checkInTime, clockOffsetMs, date, lastLatitude, lastLongitude } = snapshot;
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName: projectName ?? '',
    checkInTime,
    clockOffsetMs,
    date,
    ...contextOf(snapshot),
    checkInLocation: lastLatitude ? { latitude: lastLatitude, longitude: lastLongitude } : undefined,
    localEntryId: snapshot.localEntryId ?? `local-${checkInTime}`,
    offlineV2SessionId: snapshot.offlineV2SessionId,
    offlineV2EntryId: snapshot.offlineV2EntryId,
  });
}
