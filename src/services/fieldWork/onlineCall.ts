import { isNetworkLoss, readCallFailure } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import type { BackendArguments } from '@/services/foundation/convex';
import { timedId } from '@/services/mobileAgent/ids';
import type { CapturedSession } from '@/store/signedIn';

/** The keys of what nobody has answered yet, by what it says. */
const unanswered = new Map<string, string>();

/** The answer alone may be lost: the same again, pressed a second time, goes under the same key and counts once. */
export async function callOnce(
  session: CapturedSession | null,
  name: string,
  args: BackendArguments,
  identify: (idempotencyKey: string) => BackendArguments = (idempotencyKey) => ({ idempotencyKey }),
): Promise<void> {
  const said = JSON.stringify([session?.companyId, session?.workerId, name, args]);
  const idempotencyKey = unanswered.get(said) ?? timedId('phone-decision');
  unanswered.set(said, idempotencyKey);
  const settle = () => unanswered.delete(said);
  await callNow(session, name, { ...args, ...identify(idempotencyKey) }).then(settle, (error) => {
    if (!isNetworkLoss(error)) settle();
    throw error;
  });
}

export const decideOnce = (session: CapturedSession, name: string, decision: BackendArguments) =>
  callOnce(session, name, decision, (idempotencyKey) => ({ intentId: `${idempotencyKey}:intent`, idempotencyKey }));

/** What the backend said of a failed call, to be searched for the words of a refusal. */
export function refusalWords(error: unknown): string {
  const { code, message } = readCallFailure(error);
  return `${code ?? ''} ${message}`;
}
