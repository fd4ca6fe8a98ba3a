import { randomUUID } from 'node:crypto';
import type { RecoveryScope, RecoveryStream } from '@/services/recovery/formats';
import type { Collection, Journal } from '../journal';
import { type Chain, type RecoveryPacks, streamKey, streamOf } from './packs';

type Beginning = RecoveryStream & { draftId: string };

export interface Draft extends Beginning {
  /** The old numbering, and its last record that the draft stands for. */
  replaces: { epoch: string; throughSequence: number } | null;
  /** The pack with the barrier; known from the promise on. */
  promise: { activationId: string; packId: string; baselineSequence: number } | null;
  isActive: boolean;
}

/** A shorter recovery copy of a project, built beside the present one and put in its place when it is whole. */
export class RecoveryDrafts {
  private readonly drafts: Collection<Draft>;

  constructor(
    private readonly journal: Journal,
    private readonly packs: RecoveryPacks,
  ) {
    this.drafts = journal.collection('recoveryDraftChains');
  }

  begin(request: Beginning, replaces: Draft['replaces'] = null) {
    const { draftId } = request;
    if (!this.drafts.get(draftId)) {
      this.drafts.set(draftId, { draftId, ...streamOf(request), replaces, promise: null, isActive: false });
    }
    return { draftId, phase: 'capturing' };
  }

  /** Waits until the backend holds the old copy up to the cut. */
  beginVerified(request: Beginning & { expectedEpoch: string; expectedSequence: number }) {
    const { draftId, expectedEpoch, expectedSequence } = request;
    const old = this.packs.chain({ ...request, epoch: expectedEpoch });
    const isHeld = old && old.throughSequence >= expectedSequence && this.packs.isSent(old.packId);
    if (!isHeld && !this.drafts.get(draftId)) return { draftId, phase: 'waiting' };
    const begun = this.begin(request, { epoch: expectedEpoch, throughSequence: expectedSequence });
    return { ...begun, expectedEpoch, expectedSequence };
  }

  seal({ draftId, plaintext }: { draftId: string; plaintext: string }) {
    if (streamKey(JSON.parse(plaintext)) !== streamKey(this.require(draftId))) throw new Error('recovery_draft_scope');
    return this.packs.seal(plaintext);
  }

  /** Promises nothing before the backend has the whole draft. */
  prepareActivation({ draftId, lastPackId }: { draftId: string; lastPackId: string }) {
    const draft = this.require(draftId);
    let { promise } = draft;
    if (!promise) {
      const chain = this.packs.chain(draft);
      if (chain?.packId !== lastPackId || !chain.baselineSequence) throw new Error('recovery_draft_incomplete');
      if (!this.packs.isSent(lastPackId)) return { draftId, phase: 'checking' };
      promise = { activationId: randomUUID(), packId: lastPackId, baselineSequence: chain.baselineSequence };
      this.drafts.set(draftId, { ...draft, promise });
    }
    const { activationId, packId, baselineSequence } = promise;
    return { draftId, phase: 'promised', lastPackId: packId, baselineSequence, epoch: draft.epoch, activationId };
  }

  activate({ draftId, activationId }: { draftId: string; activationId: string }) {
    const draft = this.require(draftId);
    if (draft.promise?.activationId !== activationId) throw new Error('recovery_draft_activation_unknown');
    this.drafts.set(draftId, { ...draft, isActive: true });
    return { draftId, phase: 'active', activationId };
  }

  abandon({ draftId }: { draftId: string }) {
    const draft = this.drafts.get(draftId);
    if (draft && !draft.promise) {
      this.journal.atomically(() => {
        this.packs.drop(draft);
        this.drafts.delete(draftId);
      });
    }
    return { draftId, phase: 'abandoned' };
  }

  draftOf(stream: RecoveryStream): Draft | undefined {
    return this.drafts.all().find((draft) => streamKey(draft) === streamKey(stream));
  }

  /** The chain that stands for a project's ledger rows: the newest that may. */
  presentChain(owner: RecoveryScope, projectId: string): Chain | undefined {
    return this.packs.chainsOf(owner, projectId, 'offline_v2').findLast((chain) => this.mayStand(chain));
  }

  /** An active draft takes over only when it has caught up with what the old chain was given since the cut. */
  private mayStand(chain: Chain): boolean {
    const draft = this.draftOf(chain);
    if (!draft) return true;
    const { isActive, promise, replaces } = draft;
    if (!isActive || !promise || !replaces) return isActive;
    const oldReach = this.packs.cursor({ ...chain, epoch: replaces.epoch }).afterSequence;
    return chain.throughSequence - promise.baselineSequence >= oldReach - replaces.throughSequence;
  }

  private require(draftId: string): Draft {
    const draft = this.drafts.get(draftId);
    if (!draft) throw new Error('recovery_draft_missing');
    return draft;
  }
}
