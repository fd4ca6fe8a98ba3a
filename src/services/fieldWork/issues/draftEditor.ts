import { crypto } from '#platform/crypto';
import { changes, type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import type { FieldIssueDraft, FieldIssueDraftScope, FieldIssueFields, FieldIssueSubmission } from './draft';
import { fieldIssueDraftService } from './fieldIssueDraftService';

export type FieldIssueDraftState = DraftState<FieldIssueDraft>;

export class DraftEditor extends OpenDraft<FieldIssueDraftScope, FieldIssueDraft> {
  constructor(scope: FieldIssueDraftScope | null) {
    super(fieldIssueDraftService, scope);
  }

  readonly update = (patch: Partial<FieldIssueFields>): void => {
    const held = this.editable;
    if (!held || held.submission || !changes(held, patch)) return;
    const leavesSite = patch.projectId !== undefined && patch.projectId !== held.projectId;
    const relatedTaskId = leavesSite ? null : held.relatedTaskId;
    this.edit({ ...held, relatedTaskId, ...patch, revision: crypto.randomUuid() });
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepareSubmission = async (revision: string, projectId: string, submission: FieldIssueSubmission) => {
    const held = this.editable;
    if (held?.revision !== revision || (held.projectId ?? projectId) !== projectId) {
      throw new Error('field_issue_draft_changed_before_submit');
    }
    const prepared = { ...held, projectId, submission: held.submission ?? submission };
    await this.write(prepared);
    return prepared;
  };
}
