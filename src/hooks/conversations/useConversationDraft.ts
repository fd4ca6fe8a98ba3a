import { useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { ConversationDraftEditor } from '@/services/mobileAgent/conversations/draftEditor';

/** Each owner and conversation has an editor of its own, so that no late answer of one reaches another's screen. */
export function useConversationDraft(
  companyId: string | null,
  workerId: string | null,
  conversationKey: string | null,
) {
  const editor = useMemo(
    () =>
      new ConversationDraftEditor(
        companyId && workerId && conversationKey ? { companyId, workerId, conversationKey } : null,
      ),
    [companyId, workerId, conversationKey],
  );
  return useOpenDraft(editor);
}
