import type { NativeProviderState } from '#platform/attendanceCore';
import { sessionAuthorityResolver, sessionsMatch } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { holdSession } from './heldSession';
import type { TimeTrackingService } from './index';
import type { ActiveSession } from './types';

export interface MirrorOptions {
  /** Without a reason the native core keeps showing what it shows. */
  clearNativeProjectionReason?: string;
  clearNativeProjectionSession?: ActiveSession | null;
}

/**
 * Leaves the stored pointer, the ledger, the native core and the crash record with this session, or with none. What the
 * ledger refuses is held no longer. Answers the state of the native provider when its projection was cleared.
 */
export async function syncCanonicalSessionMirrors(
  service: TimeTrackingService,
  session: ActiveSession | null,
  options: MirrorOptions = {},
): Promise<NativeProviderState | null> {
  return repeatInMirrors(await mirrorThroughLedger(service, session), options);
}

/** In the crash record and the native core: what holds the visit itself has it already. */
export async function repeatInMirrors(
  session: ActiveSession | null,
  { clearNativeProjectionReason, clearNativeProjectionSession = null }: MirrorOptions,
): Promise<NativeProviderState | null> {
  if (session) {
    await mirrorToCrashRecord(session).catch(() => undefined);
    return null;
  }
  await stateRecoveryService.discardRecovery().catch(() => undefined);
  return clearNativeProjectionReason
    ? sessionAuthorityResolver.clearStaleNativeProjection(clearNativeProjectionReason, clearNativeProjectionSession)
    : null;
}

async function mirrorThroughLedger(
  service: TimeTrackingService,
  session: ActiveSession | null,
): Promise<ActiveSession | null> {
  const holdInPlaceOfGiven = (confirmed: ActiveSession | null) => {
    if (session && service.activeSession === session) holdSession(service, confirmed && { ...confirmed });
  };
  const prepared = await sessionAuthorityResolver.prepareSessionForMirrors(session);
  if (prepared) holdInPlaceOfGiven(prepared);
  await sessionAuthorityResolver.syncLocalMirrors(prepared ?? session);
  if (prepared || !session) return prepared;

  // The ledger may have taken the session in just now.
  const adopted = await sessionAuthorityResolver.prepareSessionForMirrors(session);
  holdInPlaceOfGiven(adopted);
  return adopted;
}

async function mirrorToCrashRecord(session: ActiveSession): Promise<void> {
  const current = stateRecoveryService.getCurrentSession();
  if (current?.status === 'active') {
    if (sessionsMatch(current, session)) return;
    await stateRecoveryService.discardRecovery();
  }
  await startCrashRecord(session);
}

/** The record from which a killed process takes the visit up again. */
export function startCrashRecord(session: ActiveSession): Promise<void> {
  return stateRecoveryService.startSession(
    session.workerId,
    session.projectId,
    session.projectName,
    session.checkInLocation?.latitude,
    session.checkInLocation?.longitude,
    session.localEntryId,
    session.offlineV2SessionId,
    session.offlineV2EntryId,
    session.checkInTime,
    session,
  );
}
