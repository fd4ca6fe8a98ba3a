/*
 * Keeps two journal collections in step: the head of each stream's pack chain, and the text of
 * each pack that still has to be delivered, filed under its SHA-256. A pack enters through seal,
 * which checks it against the stream's cursor. Its text leaves with markSent, but the chain head
 * stays, because the next pack must link to it. Dropping a stream removes both.
 */
import { createHash } from 'node:crypto';
import type { RecoveryPackV1, RecoveryScope, RecoverySource, RecoveryStream } from '@/services/recovery/formats';
import type { Collection, Journal } from '../journal';

/** How far one chain of packs reaches. */
export interface Chain extends RecoveryStream {
  throughSequence: number;
  baselineSequence: number | null;
  packId: string;
}

interface UnsentPack extends RecoveryStream {
  packId: string;
  text: string;
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

export const ownerOf = ({ companyId, workerId, installKeyId }: RecoveryScope) => ({
  companyId,
  workerId,
  installKeyId,
});
/**
 * The parts are encoded as a JSON array, so ('a', 'bc') and ('ab', 'c') give different keys, which
 * plain joining would not. The owner's fields come first in the fixed order of ownerOf, whatever
 * order the argument has them in.
 */
export const keyOf = (owner: RecoveryScope, ...parts: string[]) =>
  JSON.stringify([...Object.values(ownerOf(owner)), ...parts]);
export const isSameScope = (a: RecoveryScope, b: RecoveryScope) => keyOf(a) === keyOf(b);

export const streamKey = (stream: RecoveryStream) => keyOf(stream, stream.projectId, stream.source, stream.epoch);
/**
 * Strips whatever else the argument carries, so a whole parsed pack can be passed in and only the
 * stream's own fields reach the journal.
 */
export function streamOf({ projectId, source, epoch, ...owner }: RecoveryStream): RecoveryStream {
  return { ...ownerOf(owner), projectId, source, epoch };
}

/** The packs that were sealed, in unbroken chains. Each text is kept until the backend has it. */
export class RecoveryPacks {
  private readonly chains: Collection<Chain>;
  private readonly unsent: Collection<UnsentPack>;

  constructor(private readonly journal: Journal) {
    this.chains = journal.collection('recoveryChains');
    this.unsent = journal.collection('recoveryUnsentPacks');
  }

  chain(stream: RecoveryStream): Chain | undefined {
    return this.chains.get(streamKey(stream));
  }

  /** In the order in which they were begun. */
  chainsOf(owner: RecoveryScope, projectId: string, source: RecoverySource): Chain[] {
    return this.chains
      .all()
      .filter((one) => isSameScope(one, owner) && one.projectId === projectId && one.source === source);
  }

  /**
   * A stream without a chain gives 0 and null, so its first pack must start at sequence 1 and name
   * no predecessor.
   */
  cursor(stream: RecoveryStream): { afterSequence: number; previousPackId: string | null } {
    const chain = this.chain(stream);
    return { afterSequence: chain?.throughSequence ?? 0, previousPackId: chain?.packId ?? null };
  }

  /** Takes the next pack of its chain, or the last one again. */
  seal(text: string) {
    const pack = JSON.parse(text) as RecoveryPackV1;
    const { fromSequence, toSequence, baselineCompleteSequence: baselineSequence } = pack;
    const stream = streamOf(pack);
    const packId = sha256(text);
    const { afterSequence, previousPackId } = this.cursor(stream);
    // Sealing the head again writes nothing, so a repeat does not queue a text that was already
    // marked as sent.
    if (packId !== previousPackId) {
      // If the head ends at 40, the next pack must start at 41 and name the head's hash; a gap, an
      // overlap or a fork throws before anything is stored.
      if (fromSequence !== afterSequence + 1 || pack.previousPackId !== previousPackId) {
        throw new Error('recovery_pack_out_of_order');
      }
      // Written together, because a head without its text would count as sent although it was not
      // delivered.
      this.journal.atomically(() => {
        this.chains.set(streamKey(stream), { ...stream, packId, throughSequence: toSequence, baselineSequence });
        this.unsent.set(packId, { ...stream, packId, text });
      });
    }
    return { state: 'sealed', packId, ...stream, fromSequence, toSequence };
  }

  /** Oldest first. */
  unsentOf(owner: RecoveryScope): UnsentPack[] {
    return this.unsent.all().filter((pack) => isSameScope(pack, owner));
  }

  /**
   * Tests only that no text is waiting, so an id that was never sealed or whose stream was dropped
   * also gives true.
   */
  isSent(packId: string): boolean {
    return !this.unsent.get(packId);
  }

  markSent(packId: string): void {
    this.unsent.delete(packId);
  }

  drop(stream: RecoveryStream): void {
    const key = streamKey(stream);
    this.chains.delete(key);
    for (const pack of this.unsent.all()) if (streamKey(pack) === key) this.unsent.delete(pack.packId);
  }
}
