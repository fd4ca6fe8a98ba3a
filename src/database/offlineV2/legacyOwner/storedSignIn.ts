/*
 * Puts the current sign-in together from four entries of the secure store, or gives null when they
 * do not describe one consistent worker session. The entries are read separately, so a change may
 * fall between them; isSameSession lets a caller compare two readings before acting on one.
 */
import { secureStore } from '#platform/secureStore';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';
import { isIdentity } from './texts';

/** The sign-in as the session store keeps it. */
export interface StoredCurrentSignIn {
  workerId: string;
  companyId: string;
  sessionToken: string;
  /** Null on installations from before sign-ins were counted. */
  sessionGeneration: string | null;
}

export async function readStoredSignIn(): Promise<StoredCurrentSignIn | null> {
  const [token, workerId, userText, sessionGeneration] = await Promise.all([
    secureStore.getItem('session_token'),
    secureStore.getItem('worker_id'),
    secureStore.getItem('auth_user'),
    secureStore.getItem('session_generation'),
  ]);
  const sessionToken = trimmedOrNull(token);
  const user = attempt(() => JSON.parse(userText ?? 'null')) as Partial<
    Record<'companyId' | 'workerId' | 'sessionGeneration', unknown>
  > | null;
  if (!sessionToken || sessionToken.startsWith('demo-')) return null;
  if (!isIdentity(workerId) || workerId.startsWith('demo-')) return null;
  // typeof null is 'object' as well; the optional chaining then yields undefined, which isIdentity
  // refuses.
  if (typeof user !== 'object' || !isIdentity(user?.companyId)) return null;
  // The user's record may leave the worker out, but one it names has to match worker_id exactly.
  if (!isAbsent(user.workerId) && user.workerId !== workerId) return null;
  // The phone may have forgotten the count, which the user's record repeats.
  const counted = sessionGeneration ?? (isAbsent(user.sessionGeneration) ? null : String(user.sessionGeneration));
  return { workerId, companyId: user.companyId, sessionToken, sessionGeneration: counted };
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}

/**
 * Token and count are part of the comparison, so the same worker with a new token is another
 * session.
 */
export function isSameSession(one: StoredCurrentSignIn, other: StoredCurrentSignIn | null): boolean {
  return (
    other !== null &&
    one.workerId === other.workerId &&
    one.companyId === other.companyId &&
    one.sessionToken === other.sessionToken &&
    one.sessionGeneration === other.sessionGeneration
  );
}
