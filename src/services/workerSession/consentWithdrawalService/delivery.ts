import { sendNow } from '@/services/foundation/singleCall';
import { isRecord } from '@/utils/plainData';

/** "terminal": the server will never accept this token again. */
export type WithdrawalOutcome = 'delivered' | 'retry' | 'terminal';

/** What nobody answered is never sent later: it would revoke whatever the worker has chosen meanwhile. */
export async function deliverWithdrawalViaConvex(sessionToken: string): Promise<WithdrawalOutcome> {
  try {
    const answer = await sendNow('consent:withdrawWorkerTrackingConsent', 'mutation', (send) => send({ sessionToken }));
    if (!isRecord(answer)) return 'retry';
    if (answer.success === true) return 'delivered';
    return answer.success === false && answer.error === 'invalid_session' ? 'terminal' : 'retry';
  } catch {
    return 'retry';
  }
}
