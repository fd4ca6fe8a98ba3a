import { wasUnheard } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import type { BackendArguments } from '@/services/foundation/convex';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { refusalReason } from '@/services/foundation/refusalReason';
import { timedId } from '@/services/mobileAgent/ids';
import type { CapturedSession } from '@/store/signedIn';

/** What a person reads when a call that counts once was not answered. A Romanian text, to be looked up. */
export const NOT_CONFIRMED = 'Nu avem încă confirmarea. Încearcă din nou; nu se numără de două ori.';

/** What calls carried that nobody has answered yet, by what they are about. */
const unanswered = new Map<string, unknown>();

/** The answer alone may be lost: pressed again, the call goes with what it carried before, and counts once. */
export async function sendAsBefore<Carried, Answer>(
  about: unknown[],
  prepare: () => Carried | Promise<Carried>,
  send: (carried: Carried) => Promise<Answer>,
): Promise<Answer> {
  const key = JSON.stringify(about);
  const earlier = unanswered.get(key) as Carried | undefined;
  // Nothing leaves the phone, so nobody owes an answer. An earlier call may have arrived.
  if (earlier === undefined && !(await phoneIsOnline())) throw new Error('not_sent');
  const carried = earlier ?? (await prepare());
  unanswered.set(key, carried);
  try {
    const answer = await send(carried);
    unanswered.delete(key);
    return answer;
  } catch (error) {
    if (!wasUnheard(error)) unanswered.delete(key);
    throw error;
  }
}

/** `kind` begins the key, by which the backend counts it once. */
export async function decideOnce(
  session: CapturedSession,
  name: string,
  kind: string,
  decision: BackendArguments,
): Promise<void> {
  const { companyId, workerId } = session;
  await sendAsBefore(
    [companyId, workerId, name, decision],
    () => timedId(kind),
    (idempotencyKey) => callNow(session, name, { ...decision, intentId: `${idempotencyKey}:intent`, idempotencyKey }),
  );
}

/**
 * For a request of materials: its functions know no key, and refuse what has changed. After a lost answer it was most
 * probably this very press that has changed it, which only the list can tell.
 */
export async function decideRequestOnce(
  session: CapturedSession,
  name: string,
  decision: { requestId: string; expectedUpdatedAt: number; reason?: string },
): Promise<void> {
  const { companyId, workerId } = session;
  await sendAsBefore(
    [companyId, workerId, name, decision.requestId],
    (): { lost?: unknown } => ({}),
    (earlier) =>
      callNow(session, name, decision).catch((error: unknown) => {
        if (earlier.lost && refusalReason(error) === 'changed') throw earlier.lost;
        earlier.lost = error;
        throw error;
      }),
  );
}
