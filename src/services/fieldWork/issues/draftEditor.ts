import { crypto } from '#platform/crypto';
import { handedIn, type Place } from '@/services/foundation/drafts/meant';
import { changes, type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import type { FieldIssueDraft, FieldIssueDraftScope, FieldIssueFields, FieldIssueSubmission } from './draft';
import { fieldIssueDraftService } from './fieldIssueDraftService';

export type FieldIssueDraftState = DraftState<FieldIssueDraft>;

export class DraftEditor extends OpenDraft<FieldIssueDraftScope, FieldIssueDraft> {
  constructor(scope: FieldIssueDraftScope | null) {
    super(fieldIssueDraftService, scope);
  }

  readonly update = (patch: Partial<FieldIssueFields>, here?: Place): void => {
    const held = this.editable;
    if (!held || held.submission || !changes(held, patch)) return;
    this.edit({ ...held, ...patch, revision: crypto.randomUuid() }, here);
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepareSubmission = async (revision: string, projectId: string, submission: FieldIssueSubmission) => {
    const held = this.editable;
    if (held?.revision !== revision || !held.meant) throw new Error('field_issue_draft_changed_before_submit');
    if (held.submission) return held;
    const prepared = { ...held, meant: handedIn(held.meant, projectId), submission };
    await this.write(prepared);
    return prepared;
  };
}
