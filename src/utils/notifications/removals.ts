import { getNotifications, typeOf } from './service';

const LEGACY_CHECKOUT_TITLE = 'Kestrane - Checkout Automat';

/** Earlier versions announced a check-out that an open visit proves wrong. */
export async function dismissLegacyMaxShiftCheckoutNotifications(): Promise<void> {
  const service = getNotifications();
  const stale = ((await service?.shown()) ?? []).filter(
    (notification) =>
      notification.content.title === LEGACY_CHECKOUT_TITLE || typeOf(notification) === 'max_shift_checkout',
  );
  await Promise.all(stale.map(({ identifier }) => service?.dismiss(identifier)));
}
