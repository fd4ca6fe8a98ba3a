import { callAs } from '@/services/foundation/callAs';
import type { BackendArguments } from '@/services/foundation/convex';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession, maySend, readSignedInWorker } from '@/store/signedIn';
import { withTimeLimit } from '@/utils/timeLimit';
import type { QuantityScope } from './worksiteQuantitiesStore';

const LIMITS_MS = { query: 15_000, mutation: 20_000 };

/** Null for everybody but a signed-in site chief. */
export function currentQuantityScope(): QuantityScope | null {
  return useAuthStore.getState().user?.role === 'sef_santier' ? readSignedInWorker() : null;
}

export function noSessionError(): Error {
  const code = 'session_not_found';
  return Object.assign(new Error(code), { data: { code, message: code } });
}

/** The session of this chief alone: whoever has signed in meanwhile sends nothing of another's. */
export function requireSessionOf(scope: QuantityScope): CapturedSession {
  const session = captureSession();
  if (!currentQuantityScope() || !session.token() || !maySend(scope, { evenWhenEnded: true })) throw noSessionError();
  return session;
}

/** A call that ran out of time may still reach the backend. */
export async function callAsChief<Answer>(
  scope: QuantityScope,
  kind: 'query' | 'mutation',
  name: string,
  args: BackendArguments,
): Promise<Answer> {
  // Without a network the client would keep the call, and send it whenever one comes.
  if (!(await phoneIsOnline())) throw new Error('offline');
  const call = callAs<Answer>(requireSessionOf(scope), `worksiteQuantitiesSession:${name}`, args, kind);
  return withTimeLimit(call, LIMITS_MS[kind], 'quantity_timeout');
}
