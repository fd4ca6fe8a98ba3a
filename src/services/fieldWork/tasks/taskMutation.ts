import type { TaskCallOutcome } from '@/database/mobileAgentV1';
import { isNetworkLoss, wasUnheard } from '@/services/foundation/callFailure';
import type { MobileAgentRecordResult } from '@/services/mobileAgent/runtime/hostTypes';

export interface TaskSessionMutationInput {
  /** Writes the change to the phone, where no queue sends it before its call has ended. */
  recordEvent(): Promise<MobileAgentRecordResult>;
  endCall(eventId: string, outcome: TaskCallOutcome): Promise<unknown>;
  runCanonical(): Promise<unknown>;
}

export interface TaskSessionMutationResult {
  status: 'canonical' | 'saved_local';
}

export const isStrictTaskMutationNetworkError = isNetworkLoss;

/**
 * On the phone first, then online: whenever the application ends, one of the two has the change. The mutation is not
 * taken back when the network is lost: the backend gets the change by both roads and applies it once. A network error
 * from here means that it is saved nowhere.
 */
export async function runTaskSessionMutationWithFallback({
  recordEvent,
  endCall,
  runCanonical,
}: TaskSessionMutationInput): Promise<TaskSessionMutationResult> {
  const record = await recordEvent().catch(() => null);
  const savedId = record?.status === 'recorded' ? record.id : null;
  const end = async (outcome: TaskCallOutcome) => {
    // What a queue has taken over meanwhile comes to its end there.
    if (savedId !== null) await endCall(savedId, outcome).catch(() => undefined);
  };
  try {
    await runCanonical();
  } catch (error) {
    const isUnanswered = wasUnheard(error);
    await end(isUnanswered ? 'unanswered' : 'refused');
    if (!isUnanswered || savedId === null) throw error;
    return { status: 'saved_local' };
  }
  await end('applied');
  return { status: 'canonical' };
}
