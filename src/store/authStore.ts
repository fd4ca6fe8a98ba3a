import { createAuthStore } from './auth/createAuthStore';
import { readEndedSession } from './auth/endedSession';
import { type CompleteSessionOwner, consentOwner, isCompleteOwner, isSameOwner } from './auth/owner';
import type { SessionOwnerListener } from './auth/partners';
import type { AuthState } from './auth/types';

export { companyNameFromSession } from './auth/companyName';
export { readStoredWorkerSessionSnapshot } from './auth/credentials';
export {
  type CompleteSessionOwner,
  consentOwner,
  isCompleteOwner,
  isSameOwner,
  type SessionOwner,
  workerIdsOf,
} from './auth/owner';
export type {
  CriticalUnsyncedSummary,
  LocalAttendanceData,
  PreservedWorkerBreakdown,
  SessionOwnerListener,
  SessionPartners,
  WaitingAttendance,
} from './auth/partners';
export type * from './auth/types';
export { getSessionVersionGateMessage, type SessionVersionGateState } from './auth/versionGate';

const session = createAuthStore();

/** Who is signed in on this phone. */
export const { useAuthStore, endLeftSessions } = session;

/** Lets services take part in sign-in, consent and sign-out. */
export const { register: registerSessionPartners, replace: replaceSessionPartners } = session.partners;

/** Whom the office has signed out, and who may still be at work. */
export function readWorkerOfEndedSession(): Promise<CompleteSessionOwner | null> {
  return readEndedSession(useAuthStore.getState());
}

/**
 * Tells of every change of the worker, at the moment of the change: whoever keeps something of one worker in memory
 * drops it here, before anybody can read it as the next worker's. Answers its stop.
 */
export function onSessionOwnerChange(listener: SessionOwnerListener): () => void {
  const ownerOf = (state: AuthState) => {
    const owner = consentOwner(state);
    return state.isAuthenticated && isCompleteOwner(owner) ? owner : null;
  };
  return useAuthStore.subscribe((state, earlier) => {
    const [now, before] = [ownerOf(state), ownerOf(earlier)];
    if ((now || before) && !isSameOwner(now, before)) listener(now, before);
  });
}

void session.start();
