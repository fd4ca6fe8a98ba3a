import { useAuthStore } from '@/store/authStore';
import { isFilled } from '@/utils/plainData';

/** Whose notifications a step deals with, and under which session. */
export interface NotificationScope {
  companyId: string;
  workerId: string;
  ownerKey: string;
  sessionToken: string;
  sessionGeneration: number | null;
  epoch: number;
}

let epoch = 0;
/** Its worker has left, although the session store may still hold it for a moment. */
let revoked: NotificationScope | null = null;

function readScope(): NotificationScope | null {
  const session = useAuthStore.getState();
  const { isLoading, isAuthenticated, needsReLogin, sessionToken, sessionGeneration, user } = session;
  if (isLoading || !isAuthenticated || needsReLogin || !sessionToken) return null;
  const companyId = user?.companyId;
  const workerId = session.workerId || user?.workerId || user?.id;
  if (!isFilled(companyId) || !isFilled(workerId)) return null;
  const ownerKey = JSON.stringify([companyId, workerId]);
  return { companyId, workerId, ownerKey, sessionToken, sessionGeneration, epoch };
}

function isSameSession(one: NotificationScope | null, other: NotificationScope | null): boolean {
  return (
    one !== null &&
    other !== null &&
    one.ownerKey === other.ownerKey &&
    one.sessionToken === other.sessionToken &&
    one.sessionGeneration === other.sessionGeneration
  );
}

/** The worker who is signed in now. Captured before the first wait of a step, and asked about after each. */
export function captureNotificationScope(): NotificationScope | null {
  const scope = readScope();
  return isSameSession(scope, revoked) ? null : scope;
}

export function isNotificationScopeCurrent(scope: NotificationScope | null): scope is NotificationScope {
  return scope !== null && scope.epoch === epoch && isSameSession(scope, captureNotificationScope());
}

/** Ends everything that is under way for the session, and lets it begin nothing more. */
export function revokeNotificationScope(): void {
  revoked = readScope();
  epoch += 1;
}
