import { phone } from '@simulator/testing/phone';
import { notifications } from '#platform/notifications';
import * as notices from '.';

const tray = () => phone.notifications.state();

beforeEach(async () => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  for (const { identifier } of tray().shown) await phone.notifications.dismiss(identifier);
  for (const { identifier } of tray().scheduled) await notices.cancelAndDismissNotification(identifier);
});

afterEach(() => jest.restoreAllMocks());

test('the channels of the application, at the phone’s high importance', async () => {
  await notices.ensureNotificationChannels();
  expect(tray().channels).toEqual({
    default: { name: 'Generale', isPrivate: true },
    tracking: { name: 'Pontaj' },
    safety: { name: 'Siguranță' },
    geofence_enter: { name: 'Sosire la locul de muncă', vibrationPattern: [0, 160, 90, 220] },
    geofence_exit: { name: 'Plecare de la locul de muncă', vibrationPattern: [0, 70, 70, 70, 70, 180] },
    geofence_transition: { name: 'Schimbarea locului de muncă', vibrationPattern: [0, 120, 70, 120] },
  });
});

test('a notice that can be replaced shows once, under its own type', async () => {
  for (let times = 0; times < 3; times += 1) await notices.sendStorageFailureNotification();
  expect(tray().shown).toMatchObject([
    { identifier: 'storage_failure', channelId: 'safety', content: { data: { type: 'storage_failure' } } },
  ]);

  // The same type under another identifier, as an earlier version posted it.
  const content = { title: 'Verifică', body: '', data: { type: 'other', entryId: 'e1' } };
  const input = { type: 'checkout_needs_review', channelId: 'tracking', content } as const;
  await notices.replaceNotification({ ...input, identifier: notices.checkoutNeedsReviewNotificationId('e1') });
  await notices.replaceNotification({ ...input, identifier: notices.checkoutNeedsReviewNotificationId('e2') });
  expect(tray().shown.slice(1)).toMatchObject([
    { identifier: 'checkout_needs_review:e2', content: { data: { type: 'checkout_needs_review', entryId: 'e1' } } },
  ]);
});

test('the false check-outs of earlier versions go', async () => {
  const { post } = notices.getNotifications()!;
  const trigger = { type: 'now' } as const;
  await post({ content: { title: 'Kestrane - Checkout Automat', body: '' }, trigger });
  await post({ content: { title: 'Tură', body: '', data: { type: 'max_shift_checkout' } }, trigger });
  await post({ content: { title: 'Alta', body: '' }, trigger });
  await notices.dismissLegacyMaxShiftCheckoutNotifications();
  expect(tray().shown.map(({ content }) => content.title)).toEqual(['Alta']);
});

test.each([
  [['permission_drift'], 'Orvanta are nevoie de tine', /^Permisiunile de locație/],
  [['user_stopped_app'], 'Orvanta s-a oprit', /Redeschide Orvanta ca/],
  [['location_services_disabled'], 'Activează GPS-ul', /^Orvanta are nevoie de GPS/],
  [['no_worksites', 'provider_inactive'], 'Orvanta s-a oprit', /^Serviciul de locație este inactiv/],
  [[], 'Orvanta are nevoie de tine', /^Verifică setările de locație ca/],
])('the tracking health codes %j', (codes, title, body) => {
  expect(notices.buildTrackingHealthTitle(codes)).toBe(title);
  expect(notices.buildTrackingHealthBody(codes)).toMatch(body);
});

test.each([
  [1, 'următoarele 1 zi ca'],
  [0, 'următoarele 0 zile ca'],
  [5, 'următoarele 5 zile ca'],
])('a session that ends in %d days', (days, words) => {
  expect(notices.tokenExpiryWarningBody(days)).toContain(words);
});

test('a phone without notifications, and one that refuses them', async () => {
  const errors = jest.spyOn(console, 'error').mockImplementation(() => undefined);
  const service = { ...notices.getNotifications()!, post: async () => Promise.reject(new Error('refused')) };
  const found = jest.spyOn(notifications, 'service').mockReturnValue(service);
  await notices.sendStorageFailureNotification();
  expect(errors.mock.calls).toEqual([
    ['[Notifications] Failed to send storage failure notification:', new Error('refused')],
  ]);

  found.mockReturnValue(null);
  const input = { identifier: 'a', type: 'a', channelId: 'default', content: { title: 'a', body: '' } } as const;
  expect(await notices.replaceNotification(input)).toBeNull();
  await notices.sendStorageFailureNotification();
  await notices.resetBadgeCount();
  expect(errors).toHaveBeenCalledTimes(1);
});

test('the badge is cleared whenever the worker comes back', async () => {
  const stop = notices.setupBadgeResetOnForeground();
  await notices.getNotifications()!.setBadge(3);
  phone.application.setState('active');
  expect(tray().badge).toBe(0);
  stop();
});
