/*
 * Captures who is signed in and tells whether a scope held from earlier still matches.
 */
import { type CapturedSession, type CompleteSession, captureCompleteSession, isSameSignIn } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';

export type OwnerScope = CapturedSession & CompleteSession;

/** Null while nobody is signed in. Never throws. */
export function captureDiagnosticsAuth(): OwnerScope | null {
  return attempt(captureCompleteSession) ?? null;
}

export { isSameSignIn as sameDiagnosticsAuth };

/**
 * Captures the sign-in afresh on every call, so the answer holds for this moment and must be asked
 * again after an await.
 */
export function isCurrentOwner(scope: OwnerScope | null | undefined): boolean {
  return isSameSignIn(scope, captureDiagnosticsAuth());
}

export function assertDiagnosticsAuthCurrent(scope: OwnerScope | null | undefined): void {
  if (!isCurrentOwner(scope)) throw new Error('runtime_health_auth_scope_changed');
}
