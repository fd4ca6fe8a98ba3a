/*
 * Checks what the notice screen does with a worker's answer and with the different answers of the
 * server. Each test opens the screen for the same signed-in worker through open(), with the
 * network cut or the request mocked. The results are read from the router mock, the session store
 * and the services, and for the form from the screen itself.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { http } from '#platform/http';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { alertService } from '@/services/feedback/alertService';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import { normalizeWorkerNoticeStatus } from '@/services/workerSession/workerNoticeClient';
import { mustChooseAttendance, resolveEntryTargetRoute } from '@/startup/entryRoute';
import { useAuthStore } from '@/store/authStore';
import { FirmNoticeScreen } from './FirmNoticeScreen';

const mockRouter = { replace: jest.fn(), canGoBack: () => false };
jest.mock('expo-router', () => ({
  // Read late, because the factory can run before mockRouter is assigned.
  get router() {
    return mockRouter;
  },
}));

const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };

/**
 * Signs the worker in with a notice still to be acknowledged and no consent choice. Tests that
 * need a given consent set it after this call, before the button is pressed.
 */
function open() {
  const onAnswer = jest.fn();
  useAuthStore.setState({
    isAuthenticated: true,
    isLoading: false,
    needsReLogin: false,
    sessionToken: 'token',
    sessionGeneration: 1,
    workerId: 'ana',
    user: { id: 'ana', workerId: 'ana', companyId: 'casa', name: 'Ana', email: '', role: 'muncitor' },
    hasTrackingConsent: false,
    workerNotice: normalizeWorkerNoticeStatus({ state: 'needs_acknowledgment', noticeId: 'n1' }),
  });
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <FirmNoticeScreen onAnswer={onAnswer} />
    </SafeAreaProvider>,
  );
  return onAnswer;
}

// The router mock is shared by all tests, so its calls are cleared; an earlier "/(tabs)" would
// otherwise satisfy the next waitFor at once.
afterEach(() => {
  jest.restoreAllMocks();
  mockRouter.replace.mockClear();
});

test('without a network a new notice keeps nobody from ending his shift', async () => {
  phone.network.disconnect();
  const onAnswer = open();
  fireEvent.press(await screen.findByText('Prefer pontaj manual'));
  await waitFor(() => expect(mockRouter.replace).toHaveBeenCalledWith('/(tabs)'));
  expect(onAnswer).toHaveBeenCalledTimes(1);
  const { workerNotice, ...session } = useAuthStore.getState();
  // Permissions are deliberately missing here: even so the route must lead to the tabs, with no
  // detour over the permissions or the notice.
  const checked = { isKioskOpen: false, permissionsChecked: true, consentChecked: true, needsPermissions: true };
  const workerNoticeState = workerNotice?.state ?? null;
  expect(resolveEntryTargetRoute({ ...session, ...checked, workerNoticeState })).toBe('/(tabs)');
});

test('whoever keeps his consent has not answered, and is led on as soon as there is nothing to answer', async () => {
  phone.network.disconnect();
  const onAnswer = open();
  useAuthStore.setState({ trackingConsentAccepted: true });
  // Stands for the button at place 0, which keeps the consent; the next test answers 1, which
  // withdraws it.
  const question = jest.spyOn(alertService, 'show').mockResolvedValue(0);
  fireEvent.press(await screen.findByText('Prefer pontaj manual'));
  await waitFor(() => expect(question).toHaveBeenCalled());
  // Lets the work that follows the question finish. Without it the check that onAnswer was not
  // called could pass too early.
  await act(async () => undefined);
  expect(onAnswer).not.toHaveBeenCalled();
  expect(useAuthStore.getState().trackingConsentAccepted).toBe(true);
});

test('whoever takes his consent back there has withdrawn it, and is at his tabs', async () => {
  phone.network.disconnect();
  open();
  useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true });
  jest.spyOn(alertService, 'show').mockResolvedValue(1);
  fireEvent.press(await screen.findByText('Prefer pontaj manual'));
  await waitFor(() => expect(mockRouter.replace).toHaveBeenCalledWith('/(tabs)'));
  // Otherwise his tabs lead him back.
  const { workerNotice, ...session } = useAuthStore.getState();
  expect(session.trackingConsentAccepted).toBe(false);
  expect(mustChooseAttendance({ ...session, workerNoticeState: workerNotice!.state })).toBe(false);
  // These values must match those set in open(), since the pending withdrawal is looked up for
  // this owner and session.
  const owner = { companyId: 'casa', workerId: 'ana', sessionGeneration: 1 };
  expect(await consentWithdrawalService.hasPendingOf(owner)).toBe(true);
});

test('while the firm has no notice, the phone stops recording whoever reads so, once his visit is over', async () => {
  const text = JSON.stringify({ success: true, firmName: 'Casa', notice: null, status: { state: 'not_published' } });
  jest.spyOn(http, 'request').mockResolvedValue({ ok: true, status: 200, url: '', headers: {}, text });
  const stop = jest.spyOn(seamlessTracking, 'disable');
  open();
  await screen.findByText(/telefonul nu îți ia locul/);
  // Comparing the whole list of calls also proves that recording was stopped just once.
  expect(stop.mock.calls).toEqual([[{ afterVisit: true }]]);
});

/**
 * Makes the server answer with a published notice that waits for acknowledgment, and returns the
 * spy so that a test can count the requests.
 */
function publishNotice() {
  const notice = { noticeId: 'n1', textSha256: 'x', title: 'Informare', sections: [], inForceFrom: 0 };
  const text = JSON.stringify({ success: true, firmName: 'Casa', notice, status: { state: 'needs_acknowledgment' } });
  return jest.spyOn(http, 'request').mockResolvedValue({ ok: true, status: 200, url: '', headers: {}, text });
}

test('whoever flings the notice to its end has read it, though Android leaves out what follows too soon', async () => {
  publishNotice();
  open();
  const page = await screen.findByTestId('firm-notice-scroll');
  // The throttle is read from the rendered page, so the simulation below follows the value that
  // the screen really sets.
  const { scrollEventThrottle = 0 } = page.props;
  let told = 0;
  // A fling of 384 ms in steps of 16, which is 24 frames. The content is 1700 high and the window
  // 700, so the end is at offset 1000, reached only in the last frame.
  for (let ms = 16; ms <= 384; ms += 16) {
    // Leaves out events that follow the last reported one too soon. With a throttle of 100 the
    // frames at 112, 224 and 336 ms would be told, and the one at 384 dropped after only 48 ms;
    // the last known offset would be 875, short of the end. With 16 each frame passes, as 16 is
    // below 17.
    if (scrollEventThrottle >= Math.max(17, ms - told)) continue;
    told = ms;
    const contentOffset = { y: (1000 * ms) / 384 };
    fireEvent.scroll(page, {
      nativeEvent: { contentOffset, contentSize: { height: 1700 }, layoutMeasurement: { height: 700 } },
    });
  }
  expect(screen.queryByText('Butonul se activează după ce citești până la capăt.')).toBeNull();
});

test('a session that is renewed meanwhile takes nothing away that he has filled in', async () => {
  const request = publishNotice();
  open();
  fireEvent.changeText(await screen.findByTestId('firm-notice-comment'), 'Lucrez și noaptea');
  // Only the token changes, while worker and generation stay the same, so the form must neither be
  // mounted anew nor load its notice again.
  await act(async () => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(screen.getByTestId('firm-notice-comment').props.value).toBe('Lucrez și noaptea');
  expect(request).toHaveBeenCalledTimes(1);
});
