import { withTokenOf } from '@/services/foundation/callAs';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import { type BackendArguments, type BackendWatch, convex } from '@/services/foundation/convex';
import { sendNow } from '@/services/foundation/singleCall';
import type { CapturedSession } from '@/store/signedIn';
import { withTimeLimit } from '@/utils/timeLimit';

const NETWORK_PENDING = 'recovery_network_pending';

/** The backend's client waits for a connection without end; recovery does not. The call itself may still finish. */
export function boundedRecoveryCall<T>(call: Promise<T>): Promise<T> {
  return withTimeLimit(call, 15_000, NETWORK_PENDING);
}

/** For what a worker asks of the office himself: it never goes later than he waits for it. */
export function sendRecoveryMutation(name: string, args: BackendArguments): Promise<unknown> {
  return sendNow(name, 'mutation', (send) => send(args)).catch((error) => {
    throw isNetworkLoss(error) ? new Error(NETWORK_PENDING) : error;
  });
}

/** The first answer of a watched query. Unlike a plain query it leaves nothing waiting when the time is up. */
export async function readRecoveryAssignmentQuery<Answer>(watch: BackendWatch<Answer>): Promise<Answer> {
  const known = watch.localQueryResult();
  if (known !== undefined) return known;
  let unsubscribe: (() => void) | undefined;
  const first = new Promise<Answer>((answered, failed) => {
    const look = () => {
      try {
        const answer = watch.localQueryResult();
        if (answer !== undefined) answered(answer);
      } catch (error) {
        failed(error);
      }
    };
    unsubscribe = watch.onUpdate(look);
    look();
  });
  try {
    return await boundedRecoveryCall(first);
  } finally {
    unsubscribe?.();
  }
}

export function readRecoveryQueryAs(session: CapturedSession, name: string, args: BackendArguments): Promise<unknown> {
  return withTokenOf(session, (sessionToken) =>
    readRecoveryAssignmentQuery(convex.watchQuery(name, { ...args, sessionToken })),
  );
}
