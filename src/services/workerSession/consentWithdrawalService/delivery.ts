import { network } from '#platform/network';
import { convex } from '@/services/foundation/convex';
import { isRecord } from '@/utils/plainData';
import { withTimeLimit } from '@/utils/timeLimit';

/** "terminal": the server will never accept this token again. */
export type WithdrawalOutcome = 'delivered' | 'retry' | 'terminal';

const ANSWER_LIMIT_MS = 10_000;
const NO_SERVER = 'Nu avem legătură cu serverul. Verifică internetul și încearcă din nou.';

/** Calls that the client holds, past our time limit too: it sends them whenever it is connected again. */
const unanswered = new Set<Promise<unknown>>();

/** Rejects while a withdrawal may still reach the server: it would revoke whatever the worker chooses now. */
export async function waitForSentWithdrawals(): Promise<void> {
  if (unanswered.size > 0) await withTimeLimit(Promise.allSettled([...unanswered]), ANSWER_LIMIT_MS, NO_SERVER);
}

export async function deliverWithdrawalViaConvex(sessionToken: string): Promise<WithdrawalOutcome> {
  try {
    // The client would keep the call and send it much later, perhaps after the worker has accepted again.
    if ((await network.fetch()).isConnected === false) return 'retry';
    const call = convex.mutation('consent:withdrawWorkerTrackingConsent', { sessionToken });
    unanswered.add(call);
    const answered = call.finally(() => unanswered.delete(call));
    const answer = await withTimeLimit(answered, ANSWER_LIMIT_MS, 'timeout');
    if (!isRecord(answer)) return 'retry';
    if (answer.success === true) return 'delivered';
    return answer.success === false && answer.error === 'invalid_session' ? 'terminal' : 'retry';
  } catch {
    return 'retry';
  }
}
