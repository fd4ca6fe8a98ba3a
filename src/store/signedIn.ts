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

/** One person's time on this phone: from his sign-in to his sign-out, however often the server renews his token. */
export interface SignIn extends SessionOwner {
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

/** What belongs to nobody is never the same. */
export function isSameSignIn(one: SignIn | null | undefined, other: SignIn | null | undefined): boolean {
  return (
    Boolean(one?.workerId) &&
    one?.workerId === other?.workerId &&
    one?.companyId === other?.companyId &&
    one?.sessionGeneration === other?.sessionGeneration
  );
}

/**
 * Who was signed in at one moment, as far as known. What began for him asks again after each wait, before it writes,
 * shows or sends anything.
 */
export class CapturedSession implements SignIn {
  readonly companyId: string | null;
  readonly workerId: string | null;
  readonly sessionGeneration: number | null;

  constructor(state: Pick<AuthFields, 'user' | 'workerId' | 'sessionGeneration'>) {
    const generation = finiteOrNull(state.sessionGeneration);
    ({ companyId: this.companyId, workerId: this.workerId } = consentOwner(state));
    this.sessionGeneration = generation === null ? null : Math.trunc(generation);
  }

  isCurrent(): boolean {
    return isSameSignIn(this, captureSession());
  }

  /** What a call of his carries at this moment. It is renewed daily, so nobody keeps it. */
  token(): string | null {
    return this.isCurrent() ? trimmedOrNull(useAuthStore.getState().sessionToken) : null;
  }
}

export function captureSession(): CapturedSession {
  return new CapturedSession(useAuthStore.getState());
}

/** A session under which something can be sent. */
export type CompleteSession = CapturedSession & CompleteSessionOwner;

/** Null while the company, the worker or the token is unknown. */
export function captureCompleteSession(): CompleteSession | null {
  const session = captureSession();
  const isComplete = (one: CapturedSession): one is CompleteSession => isCompleteOwner(one) && one.token() !== null;
  return isComplete(session) ? session : null;
}

/** As far as the phone knows, the server takes what comes under this session. */
export function hasUsableSession(state: AuthFields = useAuthStore.getState()): boolean {
  const { isAuthenticated, isLoading, sessionToken, needsReLogin } = state;
  return isAuthenticated && !isLoading && !needsReLogin && trimmedOrNull(sessionToken) !== null;
}

/** Names the one sign-in whose private records may be shown now; null while there is none. */
export function workerPrivateSessionKey(state: AuthFields): string | null {
  const { companyId, workerId, sessionGeneration } = new CapturedSession(state);
  if (!hasUsableSession(state) || !companyId || !workerId || workerId !== state.user?.workerId) return null;
  return JSON.stringify([companyId, workerId, sessionGeneration]);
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

export { CONSENT_KEY } from './auth/consentRecords';

/** What he has said about automatic attendance. A process without screens has not read that yet. */
export async function knownTrackingConsent(): Promise<boolean | null> {
  const { trackingConsentAccepted, loadTrackingConsent } = useAuthStore.getState();
  if (trackingConsentAccepted === null) await loadTrackingConsent();
  return useAuthStore.getState().trackingConsentAccepted;
}
