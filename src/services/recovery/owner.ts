import { useAuthStore } from '@/store/authStore';
import { agreeIn } from './formats';
import type { WorkerScope } from './scope';

/** A renewed token is another owner: the grant was given to the session before it. */
export interface RecoveryOwner extends WorkerScope {
  sessionToken: string;
}

export function readRecoveryOwner(): RecoveryOwner | null {
  const { isAuthenticated, sessionToken, user, workerId: ofSession } = useAuthStore.getState();
  const companyId = String(user?.companyId ?? '');
  const workerId = ofSession || user?.workerId;
  return isAuthenticated && sessionToken && companyId && workerId ? { companyId, workerId, sessionToken } : null;
}

export function isSameOwner(a: RecoveryOwner | null, b: RecoveryOwner | null): boolean {
  return a && b ? agreeIn(a, b, ['companyId', 'workerId', 'sessionToken']) : a === b;
}
