import { useAuthStore } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { isSessionError, mayBeSessionError, SessionLeft } from './callFailure';
import { type BackendArguments, convex } from './convex';

export { SessionLeft };

/** What became of the session after a refused call. Without either, the call does not go again. */
export interface Renewal {
  /** The server has prolonged it. */
  refreshed: boolean;
  tokenChanged: boolean;
}

async function renew(session: CapturedSession, refused: string): Promise<Renewal> {
  const hasNewToken = () => ![refused, null].includes(session.token());
  if (session.token() !== refused) return { refreshed: false, tokenChanged: hasNewToken() };
  const refreshed = await useAuthStore
    .getState()
    .refreshSession()
    .catch(() => false);
  return { refreshed, tokenChanged: hasNewToken() };
}

/**
 * Runs a call that carries a session's token: with that of the moment and, once it is refused, with the renewed one. Who
 * keeps records for support notes what became of the session.
 */
export async function withTokenOf<Answer>(
  session: CapturedSession,
  call: (sessionToken: string) => Promise<Answer>,
  isRefusal: (error: unknown) => boolean = isSessionError,
  note: (renewal: Renewal) => void = () => undefined,
): Promise<Answer> {
  const token = session.token();
  if (token === null) throw new SessionLeft();
  try {
    return await call(token);
  } catch (error) {
    if (!isRefusal(error)) throw error;
    const renewal = await renew(session, token);
    note(renewal);
    const renewed = renewal.refreshed || renewal.tokenChanged ? session.token() : null;
    if (renewed === null) throw error;
    return call(renewed);
  }
}

/** Calls the backend as the worker of this session, and as nobody else. */
export function callAs<Answer = unknown>(
  session: CapturedSession,
  name: string,
  args: BackendArguments = {},
  kind: 'query' | 'mutation' | 'action' = 'mutation',
): Promise<Answer> {
  const call = (sessionToken: string) => convex[kind]<Answer>(name, { ...args, sessionToken });
  return withTokenOf(session, call, mayBeSessionError);
}
