import { isRecord } from '@/utils/plainData';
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

export function consentOwner(state: Pick<AuthFields, 'user' | 'workerId'>): SessionOwner {
  return {
    companyId: state.user?.companyId ?? null,
    workerId: state.workerId ?? state.user?.workerId ?? null,
  };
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
