import type { NotificationContent } from '#platform/notifications';
import { getNotifications, typeOf } from './service';

const WORKER_FEED_TYPE = 'worker_notif:';
const LEGACY_CHECKOUT_TITLE = 'Kestrane - Checkout Automat';

interface FeedRemoval {
  /** Whose notices stay. */
  preserveOwnerKey?: string;
  /** Asked again before every single removal: the next worker may have signed in meanwhile. */
  isCurrent?: () => boolean;
}

/** Takes the notices of the worker's feed off the phone. Never rejects. */
export async function dismissWorkerFeedNotifications(options: FeedRemoval = {}): Promise<void> {
  const { preserveOwnerKey, isCurrent = () => true } = options;
  const service = getNotifications();
  if (!service || !isCurrent()) return;

  const isToGo = (notification: { content: NotificationContent }) =>
    typeOf(notification)?.startsWith(WORKER_FEED_TYPE) &&
    (!preserveOwnerKey || notification.content.data?.feedOwnerKey !== preserveOwnerKey);
  const [shown, scheduled] = await Promise.all([service.shown().catch(() => []), service.scheduled().catch(() => [])]);
  const remove = async (removal: () => Promise<void>) => (isCurrent() ? removal() : undefined);
  await Promise.allSettled([
    ...shown.filter(isToGo).map(({ identifier }) => remove(() => service.dismiss(identifier))),
    ...scheduled.filter(isToGo).map(({ identifier }) => remove(() => service.cancel(identifier))),
  ]);
}

/** Earlier versions announced a check-out that an open visit proves wrong. */
export async function dismissLegacyMaxShiftCheckoutNotifications(): Promise<void> {
  const service = getNotifications();
  const stale = ((await service?.shown()) ?? []).filter(
    (notification) =>
      notification.content.title === LEGACY_CHECKOUT_TITLE || typeOf(notification) === 'max_shift_checkout',
  );
  await Promise.all(stale.map(({ identifier }) => service?.dismiss(identifier)));
}
