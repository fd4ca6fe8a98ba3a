import { captureCompleteSession } from '@/store/signedIn';
import { agreeIn } from './formats';
import type { WorkerScope } from './scope';

/** A renewed token is another owner: the grant was given to the session before it. */
export interface RecoveryOwner extends WorkerScope {
  sessionToken: string;
}

export const readRecoveryOwner = (): RecoveryOwner | null => captureCompleteSession();

export function isSameOwner(a: RecoveryOwner | null, b: RecoveryOwner | null): boolean {
  return a !== null && b !== null && agreeIn(a, b, ['companyId', 'workerId', 'sessionToken']);
}
