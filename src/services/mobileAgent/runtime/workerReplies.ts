/*
 * Stores replies and later delivers them in batches. Queuing sends nothing, so a drain has to
 * follow it. The drain supplies sendBatch with the steps it needs: claim from the store, deliver
 * through the callback, mark as done or failed. One owner name is used for claiming and for
 * marking as done, so it must stay the same for the life of an instance.
 */
import type { MobileAgentV1Store, NewWorkerReply } from '@/database/mobileAgentV1';
import { randomDigits } from '../ids';
import { type BatchOutcome, emptyOutcome, sendBatch } from './batches';
import type { MobileAgentSession, MobileAgentWorkerReplyDrain } from './transport';

/**
 * The most that one claim asks the store for.
 */
const BATCH_SIZE = 25;

export interface WorkerReplyDrainSummary extends Omit<BatchOutcome, 'problem'> {
  blocked: 'runtime_disabled' | 'runtime_unknown' | null;
}

/**
 * Drops the batch's problem, which the summary type leaves out, and adds why nothing was tried.
 */
const summaryOf = ({ problem: _, ...counts }: BatchOutcome, blocked: WorkerReplyDrainSummary['blocked']) => ({
  ...counts,
  blocked,
});

/** Queues what the worker writes, and delivers it. */
export class MobileAgentWorkerReplyRuntime {
  private readonly owner: string;
  private readonly requireKnownRuntimeEnabled: boolean;

  constructor(
    private readonly deliver: MobileAgentWorkerReplyDrain,
    private readonly store: MobileAgentV1Store,
    options: { owner?: string; requireKnownRuntimeEnabled?: boolean } = {},
  ) {
    // The random part keeps instances without a given name from claiming under the same one.
    this.owner = options.owner ?? `worker_reply_${randomDigits()}`;
    // Strict unless told otherwise: a drain then needs a state that is known to be on.
    this.requireKnownRuntimeEnabled = options.requireKnownRuntimeEnabled ?? true;
  }

  enqueue(scope: MobileAgentSession, reply: Omit<NewWorkerReply, 'scope'>) {
    return this.store.enqueueWorkerReply({ ...reply, scope });
  }

  /** A delivery that fails shows in the counts; only the store can make it reject. */
  async drain(session: MobileAgentSession): Promise<WorkerReplyDrainSummary> {
    const { store, deliver, owner } = this;
    // When the state is not required, the store is not asked at all. Otherwise true goes on, false
    // gives "runtime_disabled", and null or undefined gives "runtime_unknown", both with empty
    // counts and no claim made.
    const isEnabled = !this.requireKnownRuntimeEnabled || (await store.getRuntimeEnabledState(session));
    if (!isEnabled) return summaryOf(emptyOutcome(), isEnabled === false ? 'runtime_disabled' : 'runtime_unknown');
    const outcome = await sendBatch({
      id: 'clientMessageId',
      owner,
      claim: () => store.claimWorkerReplies({ scope: session, owner, limit: BATCH_SIZE }),
      async send(replies) {
        const { acceptedClientMessageIds, rejected } = await deliver({ session, replies });
        return { accepted: acceptedClientMessageIds, rejected };
      },
      markDone: (clientMessageId) => store.markWorkerReplyDone(clientMessageId, owner),
      markFailed: (clientMessageId, report) => store.markWorkerReplyFailed({ clientMessageId, ...report }),
      transportFailureCode: 'worker_reply_transport_failure',
      unacknowledged: { code: 'worker_reply_protocol_error', message: 'Drain callback did not acknowledge the reply' },
    });
    return summaryOf(outcome, null);
  }
}
