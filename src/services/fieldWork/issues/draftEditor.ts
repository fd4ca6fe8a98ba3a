/*
 * Ties the general entry editor to issue drafts and adds what a press of "save" needs. identify
 * makes the submission from a draft that is already loaded, and prepareSubmission then freezes it
 * into the draft, provided the draft is still the one the caller saw.
 */
import { crypto } from '#platform/crypto';
import type { DraftState } from '@/services/foundation/drafts/openDraft';
import { OpenEntry } from '@/services/foundation/drafts/openEntry';
import type { FieldIssueDraft, FieldIssueDraftScope, FieldIssueSubmission } from './draft';
import { fieldIssueDraftService } from './fieldIssueDraftService';

export type FieldIssueDraftState = DraftState<FieldIssueDraft>;

export class DraftEditor extends OpenEntry<FieldIssueDraftScope, FieldIssueDraft> {
  constructor(scope: FieldIssueDraftScope | null) {
    super(fieldIssueDraftService, scope);
  }

  /** For the first press of "save". */
  readonly identify = (evidence: FieldIssueSubmission['evidence']): FieldIssueSubmission => ({
    operationId: `field_issue:${crypto.randomUuid()}`,
    occurredAt: this.toHandIn(this.loaded()).at,
    evidence,
  });

  readonly prepareSubmission = async (revision: string, projectId: string, submission: FieldIssueSubmission) => {
    const held = this.editable;
    // With nothing to edit the revision is undefined and does not match either. A draft without a
    // project accepts the one given, while a draft of "p" refuses "q".
    if (held?.revision !== revision || (held.projectId ?? projectId) !== projectId) {
      throw new Error('field_issue_draft_changed_before_submit');
    }
    // A draft prepared earlier keeps its first submission; the one offered here is then not used.
    return this.freeze(held, projectId, () => submission);
  };
}
