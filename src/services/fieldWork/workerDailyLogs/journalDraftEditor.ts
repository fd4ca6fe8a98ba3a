import { crypto } from '#platform/crypto';
import { handedIn, type Place } from '@/services/foundation/drafts/meant';
import { changes, type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { type JournalDraft, journalDraftService } from './journalDraftService';

export type JournalDraftState = DraftState<JournalDraft>;
export type JournalDraftPatch = Partial<
  Pick<JournalDraft, 'meant' | 'weather' | 'temperature' | 'workDescription' | 'issues'>
>;

export class JournalDraftEditor extends OpenDraft<SessionOwner, JournalDraft> {
  constructor(owner: SessionOwner) {
    super(journalDraftService, isCompleteOwner(owner) ? owner : null);
  }

  readonly update = (patch: JournalDraftPatch, here?: Place): void => {
    const held = this.editable;
    if (!held || held.submission || !changes(held, patch)) return;
    this.edit({ ...held, ...patch, revision: crypto.randomUuid() }, here);
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepare = async (projectId: string): Promise<JournalDraft> => {
    const draft = await this.flush();
    if (!draft.meant || !draft.workDescription.trim()) throw new Error('journal_draft_incomplete');
    if (draft.submission) return draft;
    const submission = { operationId: `field_daily_log:${crypto.randomUuid()}` };
    const prepared = { ...draft, meant: handedIn(draft.meant, projectId), submission };
    await this.write(prepared);
    return prepared;
  };
}
