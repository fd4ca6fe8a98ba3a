/*
 * Runs the entry screen against a simulated phone and the real session store, and checks which
 * route it opens and in what order. The router mock and the hand-off listener write into one
 * shared list, steps, so the order between announcing, emptying the stack and opening can be
 * compared. Slow answers are made with promises that the tests hold back.
 */
import { phone } from '@simulator/testing/phone';
import { act, render, screen, waitFor } from '@testing-library/react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { getPendingStartupHandoff, subscribeStartupHandoff } from '@/startup/startupHandoff';
import { useAuthStore } from '@/store/authStore';
import { Index } from './EntryRoute';

const steps: string[] = [];
const mockRouter = {
  canDismiss: () => true,
  dismissAll: () => steps.push('empty the stack'),
  replace: (route: string) => steps.push(`open ${route}`),
};
jest.mock('expo-router', () => ({
  // The factory can run while the imports are loaded, before mockRouter has its value. The getter
  // puts off the reading until a screen really uses the router.
  get router() {
    return mockRouter;
  },
  // There is no navigator here to give focus, so a plain effect stands in for it and runs again
  // whenever the callback changes.
  useFocusEffect: (effect: () => void) => jest.requireActual('react').useEffect(effect, [effect]),
}));

const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

// Starts each test with an empty list and a phone that lacks no permission. A test that needs a
// missing one takes it away before open().
beforeEach(() => {
  steps.length = 0;
  const { permissions } = phone;
  for (const name of ['locationForeground', 'locationBackground'] as const) permissions.set(name, 'granted');
  permissions.setExactAlarms(true);
  permissions.setBatteryOptimized(false);
  permissions.setPausesUnusedApp(false);
});

afterEach(() => jest.useRealTimers());

const open = () =>
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <Index />
    </SafeAreaProvider>,
  );

test('a choice that is slow to load holds nobody up, and counts when it comes', async () => {
  jest.useFakeTimers();
  // This promise never settles, so only the time limit can end the wait.
  const loadTrackingConsent = jest.fn(() => new Promise<void>(() => {}));
  useAuthStore.setState({ isAuthenticated: true, hasTrackingConsent: null, loadTrackingConsent });
  const stop = subscribeStartupHandoff((handoff) => steps.push(`announce ${handoff?.targetRoute}`));
  open();
  await pass(0);
  expect(loadTrackingConsent).toHaveBeenCalled();
  // 4900 ms is still under the limit of 5000, so nothing may have been opened yet.
  await pass(4900);
  expect(screen.getByText('Se verifică sesiunea și permisiunile...')).toBeTruthy();
  expect(steps).toEqual([]);

  // 4900 + 200 = 5100 ms, which is past the limit: the route is now decided without a loaded
  // choice.
  await pass(200);
  expect(steps).toEqual(['announce /tracking-consent', 'empty the stack', 'open /tracking-consent']);
  expect(getPendingStartupHandoff()?.details).toMatchObject({ hasTrackingConsent: 'unknown', needsPermissions: false });

  steps.length = 0;
  // Plays the late answer by writing to the store, as the loading would. The screen must decide
  // anew although its own check has long ended.
  act(() => useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true }));
  await pass(0);
  expect(steps).toEqual(['announce /(tabs)', 'empty the stack', 'open /(tabs)']);
  stop();
});

test('what the worker changed in the settings is read at the return', async () => {
  const loadTrackingConsent = async () => undefined;
  const consent = { hasTrackingConsent: true, trackingConsentAccepted: true };
  useAuthStore.setState({ isAuthenticated: true, ...consent, loadTrackingConsent });
  phone.permissions.set('locationBackground', 'denied');
  open();
  await waitFor(() => expect(steps.at(-1)).toBe('open /permissions-setup'));
  // The change happens while the app is in the background; the switch to "active" is what makes
  // the screen read the permissions again.
  phone.application.setState('background');
  phone.permissions.set('locationBackground', 'granted');
  act(() => phone.application.setState('active'));
  await waitFor(() => expect(steps.at(-1)).toBe('open /(tabs)'));
});

test('what he changed there before his choice was loaded counts as well', async () => {
  const answers: (() => void)[] = [];
  const loadTrackingConsent = () => new Promise<void>((answer) => answers.push(answer));
  const consent = { hasTrackingConsent: true, trackingConsentAccepted: true };
  useAuthStore.setState({ isAuthenticated: true, ...consent, loadTrackingConsent });
  phone.permissions.set('locationBackground', 'denied');
  open();
  // One held answer proves that the first check has already read "denied" and now waits for the
  // choice.
  await waitFor(() => expect(answers).toHaveLength(1));
  phone.application.setState('background');
  phone.permissions.set('locationBackground', 'granted');
  act(() => phone.application.setState('active'));
  // The second call comes only after the second check has read its permissions, so "granted" is
  // known by now.
  await waitFor(() => expect(answers).toHaveLength(2));
  // Only the older check is allowed to finish. It must not bring back the "denied" it read before,
  // or the permissions screen would open.
  answers[0]!();
  await waitFor(() => expect(steps).not.toEqual([]));
  expect(steps.at(-1)).toBe('open /(tabs)');
});

test('whoever has to sign in again finds the form on which his visit can be ended, and not a question', async () => {
  const loadTrackingConsent = async () => undefined;
  const session = { isAuthenticated: true, needsReLogin: true, hasTrackingConsent: false };
  useAuthStore.setState({ ...session, loadTrackingConsent });
  open();
  await waitFor(() => expect(steps.at(-1)).toBe('open /(auth)/login'));
  // The store outlives the test, so the flag is put back.
  useAuthStore.setState({ needsReLogin: false });
});
