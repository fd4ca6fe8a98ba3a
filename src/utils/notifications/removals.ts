import { getNotifications, typeOf } from './service';

const LEGACY_CHECKOUT_TITLE = 'Kestrane - Checkout Automat';

/** Takes the news of the feed off the phone, but for those of one owner, as long as that is wanted. Never rejects. */
export async function dismissWorkerFeedNotifications({
  preserveOwnerKey,
  isCurrent = () => true,
}: {
  preserveOwnerKey?: string;
  isCurrent?: () => boolean;
} = {}): Promise<void> {
  const service = isCurrent() ? getNotifications() : null;
  if (!service) return;
  const isLeaving = (one: Parameters<typeof typeOf>[0]) =>
    typeOf(one)?.startsWith('worker_notif:') &&
    !(preserveOwnerKey && one.content.data?.feedOwnerKey === preserveOwnerKey);
  const [shown, scheduled] = await Promise.allSettled([service.shown(), service.scheduled()]);
  const listOf = (list: typeof shown | typeof scheduled) => (list.status === 'fulfilled' ? list.value : []);
  await Promise.allSettled([
    ...listOf(shown)
      .filter(isLeaving)
      .map(async ({ identifier }) => isCurrent() && service.dismiss(identifier)),
    ...listOf(scheduled)
      .filter(isLeaving)
      .map(async ({ identifier }) => isCurrent() && service.cancel(identifier)),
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
