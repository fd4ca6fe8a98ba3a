import { keyValue } from '#platform/keyValue';
import { createKeyedChain } from '@/utils/async';
import {
  emptyFieldIssueDraft,
  type FieldIssueDraft,
  type FieldIssueDraftScope,
  requireDraft,
  requireScope,
} from './draft';

const MOST_CHARACTERS = 32_768;

const inTurn = createKeyedChain();

/** Without the session's generation: the same worker finds the draft again after a new sign-in. */
export function fieldIssueDraftStorageKey(scope: FieldIssueDraftScope): string {
  requireScope(scope);
  const entry = JSON.stringify([scope.entryProjectId, scope.entryCategory]);
  return `@field_issue_draft_v1:${[scope.companyId, scope.workerId, entry].map(encodeURIComponent).join(':')}`;
}

function bounded(text: string): string {
  if (text.length > MOST_CHARACTERS) throw new Error('field_issue_draft_unreadable');
  return text;
}

async function read(key: string, scope: FieldIssueDraftScope): Promise<FieldIssueDraft> {
  const text = await keyValue.getItem(key);
  return text === null ? emptyFieldIssueDraft(scope) : requireDraft(JSON.parse(bounded(text)));
}

export const fieldIssueDraftService = {
  async load(scope: FieldIssueDraftScope): Promise<FieldIssueDraft> {
    const key = fieldIssueDraftStorageKey(scope);
    return inTurn(key, () => read(key, scope));
  },

  async save(scope: FieldIssueDraftScope, draft: FieldIssueDraft): Promise<void> {
    const key = fieldIssueDraftStorageKey(scope);
    const text = bounded(JSON.stringify(requireDraft(draft)));
    return inTurn(key, () => keyValue.setItem(key, text));
  },

  /** Answers what is stored afterwards: a draft of another revision is not the one that was queued, and stays. */
  async clearSubmitted(scope: FieldIssueDraftScope, revision: string): Promise<FieldIssueDraft> {
    const key = fieldIssueDraftStorageKey(scope);
    return inTurn(key, async () => {
      const stored = await read(key, scope);
      if (stored.revision !== revision) return stored;
      const empty = emptyFieldIssueDraft(scope);
      await keyValue.setItem(key, JSON.stringify(empty));
      return empty;
    });
  },
};
