/*
 * Checks how system notices reach the tray: one per kind, worded for the number of days, and
 * without a rejection when the phone will not show them. The tray is read from the simulated
 * phone, with Bogdan signed in and the application in the background.
 */
import { phone } from '@simulator/testing/phone';
import { notifications } from '#platform/notifications';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { postNotice } from './post';
import { scheduleTokenExpiryWarning, sendStorageFailureNotification } from './systemNotices';
import { BOGDAN, clearTray, signInAs } from './testing';

const tray = () => phone.notifications.state().shown;

beforeEach(async () => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  signInAs(BOGDAN);
  await clearTray();
});
afterEach(() => jest.restoreAllMocks());

test('of one kind the tray shows the latest notice', async () => {
  // All three carry the identifier "storage_failure", their type, so each takes the place of the
  // one before.
  for (let times = 0; times < 3; times += 1) await sendStorageFailureNotification();
  expect(tray()).toMatchObject([
    { identifier: 'storage_failure', channelId: 'safety', content: { data: { type: 'storage_failure' } } },
  ]);
});

// One day takes the singular "zi"; zero and five take "zile".
test.each([
  [1, 'următoarele 1 zi ca'],
  [0, 'următoarele 0 zile ca'],
  [5, 'următoarele 5 zile ca'],
])('a session that ends in %d days', async (days, words) => {
  useAuthStore.setState({ sessionExpiresAt: 7 });
  await scheduleTokenExpiryWarning(days);
  expect(tray()).toMatchObject([{ content: { body: expect.stringContaining(words), data: { expiresAt: 7 } } }]);
});

test('a phone without notices, and one that refuses them, keep nobody from going on', async () => {
  const warnings = jest.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Copies the real service and lets just its posting fail, so the error arises inside postNotice.
  const service = { ...getNotifications()!, post: async () => Promise.reject(new Error('refused')) };
  const found = jest.spyOn(notifications, 'service').mockReturnValue(service);
  await postNotice('gps_disabled', { title: '', body: '' });
  expect(warnings.mock.calls).toEqual([['[Notifications] gps_disabled could not be shown:', new Error('refused')]]);
  // With no service there is nothing to call and so nothing to warn about; the count stays at the
  // one warning from before.
  found.mockReturnValue(null);
  await postNotice('gps_disabled', { title: '', body: '' });
  expect(warnings).toHaveBeenCalledTimes(1);
});
