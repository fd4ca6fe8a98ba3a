import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import type { AuthFields } from './auth/types';
import {
  type CompleteSessionOwner,
  consentOwner,
  isCompleteOwner,
  isSameOwner,
  type SessionOwner,
  useAuthStore,
} from './authStore';

/** Workers of demonstrations, which earlier versions had, are unknown to the server. */
export function isRealWorker(workerId: string | null): workerId is string {
  return workerId !== null && !workerId.startsWith('demo-');
}

/** A session by its worker, its sign-in and its token. */
export interface SessionScope extends SessionOwner {
  sessionToken: string | null;
  /** Null for a session of the first versions, which counted no sign-ins. */
  sessionGeneration: number | null;
}

/** Null while nobody is signed in, or while the company or the worker is unknown. */
export function readSignedInWorker(): CompleteSessionOwner | null {
  const owner = consentOwner(useAuthStore.getState());
  return isCompleteOwner(owner) ? owner : null;
}

/** Whether it is the signed-in worker's. What belongs to nobody never is, whoever is signed in. */
export function isSignedIn(owner: SessionOwner | null | undefined): boolean {
  return isSameOwner(owner, readSignedInWorker());
}

function isSameSignIn(one: SessionScope, other: SessionScope): boolean {
  return (
    one.workerId !== null &&
    one.workerId === other.workerId &&
    one.companyId === other.companyId &&
    one.sessionGeneration === other.sessionGeneration
  );
}

/** A renewed token is another session, also for the same worker. */
export function isSameSession(one: SessionScope | null | undefined, other: SessionScope | null | undefined): boolean {
  return Boolean(one && other && isSameSignIn(one, other) && one.sessionToken === other.sessionToken);
}

/**
 * Who was signed in at one moment, as far as known. What began for him asks again after each wait, before it writes,
 * shows or sends anything.
 */
export class CapturedSession implements SessionScope {
  readonly companyId: string | null;
  readonly workerId: string | null;
  readonly sessionToken: string | null;
  readonly sessionGeneration: number | null;

  constructor(state: Pick<AuthFields, 'user' | 'workerId' | 'sessionToken' | 'sessionGeneration'>) {
    const generation = finiteOrNull(state.sessionGeneration);
    ({ companyId: this.companyId, workerId: this.workerId } = consentOwner(state));
    this.sessionToken = trimmedOrNull(state.sessionToken);
    this.sessionGeneration = generation === null ? null : Math.trunc(generation);
  }

  isCurrent(): boolean {
    return isSameSession(this, captureSession());
  }

  /** For what may take so long that the token is renewed meanwhile. */
  isSameSignIn(): boolean {
    return isSameSignIn(this, captureSession());
  }
}

export function captureSession(): CapturedSession {
  return new CapturedSession(useAuthStore.getState());
}

/** A session under which something can be sent. */
export interface CompleteSession extends CompleteSessionOwner {
  sessionToken: string;
  sessionGeneration: number | null;
}

/** Null while the company, the worker or the token is unknown. */
export function captureCompleteSession(): (CapturedSession & CompleteSession) | null {
  const session = captureSession();
  const isComplete = (one: CapturedSession): one is CapturedSession & CompleteSession =>
    isCompleteOwner(one) && one.sessionToken !== null;
  return isComplete(session) ? session : null;
}

/** As far as the phone knows, the server takes what comes under this session. */
export function hasUsableSession(state: AuthFields = useAuthStore.getState()): boolean {
  const { isAuthenticated, isLoading, sessionToken, needsReLogin } = state;
  return isAuthenticated && !isLoading && !needsReLogin && trimmedOrNull(sessionToken) !== null;
}

/**
 * Whether what is this worker's may go to the office now: he is signed in, his session is usable, and the office still
 * takes something from this version of the application. The one exception is what a kiosk took down
 * (`offlineSync/kioskCustody.ts`). Attendance tries a session that seems to have ended, too: only the server knows.
 */
export function maySend(owner: SessionOwner | null | undefined, { evenWhenEnded = false } = {}): boolean {
  const session = useAuthStore.getState();
  return session.upgradeRequired !== true && (evenWhenEnded || hasUsableSession(session)) && isSignedIn(owner);
}
