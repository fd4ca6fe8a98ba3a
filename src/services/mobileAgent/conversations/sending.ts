import type { MobileAgentWorker } from '@/database/mobileAgentV1';
import {
  recordMobileAgentRelease1FieldAction,
  recordMobileAgentRelease1WorkerReply,
  retryMobileAgentRelease1FieldAction,
  retryMobileAgentRelease1WorkerReply,
} from '../bridge';
import type { ConversationDraftSubmission } from './draftStore';

/** A text about a subject travels as a field action. Either queue keeps one item for a submission, however often asked. */
export async function queueConversationText(
  expectedOwner: MobileAgentWorker,
  text: string,
  { clientMessageId, threadId, replyToMessageId, occurredAt, subject }: ConversationDraftSubmission,
): Promise<void> {
  const said = { clientMessageId, body: text.trim(), ...(replyToMessageId && { replyToMessageId }) };
  const { status } = subject
    ? await recordMobileAgentRelease1FieldAction({
        expectedOwner,
        operationId: clientMessageId,
        idempotencyKey: clientMessageId,
        actionType: 'conversation_text',
        subject,
        payload: said,
        occurredAt,
      })
    : await recordMobileAgentRelease1WorkerReply({ expectedOwner, ...said, threadId, occurredAt });
  if (status !== 'recorded') throw new Error(status);
}

/** The thread of a subject holds texts of both queues, so the other one is asked where the likely one has none. */
export async function requeueConversationText(clientMessageId: string, likely: 'field' | 'reply'): Promise<void> {
  const queues = [retryMobileAgentRelease1WorkerReply, retryMobileAgentRelease1FieldAction];
  for (const retry of likely === 'reply' ? queues : queues.reverse()) {
    const result = await retry(clientMessageId);
    if (result.status !== 'completed' || result.details.requeued) return;
  }
}
