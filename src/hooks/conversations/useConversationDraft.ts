import { useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { ConversationDraftEditor } from '@/services/mobileAgent/conversations/draftEditor';

/**
 * What a worker is writing in one conversation. Each has an editor of its own, so that no late answer of one reaches
 * another's screen.
 */
export const useConversationDraft = (
  companyId: string | null | undefined,
  workerId: string | null | undefined,
  conversationKey: string | null | undefined,
) =>
  useOpenDraft(
    useMemo(
      () =>
        new ConversationDraftEditor(
          companyId && workerId && conversationKey ? { companyId, workerId, conversationKey } : null,
        ),
      [companyId, workerId, conversationKey],
    ),
  );
