/*
 * Ties the general open entry to the worker's journal, and freezes a finished draft under an
 * operation id before it is queued.
 */
import { crypto } from '#platform/crypto';
import type { DraftState } from '@/services/foundation/drafts/openDraft';
import { OpenEntry } from '@/services/foundation/drafts/openEntry';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { type JournalDraft, journalDraftService } from './journalDraftService';

export type JournalDraftState = DraftState<JournalDraft>;

export class JournalDraftEditor extends OpenEntry<SessionOwner, JournalDraft> {
  constructor(owner: SessionOwner) {
    super(journalDraftService, isCompleteOwner(owner) ? owner : null);
  }

  readonly prepare = async (chosenId?: string): Promise<JournalDraft> => {
    // Pending edits are written first, so what is checked and frozen is what was typed last.
    const draft = await this.flush();
    const projectId = chosenId ?? draft.projectId;
    if (!projectId || !draft.workDescription.trim()) throw new Error('journal_draft_incomplete');
    // Goes unused when the draft is frozen already: that one keeps its first id.
    const operationId = `field_daily_log:${crypto.randomUuid()}`;
    return this.freeze(draft, projectId, (occurredAt) => ({ operationId, occurredAt }));
  };
}
