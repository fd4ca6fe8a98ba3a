import { crypto } from '#platform/crypto';
import { type CompleteSessionOwner, isCompleteOwner, isSameOwner, type SessionOwner } from '@/store/auth/owner';
import { createChain } from '@/utils/async';
import { phoneTime } from '@/utils/time';
import { deliverWithdrawalViaConvex, type WithdrawalOutcome } from './delivery';
import { type ConsentWithdrawalEntry, MAX_WITHDRAWALS, StoredQueue } from './storedQueue';

export { deliverWithdrawalViaConvex, type WithdrawalOutcome } from './delivery';
export type { ConsentWithdrawalEntry } from './storedQueue';

/** The worker who is signed in now, and may lend a newer token to an earlier withdrawal of the same worker. */
interface CurrentSession {
  sessionToken: string | null;
  owner: CompleteSessionOwner | null;
}

type Deliver = (sessionToken: string) => Promise<WithdrawalOutcome>;

function copyOwner({ companyId, workerId }: CompleteSessionOwner): CompleteSessionOwner {
  return { companyId, workerId };
}

/** Keeps every withdrawal of tracking consent until the server has confirmed it, across restarts and sign-outs. */
export class ConsentWithdrawalService {
  private readonly inStorage = createChain();
  /** Withdrawals and newer choices reach the server one after the other, so that the last one counts there. */
  private readonly towardsServer = createChain();
  private flush: Promise<boolean> | null = null;

  async enqueue(token: string | null | undefined, givenOwner?: SessionOwner | null): Promise<void> {
    const sessionToken = token?.trim();
    if (!sessionToken) return;
    if (givenOwner && !isCompleteOwner(givenOwner)) throw new Error('withdrawal_owner_invalid');
    const owner = givenOwner ? copyOwner(givenOwner) : null;
    await this.inStorage(async () => {
      const found = await StoredQueue.read();
      const queue = found.isDamaged ? await found.repair() : found;
      const others = queue.entries.filter((entry) => !isOf(entry, sessionToken, owner));
      if (others.length >= MAX_WITHDRAWALS) throw new Error('withdrawal_queue_full');
      const entry = { id: crypto.randomUuid(), sessionToken, timestamp: phoneTime.now(), ...(owner && { owner }) };
      await queue.write([...others, entry]);
    });
  }

  /** True when nothing is left to deliver. Callers that come while it runs share its answer. */
  flushPending(
    sessionToken?: string | null,
    deliver: Deliver = deliverWithdrawalViaConvex,
    owner?: SessionOwner | null,
  ): Promise<boolean> {
    if (!this.flush) {
      const current = {
        sessionToken: sessionToken?.trim() || null,
        owner: isCompleteOwner(owner) ? copyOwner(owner) : null,
      };
      this.flush = this.deliverAll(current, deliver)
        .catch(() => false)
        .finally(() => {
          this.flush = null;
        });
    }
    return this.flush;
  }

  /** For a withdrawal that the queue has no room for. True once the server has it. */
  deliverUnqueued(sessionToken: string, isLastWord: () => boolean): Promise<boolean> {
    return this.towardsServer(
      async () => isLastWord() && (await deliverWithdrawalViaConvex(sessionToken)) === 'delivered',
    );
  }

  /** Also true when the queue cannot be read. */
  hasPending(): Promise<boolean> {
    return this.inStorage(async () => {
      const queue = await StoredQueue.read();
      return queue.isDamaged || queue.entries.length > 0;
    }).catch(() => true);
  }

  hasPendingOf(owner: SessionOwner): Promise<boolean> {
    return this.inStorage(async () =>
      (await StoredQueue.read()).entries.some((entry) => isSameOwner(entry.owner, owner)),
    );
  }

  /** Whether a withdrawal still needs this token's session. */
  isWaitingWith(sessionToken: string): Promise<boolean> {
    return this.inStorage(async () =>
      (await StoredQueue.read()).entries.some((entry) => entry.sessionToken === sessionToken && !entry.terminal),
    );
  }

  /** Sends a newer choice of the worker. Once the server has it, earlier withdrawals are no longer delivered. */
  replaceBy<Answer>(
    sessionToken: string,
    owner: SessionOwner,
    isReceived: (answer: Answer) => boolean,
    sendChoice: () => Promise<Answer>,
  ): Promise<Answer> {
    return this.towardsServer(async () => {
      const answer = await sendChoice();
      if (isReceived(answer)) await this.dropAll(sessionToken, owner).catch(() => undefined);
      return answer;
    });
  }

  private dropAll(sessionToken: string, owner: SessionOwner): Promise<void> {
    return this.inStorage(async () => {
      const queue = await StoredQueue.read();
      const others = queue.entries.filter(
        (entry) => !isSameOwner(entry.owner, owner) && !isOf(entry, sessionToken, null),
      );
      if (others.length < queue.entries.length) await queue.write(others);
    });
  }

  private async deliverAll(current: CurrentSession, deliver: Deliver): Promise<boolean> {
    const entries = await this.inStorage(async () => {
      const queue = await this.readSound();
      if (queue.isOutdated) await queue.write(queue.entries);
      return queue.entries;
    });
    for (const entry of entries) await this.towardsServer(() => this.deliverOne(entry, current, deliver));
    return !(await this.hasPending());
  }

  private async deliverOne(listed: ConsentWithdrawalEntry, current: CurrentSession, deliver: Deliver): Promise<void> {
    const lentToken = isSameOwner(listed.owner, current.owner) ? current.sessionToken : null;
    if (listed.terminal && !lentToken) return;
    const entry = await this.change(listed, (stored) =>
      listed.terminal ? { ...stored, sessionToken: lentToken!, terminal: false } : stored,
    );
    if (!entry) return;

    const outcome = await deliver(entry.sessionToken).catch(() => 'retry' as const);
    if (outcome === 'delivered') await this.change(entry, () => null);
    if (outcome !== 'terminal') return;
    await this.change(entry, (stored) =>
      lentToken && lentToken !== entry.sessionToken
        ? { ...stored, sessionToken: lentToken, terminal: false }
        : { ...stored, terminal: true },
    );
  }

  /** Changes or removes an entry, unless it was replaced meanwhile; answers what is now stored of it. */
  private change(
    listed: ConsentWithdrawalEntry,
    change: (stored: ConsentWithdrawalEntry) => ConsentWithdrawalEntry | null,
  ): Promise<ConsentWithdrawalEntry | null> {
    return this.inStorage(async () => {
      const queue = await this.readSound();
      const stored = queue.entries.find(
        ({ id, sessionToken }) => id === listed.id && sessionToken === listed.sessionToken,
      );
      if (!stored) return null;
      const changed = change(stored);
      if (changed !== stored) {
        await queue.write(queue.entries.flatMap((entry) => (entry === stored ? (changed ?? []) : entry)));
      }
      return changed;
    });
  }

  private async readSound(): Promise<StoredQueue> {
    const queue = await StoredQueue.read();
    if (queue.isDamaged) throw new Error('withdrawal_queue_invalid');
    return queue;
  }
}

/** Each owner has one withdrawal waiting, the newest; without an owner it is one for each token. */
function isOf(entry: ConsentWithdrawalEntry, sessionToken: string, owner: CompleteSessionOwner | null): boolean {
  return owner ? isSameOwner(entry.owner, owner) : !entry.owner && entry.sessionToken === sessionToken;
}

export const consentWithdrawalService = new ConsentWithdrawalService();
