import type { Href } from 'expo-router';
import { useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { openScreen } from '@/components/openScreen';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useNotificationFeed } from '@/hooks/useNotificationFeed';
import { useOpenWorkerNotification } from '@/hooks/useOpenWorkerNotification';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerPrivateSessionCurrent';
import { type ConversationThreadView, getMobileAgentRelease1Conversation } from '@/services/mobileAgent/bridge';
import type { WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { isUnreadMessage, messageSignature, type OfficeState, topNotification } from './updatesRules';
import { useHomeWorkbench } from './useHomeWorkbench';
import type { HomeWork } from './workbenchItems';

type Load = 'loading' | 'failed' | 'done';

export function useHomeUpdates(work: HomeWork) {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const isFocused = useIsScreenFocused();
  const offline = !usePhoneIsOnline();
  const { items: feed } = useNotificationFeed();
  const [conversation, setConversation] = useState<ConversationThreadView | null>(null);
  const [officeLoad, setOfficeLoad] = useState<Load>('loading');
  const [feedLoad, setFeedLoad] = useState<Load>('loading');
  const [reloads, setReloads] = useState(0);
  const [hasOpenFailed, setOpenFailed] = useState(false);

  const signature = messageSignature(feed);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry and a new message each load again
  useEffect(() => {
    if (!isFocused) return;
    let hasEnded = false;
    const isValid = () => !hasEnded && isCurrent();
    setOfficeLoad('loading');
    setFeedLoad('loading');
    useNotificationStore
      .getState()
      .refresh()
      .then(
        () => isValid() && setFeedLoad('done'),
        () => isValid() && setFeedLoad('failed'),
      );
    getMobileAgentRelease1Conversation({ view: 'office', localOnly: offline }).then(
      (view) => {
        if (!isValid()) return;
        setConversation(view);
        setOfficeLoad(offline || view.remoteAvailable ? 'done' : 'failed');
      },
      () => isValid() && setOfficeLoad('failed'),
    );
    const stop = appState.subscribe((state) => {
      if (state === 'active') setReloads((count) => count + 1);
    });
    return () => {
      hasEnded = true;
      stop();
    };
  }, [isFocused, offline, isCurrent, reloads, signature]);

  const isBlocked = conversation?.readStatus === 'forbidden' || conversation?.readStatus === 'session_required';
  const messages = (!isBlocked && conversation?.messages) || [];
  const last = messages.at(-1);
  const office: OfficeState = { last, isBlocked, loading: officeLoad === 'loading', error: officeLoad === 'failed' };
  const workbench = useHomeWorkbench({ messages, work, offline, isCurrent });
  const openItem = useOpenWorkerNotification();
  return {
    offline,
    office,
    isNew: !offline && !!last && isUnreadMessage(last, feed),
    workbench,
    workItem: isBlocked ? undefined : workbench.plan.now[0],
    tomorrow: isBlocked ? [] : workbench.plan.tomorrow,
    isWorkLoading: !isBlocked && workbench.loading,
    hasWorkFailed: !isBlocked && workbench.error,
    notification: topNotification(feed),
    feedLoad,
    hasOpenFailed,
    reload: () => setReloads((count) => count + 1),
    open(screen: Href): void {
      if (isCurrent()) openScreen(screen);
    },
    openNotification(item: WorkerNotification): void {
      if (!isCurrent()) return;
      setOpenFailed(false);
      openItem(item).catch(() => isCurrent() && setOpenFailed(true));
    },
  };
}

export type HomeUpdates = ReturnType<typeof useHomeUpdates>;
