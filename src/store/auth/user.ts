import { firstText, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { companyNameFromSession } from './companyName';
import { placeholderEmail } from './signInTexts';
import type { AuthUser } from './types';

const NAMELESS = 'Muncitor';

/**
 * The user as he is stored, and as the server tells of him. Screens take each field for a text, so anything else counts
 * as missing, and then he stays as he was known. None when the server names no worker of a company.
 */
export function buildServerWorkerUser(
  { worker, workerEmail, company }: PlainRecord,
  sessionGeneration: number,
  held: AuthUser | null,
): AuthUser | null {
  if (!isRecord(worker)) return null;
  const id = firstText(worker._id, worker.id, worker.workerId);
  const companyId = trimmedOrNull(worker.companyId);
  if (!id || !companyId) return null;
  const known = held?.workerId === id ? held : null;
  return {
    id,
    workerId: id,
    email: known?.email || (firstText(workerEmail, worker.email) ?? placeholderEmail(id)),
    name: trimmedOrNull(worker.name) ?? known?.name ?? NAMELESS,
    role: trimmedOrNull(worker.role) ?? known?.role ?? 'muncitor',
    companyId,
    companyName: companyNameFromSession(companyId, company, known),
    phone: trimmedOrNull(worker.phone) ?? known?.phone,
    sessionGeneration,
  };
}

/** Earlier versions stored what the server had told them as it came. */
export function userFromStorage(stored: PlainRecord, workerId: string, sessionGeneration: number | null): AuthUser {
  const texts = Object.fromEntries(Object.entries(stored).filter(([, value]) => typeof value === 'string'));
  return {
    ...({ email: '', name: NAMELESS, role: 'muncitor', ...texts } as AuthUser),
    workerId,
    ...(sessionGeneration !== null && { sessionGeneration }),
  };
}
