import { network } from '#platform/network';
import { convex } from '@/services/foundation/convex';
import { isRecord } from '@/utils/plainData';
import { withTimeLimit } from '@/utils/timeLimit';

/** "terminal": the server will never accept this token again. */
export type WithdrawalOutcome = 'delivered' | 'retry' | 'terminal';

const ANSWER_LIMIT_MS = 10_000;

export async function deliverWithdrawalViaConvex(sessionToken: string): Promise<WithdrawalOutcome> {
  try {
    // The client would keep the call and send it much later, perhaps after the worker has accepted again.
    if ((await network.fetch()).isConnected === false) return 'retry';
    const call = convex.mutation('consent:withdrawWorkerTrackingConsent', { sessionToken });
    const answer = await withTimeLimit(call, ANSWER_LIMIT_MS, 'timeout');
    if (!isRecord(answer)) return 'retry';
    if (answer.success === true) return 'delivered';
    return answer.success === false && answer.error === 'invalid_session' ? 'terminal' : 'retry';
  } catch {
    return 'retry';
  }
}
