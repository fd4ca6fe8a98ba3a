import { readSignedInWorker } from '@/services/attendanceCore/signedInWorker';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';

/** Who is signed in, down to the token: a renewed session is another scope, also for the same worker. */
export interface OwnerScope {
  companyId: string;
  workerId: string;
  sessionToken: string;
  sessionGeneration: number | null;
}

/** Null while nobody is signed in. Never throws. */
export function captureDiagnosticsAuth(): OwnerScope | null {
  return attempt(readScope) ?? null;
}

function readScope(): OwnerScope | null {
  const worker = readSignedInWorker();
  const { sessionToken, sessionGeneration: generation } = useAuthStore.getState();
  if (!worker || typeof sessionToken !== 'string' || sessionToken === '') return null;
  const isCounted = Number.isSafeInteger(generation) && generation! >= 0;
  return { ...worker, sessionToken, sessionGeneration: isCounted ? generation! : null };
}

export function sameDiagnosticsAuth(a: OwnerScope | null | undefined, b: OwnerScope | null | undefined): boolean {
  if (!a || !b) return false;
  return (
    a.companyId === b.companyId &&
    a.workerId === b.workerId &&
    a.sessionToken === b.sessionToken &&
    a.sessionGeneration === b.sessionGeneration
  );
}

export function isCurrentOwner(scope: OwnerScope | null | undefined): boolean {
  return sameDiagnosticsAuth(scope, captureDiagnosticsAuth());
}

export function assertDiagnosticsAuthCurrent(scope: OwnerScope | null | undefined): void {
  if (!isCurrentOwner(scope)) throw new Error('runtime_health_auth_scope_changed');
}
