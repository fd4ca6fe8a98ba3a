/*
 * Joins the notification feed, the office conversation and the workbench into one view for home,
 * with the actions to reload and to open things. The feed comes first, because its message
 * signature is the reason given to the conversation and part of the key that repeats the feed's
 * own refresh. Both ways of opening check first that the session is still the current one.
 */
import type { Href } from 'expo-router';
import { useState } from 'react';
import { openScreen } from '@/components/openScreen';
import { useOfficeConversation } from '@/hooks/conversations/useOfficeConversation';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useNotificationFeed } from '@/hooks/useNotificationFeed';
import { useOpenWorkerNotification } from '@/hooks/useOpenWorkerNotification';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { onForeground, useRead } from '@/hooks/useRead';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import type { WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { isUnreadMessage, messageSignature, type OfficeState, topNotification } from './updatesRules';
import { useHomeWorkbench } from './useHomeWorkbench';
import type { HomeWork } from './workbenchItems';

export function useHomeUpdates(work: HomeWork) {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const offline = !usePhoneIsOnline();
  const { items: feed } = useNotificationFeed();
  const [hasOpenFailed, setOpenFailed] = useState(false);

  const reason = messageSignature(feed);
  const { view: conversation, state, isBlocked, refresh } = useOfficeConversation(reason, onForeground);
  // The items come from the feed hook above; this read only makes the store refresh and gives its
  // state and error, so its answer is a bare true. It runs again when the phone goes on or off
  // line or the message signature changes, and pauses while the screen is not focused.
  const notifications = useRead(
    'feed',
    async () => {
      await useNotificationStore.getState().refresh();
      return true;
    },
    { again: `${offline} ${reason}`, follow: onForeground, isPaused: !useIsScreenFocused() },
  );

  // A blocked conversation counts as empty even if messages are still held, so the preview tells
  // of the block and no proof request reaches the workbench.
  const messages = (!isBlocked && conversation?.messages) || [];
  const last = messages.at(-1);
  const office: OfficeState = { last, isBlocked, state };
  const workbench = useHomeWorkbench({ messages, work, isCurrent });
  const openItem = useOpenWorkerNotification();
  // While the office is blocked, the work item and tomorrow are left empty and the work state is
  // 'ready', whatever the workbench found, so no loading or error of the work is shown beside the
  // block.
  return {
    offline,
    office,
    isNew: !offline && !!last && isUnreadMessage(last, feed),
    workbench,
    workItem: isBlocked ? undefined : workbench.plan.now[0],
    tomorrow: isBlocked ? [] : workbench.plan.tomorrow,
    workState: isBlocked ? 'ready' : workbench.state,
    notification: topNotification(feed),
    feedState: notifications.error === undefined ? notifications.state : 'error',
    hasOpenFailed,
    reload(): void {
      refresh();
      void notifications.refresh();
    },
    open(screen: Href): void {
      if (isCurrent()) openScreen(screen);
    },
    openNotification(item: WorkerNotification): void {
      if (!isCurrent()) return;
      // An earlier failure is cleared before the new attempt, so the flag speaks only of the
      // latest one.
      setOpenFailed(false);
      // Opening takes time and the session may change meanwhile; the second check keeps an old
      // session's failure from the new one.
      openItem(item).catch(() => isCurrent() && setOpenFailed(true));
    },
  };
}

export type HomeUpdates = ReturnType<typeof useHomeUpdates>;
