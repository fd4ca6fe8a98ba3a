import { useEffect, useMemo, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import type { FollowedEnd } from '@/hooks/conversations/useFollowedEnd';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { readStateOf } from '@/services/foundation/readState';
import {
  type ConversationRequest,
  type ConversationThreadView,
  getMobileAgentRelease1Conversation,
} from '@/services/mobileAgent/bridge';
import { isLocalThread } from '@/services/mobileAgent/conversationMessages';
import { conversationHistoryRequest, mergeConversationHistory } from '@/services/mobileAgent/conversations/history';
import { timers } from '@/utils/time';
import type { ConversationAddress } from './conversationRules';

const REFRESH_EVERY_MS = 15_000;

/** What every step of the conversation's screen has at hand. */
export interface ScreenLink {
  /** False once the screen has closed or its worker has left. */
  isCurrent(): boolean;
  /** In Romanian. */
  showError(text: string | null): void;
}

/** The conversation as it is on the screen: every answer is merged into it, one load at a time. */
export function useHeldView({ request, isOffice, subject }: ConversationAddress, end: FollowedEnd, screen: ScreenLink) {
  const [view, setView] = useState<ConversationThreadView | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [isLoadingOlder, setLoadingOlder] = useState(false);
  const isOnline = usePhoneIsOnline();
  const now = useRef({ view, isOnline, runningLoad: null as object | null }).current;

  const loads = useMemo(() => {
    async function load(asked: ConversationRequest, isOlderPage: boolean, complaint: string): Promise<void> {
      const ticket = {};
      now.runningLoad = ticket;
      const answer = await getMobileAgentRelease1Conversation(asked).catch(() => null);
      if (now.runningLoad !== ticket || !screen.isCurrent()) return;
      now.runningLoad = null;
      if (answer) now.view = mergeConversationHistory(now.view, answer, isOlderPage);
      if (!answer || !isOlderPage) screen.showError(answer ? null : complaint);
      setView(now.view);
      setLoading(false);
      setLoadingOlder(false);
    }
    return {
      /** Offline it overtakes a load that still waits for the server. */
      async refresh({ isExplicit = false } = {}): Promise<void> {
        if (now.runningLoad && now.isOnline) return;
        if (isExplicit) setLoading(true);
        const complaint = 'Conversația nu a putut fi actualizată. Mesajele locale rămân în siguranță.';
        // A task's messages lie under the thread that the server has named: the phone alone would not find them.
        const known = now.view?.threadId;
        const thread = !isOffice && subject && known && !isLocalThread(known) ? { threadId: known } : {};
        await load({ ...request, ...thread, localOnly: !now.isOnline }, false, complaint);
      },
      loadOlder(): void {
        const page = conversationHistoryRequest(now.view);
        const threadId = now.view?.threadId;
        if (now.runningLoad || !now.isOnline || !threadId || !page) return;
        end.holdPlace();
        setLoadingOlder(true);
        const complaint = 'Mesajele mai vechi nu au putut fi încărcate. Încearcă din nou.';
        void load({ ...(isOffice ? { view: 'office' } : { threadId }), ...page }, true, complaint);
      },
    };
  }, [request, isOffice, subject, end, screen, now]);

  useEffect(() => {
    now.isOnline = isOnline;
    void loads.refresh();
  }, [loads, isOnline, now]);
  useEffect(() => {
    // A fresh page of the office replaces the older ones, which the worker may be reading.
    const timer = timers.setInterval(() => void ((!isOffice || end.isFollowed) && loads.refresh()), REFRESH_EVERY_MS);
    const stopAppState = appState.subscribe((state) => void (state === 'active' && loads.refresh()));
    return () => {
      timers.clearInterval(timer);
      stopAppState();
    };
  }, [loads, isOffice, end]);

  // Only the office says that nothing was written.
  const told = isOnline && view?.remoteAvailable ? view.hasMore || view.messages : undefined;
  const state = readStateOf({ answer: told, error: isOnline ? 'unheard' : undefined }, isOnline);
  return { view, state: isLoading && !view ? 'loading' : state, isLoading, isLoadingOlder, ...loads };
}
