import { isNetworkLoss } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import type { BackendArguments } from '@/services/foundation/convex';
import { timedId } from '@/services/mobileAgent/ids';
import type { CapturedSession } from '@/store/signedIn';

/** The keys of decisions that nobody has answered yet, by what they say. */
const unanswered = new Map<string, string>();

/** The answer alone may be lost: the same decision, pressed again, goes under the same key and counts once. */
export async function decideOnce(session: CapturedSession, name: string, decision: BackendArguments): Promise<void> {
  const { companyId, workerId } = session;
  const said = JSON.stringify([companyId, workerId, name, decision]);
  const idempotencyKey = unanswered.get(said) ?? timedId('phone-decision');
  unanswered.set(said, idempotencyKey);
  const settle = () => unanswered.delete(said);
  await callNow(session, name, { ...decision, intentId: `${idempotencyKey}:intent`, idempotencyKey }).then(
    settle,
    (error) => {
      if (!isNetworkLoss(error)) settle();
      throw error;
    },
  );
}
