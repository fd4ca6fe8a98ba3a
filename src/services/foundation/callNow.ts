import type { CapturedSession } from '@/store/signedIn';
import { withTokenOf } from './callAs';
import type { BackendArguments } from './convex';
import { sendNow, singleCalls } from './singleCall';

export { singleCalls };

/**
 * For a call that a person waits for. It fails at once without a network, and as a lost network after its limit, which is
 * 15 seconds where none is given; what it gave up is never sent. The backend may still have taken it, with only the answer
 * lost: whoever tries again does so under the same idempotency key. A session of null is for the few questions that go
 * without a token.
 */
export function callNow<Answer = unknown>(
  session: CapturedSession | null,
  name: string,
  args: BackendArguments = {},
  kind: keyof typeof singleCalls = 'mutation',
  limitMs?: number,
): Promise<Answer> {
  const run = (send: (args: BackendArguments) => Promise<Answer>) =>
    session ? withTokenOf(session, (sessionToken) => send({ ...args, sessionToken })) : send(args);
  return sendNow<Answer>(name, kind, run, limitMs);
}
