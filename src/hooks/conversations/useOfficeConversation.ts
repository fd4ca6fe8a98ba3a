import { useState } from 'react';
import type { ReadState } from '@/services/foundation/readState';
import { type ConversationThreadView, getMobileAgentRelease1Conversation } from '@/services/mobileAgent/bridge';
import { isReadRefused } from '@/services/mobileAgent/conversations/officeConversation';
import { useFocusedRun } from '../useFocusedRun';

/** The newest page of the conversation with the office, for a list that leads to it. A new `reason` reads it again. */
export function useOfficeConversation(isOffline: boolean, reason: string | number) {
  const [view, setView] = useState<ConversationThreadView | null>(null);
  const [state, setState] = useState<ReadState>('loading');

  useFocusedRun(`${isOffline}:${reason}`, async (isCurrent) => {
    setState('loading');
    const answer = await getMobileAgentRelease1Conversation({ view: 'office', localOnly: isOffline }).catch(() => null);
    if (!isCurrent()) return;
    if (answer) setView(answer);
    setState(answer && (isOffline || answer.remoteAvailable) ? 'ready' : 'error');
  });

  return { view, state, isBlocked: isReadRefused(view) };
}
