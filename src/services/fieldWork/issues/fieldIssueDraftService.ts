/*
 * Sets up the store of issue drafts by giving the general draft store the key, the empty draft and
 * the check for this kind.
 */
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import {
  emptyFieldIssueDraft,
  type FieldIssueDraft,
  type FieldIssueDraftScope,
  requireDraft,
  requireScope,
} from './draft';

export function fieldIssueDraftStorageKey(scope: FieldIssueDraftScope): string {
  requireScope(scope);
  // JSON writes null without quotes, so "no project" cannot meet a project whose id is "null".
  const entry = JSON.stringify([scope.entryProjectId, scope.entryCategory]);
  return `@field_issue_draft_v1:${[scope.companyId, scope.workerId, entry].map(encodeURIComponent).join(':')}`;
}

export const fieldIssueDraftService = createDraftStore<FieldIssueDraftScope, FieldIssueDraft>({
  code: 'field_issue_draft',
  keyOf: fieldIssueDraftStorageKey,
  empty: emptyFieldIssueDraft,
  checked: requireDraft,
  idOf: ({ revision }) => revision,
  // Category, severity and blocksWork do not count as content on their own, but a text of blanks
  // does, as nothing is trimmed here.
  hasContent: ({ submission, title, description, location }) => !!(submission || title || description || location),
});
