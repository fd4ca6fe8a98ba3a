/*
 * Runs two notification effects on the simulated phone through a real StartupEffects. The first
 * test follows the planned shift notices while consent is withdrawn, the second the push
 * registration while permission and session change. Both sign in through the shared store, pass
 * its state on with show, and stop their effects at the end.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { permissions } from '#platform/permissions';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { followPlan } from '@/services/autoTracking/scheduleAlarms';
import { convex } from '@/services/foundation/convex';
import { ensurePushRegistration } from '@/services/notifications/pushRegistration';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { getNotifications } from '@/utils/notifications';
import { followShiftNotices, registerForPush } from './notificationEffects';
import { type ShellView, StartupEffects } from './runner';

beforeAll(sessionStoreStarted);

test('whoever refuses to be recorded reads from then on that he has to check in', async () => {
  const effects = new StartupEffects([followShiftNotices]);
  const show = () => effects.show({ session: useAuthStore.getState() } as ShellView);
  const told = () => phone.notifications.state().scheduled.map(({ content }) => content.body);
  // The notices promise automatic check-in only if the phone may follow him, so both location
  // permissions are granted beforehand.
  for (const name of ['locationForeground', 'locationBackground'] as const) phone.permissions.set(name, 'granted');
  signIn();
  show();
  pontajModeService.applyServerConfig({ mode: 'full_auto' });
  const schedule = { fixedDays: [1, 2, 3, 4, 5], fixedStartTime: '08:00' };
  await followPlan({ status: 'ok', schedule }, captureSession());
  // The three notices promise that the phone checks him in by itself; after the refusal the day
  // and hour stay, and the last sentence asks him to do it.
  const planned = Array(3).fill('Mâine la 08:00. Telefonul te pontează singur când ajungi.');
  expect(told()).toEqual(planned);
  // An answer that says nothing of his schedule takes none away.
  await followPlan({ status: 'ok' }, captureSession());
  expect(told()).toEqual(planned);

  useAuthStore.setState({ trackingConsentAccepted: false });
  show();
  // The notices are rewritten some time after show returns, so the new text is waited for.
  await until(() => expect(told()).toEqual(Array(3).fill('Mâine la 08:00. Pontează-te când ajungi.')));
  useAuthStore.setState({ isAuthenticated: false });
  show();
  effects.stop();
});

test('whoever allows notifications later is sent the office’s messages from then on', async () => {
  const tell = jest.spyOn(convex, 'mutation').mockResolvedValue(null);
  // Starting without an answer means that registration can follow only from the request below.
  phone.permissions.set('notifications', 'undetermined');
  phone.application.setState('active');
  const effects = new StartupEffects([registerForPush]);
  signIn();
  effects.show({ session: useAuthStore.getState() } as ShellView);
  await permissions.request('notifications');
  await until(() =>
    expect(tell).toHaveBeenCalledWith('pushNotifications:registerPushTokenForSession', expect.anything()),
  );
  // Leaving first makes the return a real change of state, which is what the effect hears.
  const lookAgain = () => {
    phone.application.setState('background');
    phone.application.setState('active');
  };
  // show is not called again, so the renewed token can reach the office only if it is read from
  // the store at that moment.
  useAuthStore.setState({ sessionToken: 'renewed' });
  lookAgain();
  await until(() =>
    expect(tell).toHaveBeenLastCalledWith(expect.anything(), expect.objectContaining({ sessionToken: 'renewed' })),
  );

  // The phone's address comes over the network: whoever only looks again needs no new one.
  await ensurePushRegistration();
  // Spied on only now, so that addresses asked for during the registrations above do not count.
  const askAddress = jest.spyOn(getNotifications()!, 'pushToken');
  lookAgain();
  await ensurePushRegistration();
  expect(askAddress).toHaveBeenCalledTimes(1);
  effects.stop();
});
