import type { AuthFields } from './auth/types';

/** Names the one session whose private records may be shown now; null while there is none. A new token gives a new key. */
export function workerPrivateSessionKey(state: AuthFields): string | null {
  const { isAuthenticated, isLoading, needsReLogin, sessionToken, user, sessionGeneration } = state;
  const workerId = state.workerId ?? user?.workerId;
  if (!isAuthenticated || isLoading || needsReLogin || !sessionToken) return null;
  if (!user?.companyId || !workerId || workerId !== user.workerId) return null;
  return JSON.stringify([user.companyId, workerId, sessionToken, sessionGeneration]);
}
