import { useState } from 'react';
import { type ConversationThreadView, getMobileAgentRelease1Conversation } from '@/services/mobileAgent/bridge';
import { isReadRefused } from '@/services/mobileAgent/conversations/officeConversation';
import { useFocusedRun } from '../useFocusedRun';

/** The newest page of the conversation with the office, for a list that leads to it. A new `reason` reads it again. */
export function useOfficeConversation(isOffline: boolean, reason: string | number) {
  const [view, setView] = useState<ConversationThreadView | null>(null);
  const [load, setLoad] = useState<'running' | 'failed' | 'done'>('running');

  useFocusedRun(`${isOffline}:${reason}`, async (isCurrent) => {
    setLoad('running');
    const answer = await getMobileAgentRelease1Conversation({ view: 'office', localOnly: isOffline }).catch(() => null);
    if (!isCurrent()) return;
    if (answer) setView(answer);
    setLoad(answer && (isOffline || answer.remoteAvailable) ? 'done' : 'failed');
  });

  return { view, isLoading: load === 'running', hasFailed: load === 'failed', isBlocked: isReadRefused(view) };
}
