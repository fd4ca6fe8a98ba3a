/*
 * Names the signed-in worker and compares worker ids, so that a reset or a takeover from the
 * server can stop when a colleague is signed in.
 */
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { trimmedOrNull } from '@/utils/plainData';

export function resolveAuthenticatedWorkerId(): string | null {
  return resolveCriticalTelemetryContext().workerId ?? null;
}

/** An unknown worker is nobody else. */
export function hasWorkerIdentityMismatch(one: unknown, other: unknown): boolean {
  const [first, second] = [trimmedOrNull(one), trimmedOrNull(other)];
  return first !== null && second !== null && first !== second;
}
