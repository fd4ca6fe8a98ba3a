/*
 * Sends a worker's written replies one at a time and sorts them into accepted ids and rejections.
 * Each reply goes either to a team conversation or to the office's control plane, chosen by its
 * thread and context. Both senders resolve only when the answer has the expected form, and throw
 * otherwise. The drain catches per reply and turns the error into a code with flags that tell the
 * caller whether to try again.
 */
import type { WorkerReply } from '@/database/mobileAgentV1';
import { withTokenOf } from '@/services/foundation/callAs';
import { wasJudged, wasUnheard } from '@/services/foundation/callFailure';
import { errorText } from '@/utils/errorText';
import { trimmedOrNull } from '@/utils/plainData';
import { OFFICE_THREAD_ID } from '../conversationMessages';
import { PAUSED, refusalOf } from '../refusals';
import type {
  DeliveryFailure,
  MobileAgentRejection,
  MobileAgentSession,
  MobileAgentWorkerReplyDrain,
} from '../runtime/transport';
import { checkedTeamBinding, isForTeam } from '../teamBinding';
import { callOf, controlPlane, type MobileAgentWire, productionWire, recordOrEmpty } from './wire';

const MALFORMED_ANSWER = 'worker_reply_protocol_response_invalid';

/**
 * Without a recognised refusal the failure counts as transport trouble and may be retried. A
 * refusal is final, except PAUSED, which is retryable and also counts as unheard.
 */
function workerReplyError(error: unknown): DeliveryFailure {
  const message = errorText(error);
  const refusal = refusalOf(error);
  const isPaused = refusal === PAUSED;
  const code = refusal ?? 'worker_reply_transport_failure';
  const isUnheard = isPaused || wasUnheard(error);
  return { code, message, retryable: !refusal || isPaused, isUnheard, isUnjudged: !wasJudged(error) };
}

async function sendToTeam(wire: MobileAgentWire, session: MobileAgentSession, reply: WorkerReply): Promise<void> {
  const { body, clientMessageId } = reply;
  // Checked before the call, so a reply with a broken team binding is rejected without reaching
  // the network.
  const { teamId, expectedMembershipRevision } = checkedTeamBinding(reply.threadId, reply.context);
  const args = { teamId, body, clientMessageId, expectedMembershipRevision };
  const answer = recordOrEmpty(
    await withTokenOf(session, (sessionToken) =>
      wire.mutation('teamConversations:sendMessageForSession', { sessionToken, ...args }),
    ),
  );
  // The answer has to repeat this reply's id and team; an acceptance of some other message is
  // treated as malformed, and so as retryable.
  const isOfThisReply = answer.clientMessageId === clientMessageId && answer.teamId === teamId;
  if (typeof answer.messageId !== 'string' || !isOfThisReply || answer.status !== 'accepted') {
    throw new Error(MALFORMED_ANSWER);
  }
}

async function sendToOffice(wire: MobileAgentWire, session: MobileAgentSession, reply: WorkerReply): Promise<void> {
  const { threadId, clientMessageId, body, createdAt } = reply;
  const replyToMessageId = trimmedOrNull(reply.context.replyToMessageId);
  // The office thread is addressed by destination and without a threadId; other threads are named
  // by their id. A blank replyToMessageId is left out.
  const answer = await callOf(session, wire.mutation)(controlPlane('replyToThreadForSession'), {
    ...(threadId === OFFICE_THREAD_ID ? { destination: 'office' } : { threadId }),
    clientMessageId,
    body,
    occurredAt: createdAt,
    ...(replyToMessageId && { replyToMessageId }),
  });
  if (typeof recordOrEmpty(answer).messageId !== 'string') throw new Error(MALFORMED_ANSWER);
}

/** One reply after the other, in the order in which they were written. Never rejects. */
export function createMobileAgentRelease1WorkerReplyDrain(
  wire: MobileAgentWire = productionWire,
): MobileAgentWorkerReplyDrain {
  return async ({ session, replies }) => {
    const acceptedClientMessageIds: string[] = [];
    const rejected: MobileAgentRejection<'clientMessageId'>[] = [];
    for (const reply of replies) {
      const { clientMessageId, threadId, context } = reply;
      // The try stands inside the loop, so one failed reply is recorded and the next is still
      // sent.
      try {
        await (isForTeam(threadId, context) ? sendToTeam : sendToOffice)(wire, session, reply);
        acceptedClientMessageIds.push(clientMessageId);
      } catch (error) {
        rejected.push({ clientMessageId, ...workerReplyError(error) });
      }
    }
    return { acceptedClientMessageIds, rejected };
  };
}
