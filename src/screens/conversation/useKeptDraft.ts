import { useEffect, useState } from 'react';
import { Keyboard } from 'react-native';
import { backKey } from '#platform/backKey';
import { goBack } from '@/components/goBack';
import { useConversationDraft } from '@/hooks/conversations/useConversationDraft';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLatest } from '@/hooks/useLatest';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { ConversationAddress } from './conversationRules';

/** The screen's draft, linked to the subject that it was opened with, and stored before the screen is left. */
export function useKeptDraft(address: ConversationAddress, conversationKey: string | null, isCurrent: () => boolean) {
  const { session: worker } = useWorkerSession();
  const draft = useConversationDraft(worker.companyId, worker.workerId, conversationKey);
  const { editor, status } = draft;

  const [contextToLink, setContextToLink] = useState(address.isOffice ? address.subject : null);
  useEffect(() => {
    if (!contextToLink || status !== 'saved') return;
    setContextToLink(null);
    // A draft that is being sent keeps its link.
    editor.setContext(contextToLink).catch(() => undefined);
  }, [contextToLink, status, editor]);

  return {
    ...draft,
    isLinked: contextToLink === null,
    /** When the draft cannot be stored the worker stays, and its notice says why. */
    async leave(navigate: () => void = goBack): Promise<void> {
      if (editor.isUnsaved && !(await editor.flush().catch(() => null))) return;
      if (isCurrent()) navigate();
    },
  };
}

/** The back key must not take an unsaved text with it. */
export function useGuardedBackKey({ editor, leave }: ReturnType<typeof useKeptDraft>, isEnabled: boolean): void {
  const isFocused = useIsScreenFocused();
  const latestLeave = useLatest(leave);
  useEffect(() => {
    if (!isEnabled || !isFocused) return;
    return backKey.subscribe(() => {
      if (!editor.isUnsaved) return false;
      if (Keyboard.isVisible()) Keyboard.dismiss();
      else void latestLeave.current();
      return true;
    });
  }, [isEnabled, isFocused, editor, latestLeave]);
}
