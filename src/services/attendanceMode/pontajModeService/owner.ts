import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';
import type { PontajRuntimeOwner } from './types';

const session = () => useAuthStore.getState();

/** Whose stored value it is, worked out from the session at each call. */
export function getScopedPontajStorageKey(base: string, workerId?: string | null): string {
  try {
    const { user, workerId: sessionWorker, sessionGeneration } = session();
    const company = typeof user?.companyId === 'string' ? user.companyId : 'company';
    const worker = trimmedOrNull(workerId) ?? trimmedOrNull(sessionWorker) ?? trimmedOrNull(user?.workerId) ?? 'worker';
    const generation = Number.isFinite(sessionGeneration) ? Math.trunc(sessionGeneration as number) : 'session';
    return `${base}:${company}:${worker}:${generation}`;
  } catch {
    return `${base}:company:${workerId || 'worker'}:session`;
  }
}

/** The signed-in owner, when it is this worker and the session is complete. */
export function runtimeOwnerOf(workerId: string | null): PontajRuntimeOwner | null {
  const state = attempt(session);
  const companyId = state?.user?.companyId;
  const sessionGeneration = state?.sessionGeneration;
  if (!workerId || workerId !== (state?.workerId ?? state?.user?.workerId)) return null;
  if (typeof companyId !== 'string' || !companyId.trim()) return null;
  if (!Number.isSafeInteger(sessionGeneration) || Number(sessionGeneration) < 0) return null;
  return { companyId, workerId, sessionGeneration: Number(sessionGeneration) };
}

export function sameRuntimeOwner(one: PontajRuntimeOwner | null, other: PontajRuntimeOwner | null): boolean {
  if (!one || !other) return one === other;
  return (
    one.companyId === other.companyId &&
    one.workerId === other.workerId &&
    one.sessionGeneration === other.sessionGeneration
  );
}
