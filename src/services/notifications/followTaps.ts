import type { NotificationTap } from '#platform/notifications';
import { followKiosk, readKiosk } from '@/store/openKiosk';
import { getNotifications } from '@/utils/notifications';

/**
 * Tells of each tapped notice, and of the one that opened the application, until it was acted on. Anybody can tap one at
 * a kiosk: it stays with the phone until its manager has left that. Answers its stop.
 */
export function followTaps(act: (tap: NotificationTap) => boolean | Promise<boolean>): () => void {
  const service = getNotifications();
  if (!service) return () => undefined;
  let mayAct = false;
  // The phone keeps the latest tap, however it came: whoever starts next must not find it again.
  const take = async (tap: NotificationTap | null) => {
    if (tap && mayAct && (await act(tap))) await service.forgetLaunchTap();
  };
  const takeKept = async () => take(await service.launchTap());
  const look = () => {
    const couldAct = mayAct;
    mayAct = readKiosk() === false;
    if (mayAct && !couldAct) takeKept().catch(() => undefined);
  };
  const stops = [service.onTapped((tap) => void take(tap).catch(() => undefined)), followKiosk(look)];
  look();
  return () => {
    mayAct = false;
    for (const stop of stops) stop();
  };
}
