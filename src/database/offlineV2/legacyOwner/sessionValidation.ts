import { http } from '#platform/http';
import { resolveConvexHttpUrl } from '../../../config/convexRuntime';
import { getWorkerSessionDeviceInfo } from '../../../services/buildInfo';
import { deviceIdentityService } from '../../../services/deviceIdentity';
import { LegacyTenantScopeHold } from './hold';
import type { LegacyOwner } from './ownerRecord';
import type { StoredCurrentSignIn } from './storedSignIn';
import { cleanText } from './texts';

/** Asks the server whose session the stored token is. */
export async function fetchSessionValidation(signIn: StoredCurrentSignIn, timeoutMs: number): Promise<unknown> {
  const info = getWorkerSessionDeviceInfo();
  const deviceHeaders = {
    'X-Worker-Device-Id': await deviceIdentityService.getDeviceId().catch(() => null),
    'X-Worker-Device-Fingerprint': info.fingerprint,
    'X-Worker-Native-Build-Version': info.nativeBuildVersion,
    'X-Worker-Platform': info.platform,
  };
  const headers: Record<string, string> = { Authorization: `Bearer ${signIn.sessionToken}` };
  for (const [name, value] of Object.entries(deviceHeaders)) {
    const text = cleanText(value);
    if (text) headers[name] = text;
  }
  const url = `${resolveConvexHttpUrl().convexUrl}/auth/worker/session`;
  const response = await http.request({ method: 'GET', url, headers, timeoutMs });
  if (!response.ok) throw new LegacyTenantScopeHold('legacy_scope_unavailable');
  return JSON.parse(response.text);
}

type SessionAnswer = Partial<Record<'valid' | 'workerId' | 'companyId' | 'expiresAt', unknown>> & {
  worker?: { _id?: unknown; companyId?: unknown } | null;
  company?: { _id?: unknown } | null;
};

export function confirmsOwner(answer: unknown, owner: LegacyOwner): boolean {
  const session = answer as SessionAnswer | null | undefined;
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
