/*
 * Tells which worker the current session context names, and whether two ids belong to different
 * workers.
 */
import { trimmedOrNull } from '../../utils/plainData';
import { resolveCriticalTelemetryContext } from '../offlineSync/session';

export function resolveAuthenticatedWorkerId(): string | null {
  return resolveCriticalTelemetryContext().workerId ?? null;
}

/** An unknown worker is nobody else. */
export function hasWorkerIdentityMismatch(one: unknown, other: unknown): boolean {
  // Both are trimmed first, so ' w1 ' and 'w1' are no mismatch.
  const [first, second] = [trimmedOrNull(one), trimmedOrNull(other)];
  return first !== null && second !== null && first !== second;
}
