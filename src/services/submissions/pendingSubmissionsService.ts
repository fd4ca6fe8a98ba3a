import { keyValue } from '#platform/keyValue';
import { wasUnheard } from '@/services/foundation/callFailure';
import type { CompleteSessionOwner } from '@/store/authStore';
import { createChain } from '@/utils/async';
import { Listeners } from '@/utils/listeners';
import { officeTime } from '@/utils/time';
import { type Identity, identifyLeaveRequest, identifyWithdrawal } from './leaveIdentity';
import {
  itemsOfType,
  type LeavePeriod,
  type PendingSubmission,
  type SubmissionDrainResult,
  type SubmissionPayloads,
  SubmissionRefusedError,
  type SubmissionType,
} from './types';

export const PENDING_SUBMISSIONS_KEY = '@pending_submissions_v1';

/** What workers have asked of the office and the office has not yet confirmed. Signing out clears nothing of it. */
export class PendingSubmissionsService {
  private queue: readonly PendingSubmission[] | null = null;
  private added = 0;
  private readonly inTurn = createChain();
  private readonly draining = new Set<SubmissionType>();
  /** By id. Each start of the application tries them anew. */
  private readonly refused = new Set<string>();
  private readonly listeners = new Listeners();

  /**
   * Answers the stored item; for a leave request or a withdrawal that already waits, that one. What it corrects makes
   * room for it in the same write: a refused item is tried again, and the office would have both.
   */
  enqueue<Type extends SubmissionType>(
    type: Type,
    payload: SubmissionPayloads[Type],
    owner: CompleteSessionOwner,
    leavePeriod?: LeavePeriod,
    id?: string,
    corrects?: string,
  ): Promise<PendingSubmission<Type>> {
    return this.inTurn(async () => {
      const queue = await this.read();
      const createdAt = officeTime.now();
      let count = this.added + 1;
      const isTaken = () => queue.some((item) => item.id === `${type}-${createdAt}-${count}`);
      // Under a clock that was set back, an earlier process may have given the same one: sent, it would take both away.
      while (isTaken()) count += 1;
      let identity: Identity = { id: `${type}-${createdAt}-${count}` };
      if (id !== undefined) identity = identifyLeaveRequest(queue, { id, type, payload, owner });
      else if (type === 'leave_withdrawal') identity = identifyWithdrawal(queue, payload, owner);
      if ('queued' in identity) return identity.queued as PendingSubmission<Type>;

      this.added = count;
      const period = type === 'leave_withdrawal' && leavePeriod ? { leavePeriod } : {};
      const item = { id: identity.id, type, createdAt, payload, owner, ...period };
      await this.write([...queue.filter((waiting) => waiting.id !== corrects), item]);
      return item;
    });
  }

  /** Of all owners, oldest first. */
  list<Type extends SubmissionType>(type: Type): Promise<PendingSubmission<Type>[]> {
    return this.inTurn(async () => itemsOfType(await this.read(), type));
  }

  acknowledge(id: string): Promise<void> {
    return this.inTurn(async () => this.write((await this.read()).filter((item) => item.id !== id)));
  }

  /** The item stays and is tried again, but its worker must not believe that it is on its way. */
  noteRefused({ id }: PendingSubmission): void {
    if (this.refused.has(id)) return;
    this.refused.add(id);
    this.listeners.tell();
  }

  wasRefused = ({ id }: PendingSubmission): boolean => this.refused.has(id);

  readonly subscribe = (listener: () => unknown): (() => void) => this.listeners.add(listener);

  /** One pass over the items that wait now. The filter is asked for each when its turn comes. */
  async drain<Type extends SubmissionType>(
    type: Type,
    send: (item: PendingSubmission<Type>) => Promise<void>,
    filter: (item: PendingSubmission<Type>) => boolean = () => true,
  ): Promise<SubmissionDrainResult> {
    const outcome = async (sent: number) => ({ sent, remaining: (await this.list(type)).length });
    if (this.draining.has(type)) return outcome(0);
    this.draining.add(type);
    let sent = 0;
    try {
      for (const item of await this.list(type)) {
        const isLeft = (await this.list(type)).some(({ id }) => id === item.id);
        if (!isLeft || !filter(item)) continue;
        try {
          await send(item);
          await this.acknowledge(item.id);
          sent += 1;
        } catch (error) {
          if (wasUnheard(error)) break;
          if (error instanceof SubmissionRefusedError) this.noteRefused(item);
        }
      }
    } finally {
      this.draining.delete(type);
    }
    return outcome(sent);
  }

  private async read(): Promise<readonly PendingSubmission[]> {
    if (!this.queue) {
      const stored: unknown = JSON.parse((await keyValue.getItem(PENDING_SUBMISSIONS_KEY)) ?? '[]');
      if (!Array.isArray(stored)) throw new Error('pending_submissions_unreadable');
      this.queue = stored;
    }
    return this.queue;
  }

  private async write(queue: readonly PendingSubmission[]): Promise<void> {
    await keyValue.setItem(PENDING_SUBMISSIONS_KEY, JSON.stringify(queue));
    this.queue = queue;
    this.listeners.tell();
  }
}

export const pendingSubmissionsService = new PendingSubmissionsService();
