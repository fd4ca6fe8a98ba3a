/*
 * Fetches the server's account of the stored session and compares it with the recorded owner.
 * fetchSessionValidation returns the parsed answer as unknown, and confirmsOwner reads it field by
 * field, so an answer of another shape yields false instead of an error.
 */
import { http } from '#platform/http';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { buildWorkerSessionValidationHeaders } from '@/services/workerSession/workerSessionDevice';
import { LegacyTenantScopeHold } from './hold';
import type { LegacyOwner } from './ownerRecord';
import type { StoredCurrentSignIn } from './storedSignIn';

/** Asks the server whose session the stored token is. */
export async function fetchSessionValidation(signIn: StoredCurrentSignIn, timeoutMs: number): Promise<unknown> {
  const headers = await buildWorkerSessionValidationHeaders(signIn.sessionToken);
  const url = `${resolveConvexHttpUrl().convexUrl}/auth/worker/session`;
  const response = await http.request({ method: 'GET', url, headers, timeoutMs });
  if (!response.ok) throw new LegacyTenantScopeHold('legacy_scope_unavailable');
  // Text that is not JSON throws a SyntaxError from here, not a LegacyTenantScopeHold.
  return JSON.parse(response.text);
}

type SessionAnswer = Partial<Record<'valid' | 'workerId' | 'companyId' | 'expiresAt', unknown>> & {
  worker?: { _id?: unknown; companyId?: unknown } | null;
  company?: { _id?: unknown } | null;
};

export function confirmsOwner(answer: unknown, owner: LegacyOwner): boolean {
  const session = answer as SessionAnswer | null | undefined;
  // The ids are compared in each place they appear, so an answer that contradicts itself fails.
  // Number.isFinite matters because JSON.parse turns 1e999 into Infinity; the moment itself is not
  // compared with the clock.
  return (
    session?.valid === true &&
    session.workerId === owner.workerId &&
    session.companyId === owner.companyId &&
    session.worker?._id === owner.workerId &&
    session.worker.companyId === owner.companyId &&
    session.company?._id === owner.companyId &&
    typeof session.expiresAt === 'number' &&
    Number.isFinite(session.expiresAt) &&
    session.expiresAt > 0
  );
}
