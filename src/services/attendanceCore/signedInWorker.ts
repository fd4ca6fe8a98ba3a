import { useAuthStore } from '@/store/authStore';
import { trimmedOrNull } from '@/utils/plainData';

export interface SignedInWorker {
  companyId: string;
  workerId: string;
}

/** Null while nobody is signed in, or while the company or the worker is unknown. */
export function readSignedInWorker(): SignedInWorker | null {
  const { user, workerId } = useAuthStore.getState();
  const companyId = trimmedOrNull(user?.companyId);
  const worker = trimmedOrNull(workerId) ?? trimmedOrNull(user?.workerId) ?? trimmedOrNull(user?.id);
  return companyId && worker ? { companyId, workerId: worker } : null;
}

/** Work that waited for an answer goes on only for the worker who began it. */
export function isSignedIn(owner: SignedInWorker | null): boolean {
  const now = readSignedInWorker();
  return Boolean(owner && now) && now?.companyId === owner?.companyId && now?.workerId === owner?.workerId;
}
