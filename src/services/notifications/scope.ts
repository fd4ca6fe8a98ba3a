import type { CompleteSessionOwner } from '@/store/authStore';
import { captureCompleteSession, hasUsableSession, isSameSignIn } from '@/store/signedIn';

/** Whose notifications a step deals with, and under which session. */
export interface NotificationScope extends CompleteSessionOwner {
  sessionGeneration: number | null;
  sessionToken: string;
  ownerKey: string;
  epoch: number;
}

let epoch = 0;
/** Its worker has left, although the session store may still hold it for a moment. */
let revoked: NotificationScope | null = null;

function readScope(): NotificationScope | null {
  const session = hasUsableSession() ? captureCompleteSession() : null;
  return (
    session && {
      ...session,
      sessionToken: session.token() ?? '',
      ownerKey: JSON.stringify([session.companyId, session.workerId]),
      epoch,
    }
  );
}

/** The worker who is signed in now. Captured before the first wait of a step, and asked about after each. */
export function captureNotificationScope(): NotificationScope | null {
  const scope = readScope();
  return isSameSignIn(scope, revoked) ? null : scope;
}

export function isNotificationScopeCurrent(scope: NotificationScope | null): scope is NotificationScope {
  return scope !== null && scope.epoch === epoch && isSameSignIn(scope, captureNotificationScope());
}

/** Ends everything that is under way for the session, and lets it begin nothing more. */
export function revokeNotificationScope(): void {
  revoked = readScope();
  epoch += 1;
}
