import { isRecord, trimmedOrNull } from '@/utils/plainData';
import type { AuthFields } from './types';

/** The worker to whom a stored record belongs. */
export interface SessionOwner {
  companyId: string | null;
  workerId: string | null;
}

export interface CompleteSessionOwner {
  companyId: string;
  workerId: string;
}

type SignedIn = Pick<AuthFields, 'user' | 'workerId'>;

/** Every id under which the phone's records may know the signed-in worker. The first one is his. */
export function workerIdsOf({ user, workerId }: SignedIn): string[] {
  const ids = [workerId, user?.workerId, user?.id].flatMap((id) => trimmedOrNull(id) ?? []);
  return [...new Set(ids)];
}

/** Who is signed in, as far as known. */
export function consentOwner(state: SignedIn): SessionOwner {
  return { companyId: trimmedOrNull(state.user?.companyId), workerId: workerIdsOf(state)[0] ?? null };
}

export function isIdentity(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value === value.trim();
}

export function isCompleteOwner(owner: unknown): owner is CompleteSessionOwner {
  return isRecord(owner) && isIdentity(owner.companyId) && isIdentity(owner.workerId);
}

/** An incomplete owner is nobody, and so never the same as anybody. */
export function isSameOwner(one: unknown, other: unknown): boolean {
  return (
    isCompleteOwner(one) &&
    isCompleteOwner(other) &&
    one.companyId === other.companyId &&
    one.workerId === other.workerId
  );
}
