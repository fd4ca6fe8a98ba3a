/*
 * Ties stored values and running work to a company, a worker and a session generation. The key
 * function fills gaps with fixed words, while `runtimeOwnerOf` answers null as soon as a part is
 * missing.
 */
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';
import type { PontajRuntimeOwner } from './types';

/** Whose stored value it is, worked out from the session at each call. */
export function getScopedPontajStorageKey(base: string, workerId?: string | null): string {
  try {
    const session = captureSession();
    const worker = trimmedOrNull(workerId) ?? session.workerId ?? 'worker';
    return `${base}:${session.companyId ?? 'company'}:${worker}:${session.sessionGeneration ?? 'session'}`;
  } catch {
    return `${base}:company:${workerId || 'worker'}:session`;
  }
}

/** The signed-in owner, when it is this worker and the session is complete. */
export function runtimeOwnerOf(workerId: string | null): PontajRuntimeOwner | null {
  const { companyId, workerId: signedIn, sessionGeneration } = attempt(captureSession) ?? {};
  if (!workerId || workerId !== signedIn || !companyId) return null;
  // Generation 0 is valid, hence the type check instead of a test for truth.
  if (typeof sessionGeneration !== 'number' || sessionGeneration < 0) return null;
  return { companyId, workerId, sessionGeneration };
}

/**
 * Two missing owners count as the same, one missing owner does not.
 */
export function sameRuntimeOwner(one: PontajRuntimeOwner | null, other: PontajRuntimeOwner | null): boolean {
  if (!one || !other) return one === other;
  return (
    one.companyId === other.companyId &&
    one.workerId === other.workerId &&
    one.sessionGeneration === other.sessionGeneration
  );
}
