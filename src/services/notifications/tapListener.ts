import { useNotificationStore } from '@/store/notificationStore';
import { attempt } from '@/utils/attempt';
import { captureFeedOwner, feedOwnerKey, isFeedOwner } from './feed';
import { followTaps } from './followTaps';
import { kindOf, type RouteParams } from './kinds';
import { receiptTargetFromPushData, recordNotificationOpened } from './receipts';
import { handleKestraneNotificationResponse } from './tapRouter';

type Navigate = (pathname: string, params?: RouteParams) => void;

/**
 * Acts on the notices that the worker taps, and on the one that opened the application. A tap that needs a session
 * stays with the phone until its worker's is there. Answers its stop.
 */
export function followNotificationTaps(navigate: Navigate): () => void {
  let isStopped = false;

  const stop = followTaps(async (tap) => {
    if (isStopped) return false;
    const needsSession = !kindOf(tap.notification.content.data ?? {})?.outlivesSignOut;
    const worker = captureFeedOwner();
    if (needsSession && !worker) return false;
    const isCurrent = () => !isStopped && (!needsSession || isFeedOwner(worker));
    const { handled } = await handleKestraneNotificationResponse(tap, {
      ownerKey: worker ? feedOwnerKey(worker) : undefined,
      isCurrent,
      markRead: (id) => isCurrent() && useNotificationStore.getState().markRead(id),
      recordOpened: (data) => worker && recordNotificationOpened(receiptTargetFromPushData(data), worker),
      navigate: (pathname, params) => attempt(() => navigate(pathname, params)),
    });
    return handled;
  });
  return () => {
    isStopped = true;
    stop();
  };
}
