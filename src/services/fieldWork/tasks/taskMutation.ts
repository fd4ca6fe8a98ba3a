import { network } from '#platform/network';
import type { TaskCallOutcome } from '@/database/mobileAgentV1';
import { isNetworkLoss, wasUnheard } from '@/services/foundation/callFailure';
import { saysOffline } from '@/services/foundation/phoneOnline';
import type { MobileAgentRecordResult } from '@/services/mobileAgent/runtime/hostTypes';
import { attempt } from '@/utils/attempt';

export interface ConfirmedNetworkLossMonitor {
  /** Never fails. */
  promise: Promise<void>;
  cancel(): void;
}

export interface TaskSessionMutationInput {
  /** Writes the change to the phone, where no queue sends it before its call has ended. */
  recordEvent(): Promise<MobileAgentRecordResult>;
  endCall(eventId: string, outcome: TaskCallOutcome): Promise<unknown>;
  runCanonical(): Promise<unknown>;
  networkLossMonitor?(): ConfirmedNetworkLossMonitor;
}

export interface TaskSessionMutationResult {
  status: 'canonical' | 'saved_local';
}

export const isStrictTaskMutationNetworkError = isNetworkLoss;

/** Spares the worker the wait for an answer that can no longer come. */
export function createConfirmedNetworkLossMonitor(): ConfirmedNetworkLossMonitor {
  let isCancelled = false;
  let stop: (() => void) | undefined;
  const promise = new Promise<void>((lost) => {
    // A new listener hears the present state too.
    stop = attempt(() => network.subscribe((state) => !isCancelled && saysOffline(state) && lost()));
  });
  return {
    promise,
    cancel() {
      if (!isCancelled) stop?.();
      isCancelled = true;
    },
  };
}

/**
 * On the phone first, then online: whenever the application ends, one of the two has the change. The mutation is not
 * taken back when the network is lost: the backend gets the change by both roads and applies it once. A network error
 * from here means that it is saved nowhere.
 */
export async function runTaskSessionMutationWithFallback({
  recordEvent,
  endCall,
  runCanonical,
  networkLossMonitor,
}: TaskSessionMutationInput): Promise<TaskSessionMutationResult> {
  const record = await recordEvent().catch(() => null);
  const savedId = record?.status === 'recorded' ? record.id : null;
  const end = async (outcome: TaskCallOutcome) => {
    // What a queue has taken over meanwhile comes to its end there.
    if (savedId !== null) await endCall(savedId, outcome).catch(() => undefined);
  };
  const mutation = runCanonical();
  const monitor = networkLossMonitor?.();
  const loss = monitor?.promise.then(() => {
    throw new Error('The Internet connection appears to be offline');
  });
  try {
    await Promise.race(loss ? [mutation, loss] : [mutation]);
  } catch (error) {
    const isUnanswered = wasUnheard(error);
    await end(isUnanswered ? 'unanswered' : 'refused');
    if (!isUnanswered || savedId === null) throw error;
    return { status: 'saved_local' };
  } finally {
    monitor?.cancel();
  }
  await end('applied');
  return { status: 'canonical' };
}
