import { randomUUID } from 'node:crypto';
import type { Collection, Journal } from '../journal';
import { type Pack, type PackScope, type RecoveryPacks, sealReceipt, sha256 } from './packs';

interface Draft extends PackScope {
  draftId: string;
  last: { packId: string; toSequence: number; baselineSequence: number } | null;
  activationId: string | null;
  isActive: boolean;
}

/** A shorter recovery copy of a project, built beside the present one and put in its place when it is whole. */
export class RecoveryDrafts {
  private readonly drafts: Collection<Draft>;

  constructor(
    private readonly journal: Journal,
    private readonly packs: RecoveryPacks,
  ) {
    this.drafts = journal.collection('recoveryDrafts');
  }

  begin({ draftId, ...scope }: PackScope & { draftId: string }): Record<string, unknown> {
    if (!this.drafts.get(draftId)) {
      const { companyId, workerId, installKeyId, projectId, source, epoch } = scope;
      const owner = { companyId, workerId, installKeyId, projectId, source, epoch };
      this.drafts.set(draftId, { draftId, ...owner, last: null, activationId: null, isActive: false });
    }
    return { draftId, phase: 'capturing' };
  }

  beginVerified(
    request: PackScope & { draftId: string; expectedEpoch: string; expectedSequence: number },
  ): Record<string, unknown> {
    const { expectedEpoch, expectedSequence } = request;
    const reached = this.packs.cursor({ ...request, epoch: expectedEpoch }).afterSequence;
    if (reached < expectedSequence) return { draftId: request.draftId, phase: 'waiting' };
    return { ...this.begin(request), expectedEpoch, expectedSequence };
  }

  seal({ draftId, plaintext }: { draftId: string; plaintext: string }): Record<string, unknown> {
    const draft = this.require(draftId);
    const pack = JSON.parse(plaintext) as Pack;
    const packId = sha256(plaintext);
    this.drafts.set(draftId, {
      ...draft,
      last: { packId, toSequence: pack.toSequence, baselineSequence: pack.baselineCompleteSequence },
    });
    return sealReceipt(pack, packId);
  }

  prepareActivation({ draftId, lastPackId }: { draftId: string; lastPackId: string }): Record<string, unknown> {
    const draft = this.require(draftId);
    if (draft.last?.packId !== lastPackId) throw new Error('recovery_draft_incomplete');
    const activationId = draft.activationId ?? randomUUID();
    this.drafts.set(draftId, { ...draft, activationId });
    const { epoch, last } = draft;
    return { draftId, phase: 'promised', lastPackId, baselineSequence: last.toSequence, epoch, activationId };
  }

  activate({ draftId, activationId }: { draftId: string; activationId: string }): Record<string, unknown> {
    const draft = this.require(draftId);
    if (draft.activationId !== activationId || !draft.last) throw new Error('recovery_draft_activation_unknown');
    const { packId, toSequence } = draft.last;
    if (!draft.isActive) {
      this.journal.atomically(() => {
        this.packs.put(draft, packId, toSequence, toSequence, draftId);
        this.drafts.set(draftId, { ...draft, isActive: true });
      });
    }
    return { draftId, phase: 'active', activationId };
  }

  abandon({ draftId }: { draftId: string }): Record<string, unknown> {
    if (!this.drafts.get(draftId)?.isActive) this.drafts.delete(draftId);
    return { draftId, phase: 'abandoned' };
  }

  private require(draftId: string): Draft {
    const draft = this.drafts.get(draftId);
    if (!draft) throw new Error('recovery_draft_missing');
    return draft;
  }
}
