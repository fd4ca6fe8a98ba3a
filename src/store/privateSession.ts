import type { AuthFields } from './auth/types';
import { consentOwner } from './authStore';
import { hasUsableSession } from './signedIn';

/** Names the one session whose private records may be shown now; null while there is none. A new token gives a new key. */
export function workerPrivateSessionKey(state: AuthFields): string | null {
  const { companyId, workerId } = consentOwner(state);
  if (!hasUsableSession(state) || !companyId || !workerId || workerId !== state.user?.workerId) return null;
  return JSON.stringify([companyId, workerId, state.sessionToken, state.sessionGeneration]);
}
