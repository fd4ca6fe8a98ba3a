/*
 * Exercises the consent choice, partly through the whole screen and partly through the hook alone.
 * The real auth store is filled before each test, while the router, the alert and the tracking
 * calls are replaced, so a result shows as a store change or as a recorded call. Many cases change
 * the store in the middle of a choice, to prove that an answer is acted on only while it still
 * holds for the same worker.
 */
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { alertService } from '@/services/feedback/alertService';
import { normalizeWorkerNoticeStatus } from '@/services/workerSession/workerNoticeClient';
import { useAuthStore } from '@/store/authStore';
import { TrackingConsentScreen } from './TrackingConsentScreen';
import { useTrackingChoice } from './useTrackingChoice';

const mockRouter = { replace: jest.fn(), back: jest.fn(), canGoBack: jest.fn(() => false) };
jest.mock('expo-router', () => ({
  // A getter, because jest lifts this mock above the constant: mockRouter is read only when the
  // router is used, by which time it exists.
  get router() {
    return mockRouter;
  },
}));

const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const user = { id: 'ana', workerId: 'ana', companyId: 'casa', name: 'Ana', email: '', role: 'muncitor' };
const setTrackingConsent = jest.fn();
const hasLocation = jest.spyOn(seamlessTracking, 'requestPermissions');
const enable = jest.spyOn(seamlessTracking, 'enable');
const alert = jest.spyOn(alertService, 'show');

beforeEach(() => {
  // Clears the recorded calls but not the implementations, so the defaults are set again below.
  jest.clearAllMocks();
  // The answer 0 leaves things as they are; the test on withdrawing uses 1 to go ahead.
  alert.mockResolvedValue(0);
  enable.mockResolvedValue(true);
  hasLocation.mockResolvedValue(true);
  // The token changes while the choice is being saved, and accepting must still go on to enable
  // tracking: the worker counts, not the token.
  setTrackingConsent.mockImplementation(async (trackingConsentAccepted: boolean) =>
    useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted, sessionToken: 'renewed meanwhile' }),
  );
  useAuthStore.setState({
    isAuthenticated: true,
    isLoading: false,
    needsReLogin: false,
    sessionToken: 'token',
    workerId: 'ana',
    user,
    hasTrackingConsent: false,
    trackingConsentAccepted: null,
    setTrackingConsent,
    // Does nothing, so each test decides itself when an answer arrives.
    loadTrackingConsent: async () => undefined,
  });
});

const choice = () => renderHook(() => useTrackingChoice(() => undefined)).result;

test.each([null, 'acknowledged'])('an earlier answer that is loaded late takes the worker on (notice: %s)', (state) => {
  useAuthStore.setState({ hasTrackingConsent: null, trackingConsentAccepted: null, workerNotice: null });
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <TrackingConsentScreen />
    </SafeAreaProvider>,
  );
  // Loaded, but without an answer: the worker must stay where he is.
  act(() => useAuthStore.setState({ hasTrackingConsent: false }));
  expect(mockRouter.replace).not.toHaveBeenCalled();
  const workerNotice = state ? normalizeWorkerNoticeStatus({ state, noticeId: 'n1' }) : null;
  act(() => useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true, workerNotice }));
  // Compares the full list of calls, so a second navigation would fail too.
  expect(mockRouter.replace.mock.calls).toEqual([['/']]);
});

test('whoever comes to look at his consent finds a way back that changes nothing', () => {
  mockRouter.canGoBack.mockReturnValue(true);
  useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true });
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <TrackingConsentScreen />
    </SafeAreaProvider>,
  );
  fireEvent.press(screen.getByRole('button', { name: 'Înapoi' }));
  mockRouter.canGoBack.mockReturnValue(false);
  expect(mockRouter.back).toHaveBeenCalledTimes(1);
  expect(setTrackingConsent).not.toHaveBeenCalled();
});

test('two quick taps make one choice', async () => {
  const result = choice();
  // Both calls start from the same render, before a busy state could be drawn, so the hook itself
  // must turn the second away. Accepting comes first and wins.
  await act(() => Promise.all([result.current.accept({ hasRead: true }), result.current.decline()]));
  expect(setTrackingConsent.mock.calls).toEqual([[true, '1.0']]);
  expect(enable).toHaveBeenCalledTimes(1);
  expect(mockRouter.replace.mock.calls).toEqual([['/']]);
});

test('a consent withdrawn while the phone was read starts nothing', async () => {
  // Withdraws the consent during the location check, after it was saved and before tracking would
  // be enabled.
  hasLocation.mockImplementation(async () => {
    useAuthStore.setState({ trackingConsentAccepted: false });
    return true;
  });
  const result = choice();
  await act(() => result.current.accept({ hasRead: true }));
  expect(enable).not.toHaveBeenCalled();
  expect(mockRouter.replace).not.toHaveBeenCalled();
  expect(result.current.isBusy).toBe(false);
});

test('what one worker chose does not lead the next one anywhere', async () => {
  setTrackingConsent.mockImplementation(async () =>
    useAuthStore.setState({ workerId: 'ion', user: { ...user, id: 'ion', workerId: 'ion' } }),
  );
  // Both functions are taken from the first render, so they still belong to Ana when the store
  // already holds Ion.
  const { accept, decline } = choice().current;
  await act(() => accept({ hasRead: true }));
  await act(() => decline());
  expect(hasLocation).not.toHaveBeenCalled();
  expect(mockRouter.replace).not.toHaveBeenCalled();
  expect(alert).not.toHaveBeenCalled();
});

test('who has agreed is asked before a press ends what he is paid by', async () => {
  useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true });
  const result = choice();
  await act(() => result.current.decline());
  // The question was answered with 0, so nothing is saved and nobody is led away.
  expect([setTrackingConsent.mock.calls, mockRouter.replace.mock.calls]).toEqual([[], []]);
  alert.mockResolvedValue(1);
  await act(() => result.current.decline());
  expect(setTrackingConsent.mock.calls).toEqual([[false, '1.0']]);
  expect(mockRouter.replace).toHaveBeenCalledWith('/');
});

test('a failed acceptance keeps the worker here and says why, a failed refusal does not', async () => {
  jest.spyOn(console, 'warn').mockImplementation();
  // Saving now fails for both answers. Accepting shows the error's own message and stays;
  // declining leads on to the start all the same.
  setTrackingConsent.mockRejectedValue(new Error('Ai nevoie de internet'));
  const result = choice();
  await act(() => result.current.accept({ hasRead: true }));
  expect(alert).toHaveBeenCalledWith({ title: 'Eroare', message: 'Ai nevoie de internet' });
  expect(mockRouter.replace).not.toHaveBeenCalled();
  await act(() => result.current.decline());
  expect(mockRouter.replace).toHaveBeenCalledWith('/');
});
