/*
 * Follows push messages from registration to arrival: how a message is presented in the open
 * application, which types start work, and when the server learns or forgets this phone's address.
 * The server call is mocked throughout, and state such as the stored registration carries over
 * from one test to the next.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import type { ShownNotification } from '#platform/notifications';
import { convex } from '@/services/foundation/convex';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { ensurePushRegistration, giveUpPushRegistration } from './pushRegistration';
import { decideForegroundPresentation, installPushWake } from './pushWake';
import { BOGDAN, CARMEN, signInAs } from './testing';

const tell = jest.spyOn(convex, 'mutation').mockResolvedValue(null);

beforeAll(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});

// The type decides before the tone: a critical sync failure stays silent, while a critical tone
// without a type gets a banner. A type that is not text, and missing data, end up as quiet.
test.each([
  [{ type: 'mobile_command_available' }, 'silent'],
  [{ type: 'sync_failure', tone: 'critical' }, 'silent'],
  [{ type: 'field_alert:task' }, 'full'],
  [{ type: 'gps_disabled' }, 'full'],
  [{ tone: 'critical' }, 'full'],
  [{ type: 'worker_feedback' }, 'quiet'],
  [{ type: 5 }, 'quiet'],
  [undefined, 'quiet'],
])('a message with %j is %s while the application is open', (data, expected) => {
  const { banner, list } = decideForegroundPresentation({ content: { title: '', body: '', data } });
  // Full means a banner, quiet an entry in the list alone, silent neither of them.
  expect(banner ? 'full' : list ? 'quiet' : 'silent').toBe(expected);
});

test('a push message makes the application work, each type at most every half minute', () => {
  let receive: (notification: ShownNotification) => void = () => undefined;
  jest.spyOn(getNotifications()!, 'onReceived').mockImplementation((listener) => {
    receive = listener;
    return () => undefined;
  });
  // The wake reads this clock, so the test can set the second at which each message arrives.
  const now = jest.spyOn(clock, 'monotonic');
  const woken: string[] = [];
  installPushWake(async (type) => {
    woken.push(`${clock.monotonic() / 1000} ${type}`);
    // Each run fails on purpose; later messages must still be received and start work.
    throw new Error('The work failed');
  });
  // The heartbeat at 10 seconds comes too soon after the one at 0, and the one at 31 is past the
  // half minute. The feedback at 1 runs because each type has its own interval. The number 5 and
  // the announcement start nothing.
  const arrivals: [seconds: number, type: unknown][] = [
    [0, 'heartbeat_check'],
    [1, 'worker_feedback'],
    [2, 5],
    [3, 'announcement'],
    [10, 'heartbeat_check'],
    [31, 'heartbeat_check'],
  ];
  for (const [seconds, type] of arrivals) {
    now.mockReturnValue(seconds * 1000);
    receive({ identifier: 'push', content: { title: '', body: '', data: { type } }, deliveredAt: null });
  }
  expect(woken).toEqual(['0 heartbeat_check', '1 worker_feedback', '31 heartbeat_check']);
});

test('the server is told of this phone once for each sign-in and address', async () => {
  phone.permissions.set('notifications', 'granted');
  signInAs(BOGDAN);
  // A failed call must not be remembered as done: the second attempt calls again, and the third
  // finds it settled, which makes two calls.
  tell.mockRejectedValueOnce(new Error('offline'));
  expect(await ensurePushRegistration()).toBe(false);
  expect(await ensurePushRegistration()).toBe(true);
  expect(await ensurePushRegistration()).toBe(true);
  expect(tell.mock.calls).toEqual(
    Array(2).fill([
      'pushNotifications:registerPushTokenForSession',
      { sessionToken: 'token-of-bogdan', token: 'ExponentPushToken[simulated-phone]', platform: 'android' },
    ]),
  );
  // A new session token makes a third call, and a new address below a fourth.
  useAuthStore.setState({ sessionToken: 'renewed' });
  await ensurePushRegistration();
  jest.spyOn(getNotifications()!, 'pushToken').mockResolvedValueOnce('another address');
  await ensurePushRegistration();
  expect(tell).toHaveBeenCalledTimes(4);

  signInAs(CARMEN);
  phone.permissions.set('notifications', 'denied');
  // Without permission the server hears nothing, even though the worker is new.
  expect(await ensurePushRegistration()).toBe(false);
  expect(tell).toHaveBeenCalledTimes(4);
});

test('the worker is asked for notifications once, in front and where nothing else is asked: a second no would be for good', async () => {
  phone.permissions.set('notifications', 'undetermined');
  phone.permissions.answerRequestsWith('denied');
  signInAs(BOGDAN);
  const refusals = () => phone.permissions.state().refusals.notifications ?? 0;
  // In front, but without leave to ask; next comes leave to ask, but in the background. Neither
  // may use up the one question.
  phone.application.setState('active');
  await ensurePushRegistration();
  phone.application.setState('background');
  await ensurePushRegistration({ mayAsk: true });
  expect(refusals()).toBe(0);
  phone.application.setState('active');
  await ensurePushRegistration({ mayAsk: true });
  // The permission was just refused, so this second call must not ask again.
  await ensurePushRegistration({ mayAsk: true });
  expect(refusals()).toBe(1);
});

test('messages stop once nobody is signed in, and come again for the next worker', async () => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  signInAs(CARMEN);
  const push = async (title: string) => {
    await phone.notifications.push({ title });
    return (await getNotifications()!.shown()).map(({ content }) => content.title);
  };
  await ensurePushRegistration();
  // The callback decides whether giving up goes ahead; on false the phone stays registered and the
  // message arrives.
  await giveUpPushRegistration(() => false);
  expect(await push('for Carmen')).toEqual(['for Carmen']);

  phone.network.disconnect();
  // The server cannot be reached, so the call rejects, but Carmen's name must already be gone from
  // what the phone has stored.
  await expect(giveUpPushRegistration(() => true)).rejects.toThrow();
  expect(await keyValue.getItem('@push_registration_v1')).not.toContain('carmen');
  phone.network.connect();
  await giveUpPushRegistration(() => true);
  // The tray still holds the earlier notice; the new message did not arrive.
  expect(await push('for Carmen again')).toEqual(['for Carmen']);

  // Registering must work again after giving up, and not be skipped as already done.
  await ensurePushRegistration();
  expect(await push('after her return')).toEqual(['for Carmen', 'after her return']);
});
