/*
 * Runs the notification functions against the simulated phone and then reads what is left in its
 * tray: channels, shown and scheduled notices, and the badge. The phone is shared by the tests, so
 * the tray is emptied before each one. Notices are posted through the service itself, which lets a
 * test set up leftovers that the functions under test then have to find.
 */
import { phone } from '@simulator/testing/phone';
import * as notices from '.';

const tray = () => phone.notifications.state();

beforeEach(async () => {
  phone.permissions.set('notifications', 'granted');
  // The badge test needs a change to active, so the application begins in the background.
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

// The first carries no data and can be known by its title alone, the second by the type in its
// data. The third shows that other notices stay.
test('the false check-outs of earlier versions go', async () => {
  const { post } = notices.getNotifications()!;
  const trigger = { type: 'now' } as const;
  await post({ content: { title: 'Kestrane - Checkout Automat', body: '' }, trigger });
  await post({ content: { title: 'Tură', body: '', data: { type: 'max_shift_checkout' } }, trigger });
  await post({ content: { title: 'Alta', body: '' }, trigger });
  await notices.dismissLegacyMaxShiftCheckoutNotifications();
  expect(tray().shown.map(({ content }) => content.title)).toEqual(['Alta']);
});

// The codes select title and body, and the application's name is put into them. With two codes,
// the inactive provider decides the text although it comes second; without codes there is a
// general text.
test.each([
  [['permission_drift'], 'Orvanta are nevoie de tine', /^Permisiunile de locație/],
  [['user_stopped_app'], 'Orvanta s-a oprit', /Redeschide Orvanta ca/],
  [['location_services_disabled'], 'Orvanta s-a oprit', /^Activează serviciile de locație \(GPS\)/],
  [['no_worksites', 'provider_inactive'], 'Orvanta s-a oprit', /^Serviciul de locație este inactiv/],
  [[], 'Orvanta are nevoie de tine', /^Verifică setările de locație ca/],
])('the tracking health codes %j', (codes, title, body) => {
  expect(notices.buildTrackingHealthTitle(codes)).toBe(title);
  expect(notices.buildTrackingHealthBody(codes)).toMatch(body);
});

test('a notice that can be replaced takes the place of all of its type, and the news of a feed go but for one owner’s', async () => {
  const { post } = notices.getNotifications()!;
  const later = { type: 'date', at: Date.now() + 3_600_000 } as const;
  const ofType = (type: string, feedOwnerKey?: string) => ({ title: type, body: '', data: { type, feedOwnerKey } });
  const place = { identifier: 'b', channelId: 'safety' } as const;
  await post({ identifier: 'a', content: ofType('x'), trigger: { type: 'now' } });
  await post({ identifier: 'c', content: ofType('x'), trigger: later });
  // What is removed goes by the type argument, not by the type in the new content: "a", already
  // shown, and "c", still scheduled, are both of type x and make way for "b", which itself carries
  // y.
  expect(await notices.replaceNotification({ ...place, type: 'x', content: ofType('y') })).toBe('b');
  const left = () => [...tray().shown, ...tray().scheduled].map(({ identifier }) => identifier);
  expect(left()).toEqual(['b']);

  await post({ identifier: 'ion', content: ofType('worker_notif:task_new', 'ion'), trigger: { type: 'now' } });
  await post({ identifier: 'ana', content: ofType('worker_notif:task_new', 'ana'), trigger: { type: 'now' } });
  // Belongs to no owner and is still scheduled.
  await post({ identifier: 'nobody', content: ofType('worker_notif:task_new'), trigger: later });
  // A caller that is no longer current removes nothing, so all four notices are still there.
  await notices.dismissWorkerFeedNotifications({ isCurrent: () => false });
  expect(left()).toHaveLength(4);
  // Sparing one owner removes the feed news of the others and of nobody, shown or scheduled. "b"
  // stays because its type is not one of the feed's.
  await notices.dismissWorkerFeedNotifications({ preserveOwnerKey: 'ana' });
  expect(left()).toEqual(['b', 'ana']);
});

test('the badge is cleared whenever the worker comes back', async () => {
  const stop = notices.setupBadgeResetOnForeground();
  await notices.getNotifications()!.setBadge(3);
  phone.application.setState('active');
  // Read without waiting: the reset reaches setBadge before its first pause, while the change of
  // state is still being announced.
  expect(tray().badge).toBe(0);
  // Ends the subscription, so that it does not outlast the test.
  stop();
});
