import { crypto } from '#platform/crypto';
import { changes, type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { hasJournalDraftEdits, type JournalDraft, journalDraftService } from './journalDraftService';

export type JournalDraftState = DraftState<JournalDraft>;
export type JournalDraftPatch = Partial<
  Pick<JournalDraft, 'projectId' | 'weather' | 'temperature' | 'workDescription' | 'issues'>
>;

export class JournalDraftEditor extends OpenDraft<SessionOwner, JournalDraft> {
  private isStarting = false;

  constructor(owner: SessionOwner) {
    super(journalDraftService, isCompleteOwner(owner) ? owner : null);
  }

  /** Gives a draft that nobody has touched its day and the suggested location. */
  readonly start = async (initialProjectId: string | null, date: number): Promise<void> => {
    const held = this.editable;
    if (!held || held.submission || hasJournalDraftEdits(held) || this.isStarting) return;
    this.isStarting = true;
    try {
      await this.write({ ...held, date, initialProjectId, projectId: initialProjectId, correctsId: undefined });
    } finally {
      this.isStarting = false;
    }
  };

  /** The first edit gives the draft its day: the empty form may have stood open since yesterday. */
  readonly update = (patch: JournalDraftPatch, today?: number): void => {
    const held = this.editable;
    if (!held || held.submission || !changes(held, patch)) return;
    const date = hasJournalDraftEdits(held) ? held.date : (today ?? held.date);
    this.edit({ ...held, ...patch, date, revision: crypto.randomUuid() });
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepare = async (): Promise<JournalDraft> => {
    const draft = await this.flush();
    const { projectId, date, workDescription } = draft;
    if (!projectId || !date || !workDescription.trim()) throw new Error('journal_draft_incomplete');
    const fresh = { operationId: `field_daily_log:${crypto.randomUuid()}`, occurredAt: officeTime.now() };
    const prepared = { ...draft, submission: draft.submission ?? fresh };
    await this.write(prepared);
    return prepared;
  };
}
