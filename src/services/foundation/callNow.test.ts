/*
 * Sends single calls through `callNow` to the simulated backend, with a real sign-in before each
 * test, and checks how their failures are read. Refusals must keep their data or message, while
 * useless answers, a missing network and silence must all count as a lost network. The backend's
 * journal shows whether a call arrived, so the tests compare its length before and after.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { http } from '#platform/http';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { ION, signIn, startApplication, withBackend } from '@/store/testing';
import { timers } from '@/utils/time';
import { failureCode, isNetworkLoss } from './callFailure';
import { callNow, singleCalls } from './callNow';

const backend = withBackend();
const NAME = 'workerAnnouncements:markReadForSession';
const asked = () =>
  backend()
    .controls.readJournal()
    .filter(({ name }) => name === NAME);
const call = () => callNow(captureSession(), NAME, { announcementId: 'none' });
/**
 * Answers null where the call succeeds, so that an unexpected success fails the assertion. It also
 * handles the rejection from the start, which matters where a test does other work before it
 * awaits.
 */
const failure = (pending: Promise<unknown>) =>
  pending.then(
    () => null,
    (error: unknown) => error,
  );

beforeEach(async () => {
  const sessionToken = await signIn(await startApplication(), ION);
  useAuthStore.setState({ workerId: ION, sessionToken });
});
afterEach(() => jest.restoreAllMocks());

test('the answer and the refusal of a single call are read as those of the live connection', async () => {
  const session = captureSession();
  expect(await callNow(session, 'projects:listForSession', {}, 'query')).toBeTruthy();
  const data = { code: 'not_found', message: 'Gone' };
  // One fault is enough: 'not_found' is no sign of an ended session, so `withTokenOf` does not try
  // again.
  backend().controls.addFault({ target: NAME, fault: { do: 'fail', data }, times: 1 });
  expect(await failure(call())).toMatchObject({ data });
  backend().controls.addFault({ target: NAME, fault: { do: 'fail', message: 'Busy' }, times: 1 });
  expect(failureCode(await failure(call()))).toBe('Busy');
});

test.each([
  ['a hotel’s page', 200, '<html>Welcome</html>'],
  ['a server that can take nothing', 503, '{"code":"ServiceUnavailable","message":"Try again later"}'],
])('%s has judged no call', async (_, status, text) => {
  jest.spyOn(http, 'request').mockResolvedValue({ ok: status === 200, status, url: '', headers: {}, text });
  expect(isNetworkLoss(await failure(call()))).toBe(true);
});

test('without a network it fails at once, and does not go when one comes', async () => {
  const before = asked().length;
  phone.network.disconnect();
  expect(isNetworkLoss(await failure(call()))).toBe(true);
  phone.network.connect();
  // This later call succeeds over the restored network, so an unchanged count means that the first
  // was given up and not merely waiting.
  await callNow(captureSession(), 'projects:listForSession', {}, 'query');
  expect(asked()).toHaveLength(before);
});

test('a silent network counts as a lost one after 15 seconds, and what was given up is ended', async () => {
  backend().controls.addFault({ target: NAME, fault: { do: 'drop', lost: 'request' } });
  const limits = jest.spyOn(timers, 'setTimeout');
  const requests = jest.spyOn(singleCalls, 'mutation');
  const before = asked().length;
  const pending = failure(call());
  await until(() => expect(asked()).toHaveLength(before + 1));
  // The real timer is set as well, but its callback is run by hand to spare the wait. It is picked
  // by its delay of 15,000, since other timers may go through the same function.
  limits.mock.calls.find(([, limitMs]) => limitMs === 15_000)![0]();
  expect(isNetworkLoss(await pending)).toBe(true);
  expect(requests.mock.lastCall![2].aborted).toBe(true);
});
