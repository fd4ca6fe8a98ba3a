import { useNotificationStore } from '@/store/notificationStore';
import { attempt } from '@/utils/attempt';
import { followTaps } from './followTaps';
import { receiptTargetFromPushData, recordNotificationOpened } from './receipts';
import { captureNotificationScope, isNotificationScopeCurrent } from './scope';
import { DUTY_BOUNDARY_TYPE, handleKestraneNotificationResponse, type RouteParams } from './tapRouter';

type Navigate = (pathname: string, params?: RouteParams) => void;

/**
 * Acts on the notices that the worker taps, and on the one that opened the application. A tap that needs a session
 * stays with the phone until its worker's is there. Answers its stop.
 */
export function followNotificationTaps(sessionToken: string | null, navigate: Navigate): () => void {
  let isStopped = false;

  const stop = followTaps(async (tap) => {
    if (isStopped) return false;
    const needsSession = tap.notification.content.data?.type !== DUTY_BOUNDARY_TYPE;
    const scope = captureNotificationScope();
    if (needsSession && (!scope || scope.sessionToken !== sessionToken)) return false;
    const isCurrent = () => !isStopped && (!needsSession || isNotificationScopeCurrent(scope));
    const { handled } = await handleKestraneNotificationResponse(tap, {
      ownerKey: scope?.ownerKey,
      isCurrent,
      markRead: (id) => isCurrent() && useNotificationStore.getState().markRead(id),
      recordOpened: (data) => recordNotificationOpened(receiptTargetFromPushData(data), sessionToken),
      navigate: (pathname, params) => attempt(() => navigate(pathname, params)),
    });
    return handled;
  });
  return () => {
    isStopped = true;
    stop();
  };
}
