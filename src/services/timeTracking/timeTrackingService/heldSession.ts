import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { reportFailure } from '@/services/offlineSync/reporting';
import {
  type SessionAuthorityOptions,
  type SessionAuthorityResolution,
  sessionAuthorityResolver,
  sessionsMatch,
} from '@/services/sessionAuthority/sessionAuthorityResolver';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import type { TimeTrackingService } from './index';
import { resolveAuthenticatedWorkerId } from './owner';
import { syncEngine } from './partners';
import type { ActiveSession, SessionListener } from './types';

/** A reload only looks: it neither moves native attendance nor takes the server's word. */
export const RELOAD: SessionAuthorityOptions = {
  materializeNativeOutbox: false,
  bootstrapFromServer: false,
  allowDirectNativeCheckoutRecovery: false,
};

/** Holds another session, or none. Sensing that runs for an earlier visit ends here, whoever ended the visit. */
export function holdSession(service: TimeTrackingService, session: ActiveSession | null): void {
  const previous = service.activeSession;
  service.activeSession = session;
  if (session ? previous && !sessionsMatch(previous, session) : previous || service.trackingRuntimeSessionKey) {
    service.stopTrackingRuntime(previous);
  }
}

/** Asks again when a check-in or check-out ended in the meantime: the answer would be of the time before it. */
export async function resolveSession(
  service: TimeTrackingService,
  options: SessionAuthorityOptions,
): Promise<SessionAuthorityResolution> {
  for (;;) {
    const { transitions } = service;
    const resolution = await sessionAuthorityResolver.resolve(options);
    if (service.transitions === transitions) return resolution;
  }
}

/** Never rejects. Listeners are not told. */
export async function loadActiveSession(service: TimeTrackingService): Promise<void> {
  try {
    const workerId = resolveAuthenticatedWorkerId() ?? service.activeSession?.workerId;
    const resolution = await resolveSession(service, { ...RELOAD, workerId });
    service.recordAuthorityResolution(resolution);
    await holdCanonicalSession(service, resolution);
  } catch {
    holdUnknown(service);
  }
}

/** Nothing is known of the visit, and so its sensing goes on. */
export function holdUnknown(service: TimeTrackingService): void {
  service.activeSession = null;
  service.recordLocalAuthoritySource('none');
}

/** Takes what the resolver found, and leaves pointer, crash record and native core with the same. */
export async function holdCanonicalSession(
  service: TimeTrackingService,
  { canonicalSession, staleNativeProjection, nativeProjectionSession }: SessionAuthorityResolution,
): Promise<void> {
  holdSession(service, canonicalSession && { ...canonicalSession });
  // They only repeat what was found: on a full disk the worker is still at work.
  await service
    .syncCanonicalSessionMirrors(
      service.activeSession,
      !canonicalSession && staleNativeProjection
        ? {
            clearNativeProjectionReason: 'no_canonical_local_session',
            clearNativeProjectionSession: nativeProjectionSession,
          }
        : {},
    )
    .catch((error) => reportFailure(error, 'held_session_mirrors_not_written'));
}

/** The pointer goes last: by it the next start finds what a killed one has left. */
export async function forgetStoredSession(): Promise<void> {
  await stateRecoveryService.discardRecovery();
  await activeSessionPointer.remove();
}

export async function refreshActiveSessionFromStorage(service: TimeTrackingService): Promise<ActiveSession | null> {
  await service.loadActiveSession();
  service.notifyListeners();
  // Slow sensors keep nobody from seeing the visit.
  void service.ensureTrackingRuntimeForSession(service.activeSession);
  return service.activeSession;
}

/**
 * A visit that the core has ended is over for its reminders, too: with the application closed nobody else looks, and it
 * would count as attendance that is still on its way.
 */
export async function letGoOfEndedVisit(service: TimeTrackingService): Promise<void> {
  const { critical: isOrphaned } = await syncEngine().getActiveSessionMirrorConsistency();
  if (isOrphaned) await service.loadActiveSession();
}

/** Leaves the stored pointer with the held session, or without any. */
export async function saveActiveSession({ activeSession }: TimeTrackingService): Promise<void> {
  await (activeSession ? activeSessionPointer.write(activeSession) : activeSessionPointer.remove());
}

/** The listener hears of the held session at once, and then of every change. */
export function subscribe(service: TimeTrackingService, listener: SessionListener): () => void {
  service.listeners.add(listener);
  listener(service.activeSession);
  return () => {
    service.listeners.delete(listener);
  };
}

export function notifyListeners(service: TimeTrackingService): void {
  for (const listener of [...service.listeners]) {
    try {
      listener(service.activeSession);
    } catch (error) {
      console.error('[TimeTrackingService] Session listener failed:', error);
    }
  }
}

/** Answers the function that gives the lock back. */
export function acquireOperationMutex(service: TimeTrackingService): Promise<() => void> {
  return new Promise((acquired) => {
    void service.operationLockChain(() => new Promise<void>((release) => acquired(release)));
  });
}
