import { useAuthStore } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { isSessionError, mayBeSessionError, SessionLeft } from './callFailure';
import { type BackendArguments, convex } from './convex';

export { SessionLeft };

/** The token with which a refused call may go once more; null when there is none, or its worker has left. */
async function renewedToken(session: CapturedSession, refused: string): Promise<string | null> {
  const renewed = session.token();
  if (renewed !== refused) return renewed;
  const isAccepted = await useAuthStore
    .getState()
    .refreshSession()
    .catch(() => false);
  const token = session.token();
  return isAccepted || token !== refused ? token : null;
}

/** Runs a call that carries a session's token: with that of the moment and, once it is refused, with the renewed one. */
export async function withTokenOf<Answer>(
  session: CapturedSession,
  call: (sessionToken: string) => Promise<Answer>,
  isRefusal: (error: unknown) => boolean = isSessionError,
): Promise<Answer> {
  const token = session.token();
  if (token === null) throw new SessionLeft();
  try {
    return await call(token);
  } catch (error) {
    const renewed = isRefusal(error) ? await renewedToken(session, token) : null;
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
