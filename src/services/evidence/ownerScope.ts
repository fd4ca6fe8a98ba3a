import { type CompleteSession, captureCompleteSession, isSameSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';

/** Who is signed in, down to the token: a renewed session is another scope, also for the same worker. */
export type OwnerScope = CompleteSession;

/** Null while nobody is signed in. Never throws. */
export function captureDiagnosticsAuth(): OwnerScope | null {
  return attempt(captureCompleteSession) ?? null;
}

export { isSameSession as sameDiagnosticsAuth };

export function isCurrentOwner(scope: OwnerScope | null | undefined): boolean {
  return isSameSession(scope, captureDiagnosticsAuth());
}

export function assertDiagnosticsAuthCurrent(scope: OwnerScope | null | undefined): void {
  if (!isCurrentOwner(scope)) throw new Error('runtime_health_auth_scope_changed');
}
