import type { Href } from 'expo-router';
import { useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { openScreen } from '@/components/openScreen';
import { useOfficeConversation } from '@/hooks/conversations/useOfficeConversation';
import { useFocusedRun } from '@/hooks/useFocusedRun';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useNotificationFeed } from '@/hooks/useNotificationFeed';
import { useOpenWorkerNotification } from '@/hooks/useOpenWorkerNotification';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { ReadState } from '@/services/foundation/readState';
import type { WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { isUnreadMessage, messageSignature, type OfficeState, topNotification } from './updatesRules';
import { useHomeWorkbench } from './useHomeWorkbench';
import type { HomeWork } from './workbenchItems';

export function useHomeUpdates(work: HomeWork) {
  const { isCurrent } = useWorkerSession();
  const isFocused = useIsScreenFocused();
  const offline = !usePhoneIsOnline();
  const { items: feed } = useNotificationFeed();
  const [feedState, setFeedState] = useState<ReadState>('loading');
  const [reloads, setReloads] = useState(0);
  const [hasOpenFailed, setOpenFailed] = useState(false);

  const reason = `${reloads}:${messageSignature(feed)}`;
  const { view: conversation, state, isBlocked } = useOfficeConversation(offline, reason);
  useFocusedRun(`${offline}:${reason}`, async (isValid) => {
    setFeedState('loading');
    const [{ status }] = await Promise.allSettled([useNotificationStore.getState().refresh()]);
    if (isValid()) setFeedState(status === 'fulfilled' ? 'ready' : 'error');
  });
  useEffect(() => {
    if (!isFocused) return;
    return appState.subscribe((state) => {
      if (state === 'active') setReloads((count) => count + 1);
    });
  }, [isFocused]);

  const messages = (!isBlocked && conversation?.messages) || [];
  const last = messages.at(-1);
  const office: OfficeState = { last, isBlocked, state };
  const workbench = useHomeWorkbench({ messages, work, offline, isCurrent });
  const openItem = useOpenWorkerNotification();
  return {
    offline,
    office,
    isNew: !offline && !!last && isUnreadMessage(last, feed),
    workbench,
    workItem: isBlocked ? undefined : workbench.plan.now[0],
    tomorrow: isBlocked ? [] : workbench.plan.tomorrow,
    workState: isBlocked ? 'ready' : workbench.state,
    notification: topNotification(feed),
    feedState,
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
