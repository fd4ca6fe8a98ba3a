import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession, maySend, readSignedInWorker } from '@/store/signedIn';
import type { QuantityScope } from './worksiteQuantitiesStore';

/** Null for everybody but a signed-in site chief. */
export function currentQuantityScope(): QuantityScope | null {
  return useAuthStore.getState().user?.role === 'sef_santier' ? readSignedInWorker() : null;
}

export function noSessionError(): Error {
  const code = 'session_not_found';
  return Object.assign(new Error(code), { data: { code, message: code } });
}

/** The session of this chief alone: whoever has signed in meanwhile sends nothing of another's. */
export function requireSessionOf(scope: QuantityScope): CapturedSession {
  const session = captureSession();
  if (!currentQuantityScope() || !session.token() || !maySend(scope, { evenWhenEnded: true })) throw noSessionError();
  return session;
}
