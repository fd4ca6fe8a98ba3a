import { captureCompleteSession } from '@/store/signedIn';
import { agreeIn } from './formats';
import type { WorkerScope } from './scope';

/** A renewed token is another owner: the grant was given to the session before it. */
export interface RecoveryOwner extends WorkerScope {
  sessionToken: string;
}

export function readRecoveryOwner(): RecoveryOwner | null {
  const session = captureCompleteSession();
  return session && { ...session, sessionToken: session.token() ?? '' };
}

export function isSameOwner(a: RecoveryOwner | null, b: RecoveryOwner | null): boolean {
  return a !== null && b !== null && agreeIn(a, b, ['companyId', 'workerId', 'sessionToken']);
}
