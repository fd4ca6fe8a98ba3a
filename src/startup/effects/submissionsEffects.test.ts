/*
 * Drives the submission effect with a simulated phone and fake timers, and asks after each event
 * whether the left photos were sent. The steps build on one another: the network has to be lost
 * before it can return, and the application has to leave before it can come back.
 */
import { phone } from '@simulator/testing/phone';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { sendLeftProblemPhotos } from '@/services/submissions';
import { useAuthStore } from '@/store/authStore';
import type { ShellView } from './runner';
import { createSubmissionSync } from './submissionsEffects';

jest.mock('@/services/submissions', () => ({
  // The other half of the synchronisation succeeds at once, so only the sending of photos is
  // measured.
  drainPendingSubmissions: async () => undefined,
  sendLeftProblemPhotos: jest.fn(),
}));

test('photos of problems go at the start, with the network and with the application, but begin not anew every two minutes', async () => {
  jest.useFakeTimers();
  const send = jest.mocked(sendLeftProblemPhotos);
  const isSentWhen = async (happens: () => unknown) => {
    // Calls from earlier steps are forgotten, so the answer concerns this event alone.
    send.mockClear();
    happens();
    // The sending may come after some promises or a short timer. One second of fake time lets both
    // run.
    await jest.advanceTimersByTimeAsync(1_000);
    return send.mock.calls.length > 0;
  };
  signInAs(BOGDAN);
  let stop: (() => void) | undefined;
  const start = () => {
    stop = createSubmissionSync().start({ session: useAuthStore.getState() } as ShellView) as typeof stop;
  };
  expect(await isSentWhen(start)).toBe(true);
  // 600,000 ms is five times two minutes, so a repeating timer that sent photos would show here.
  expect(await isSentWhen(() => jest.advanceTimersByTime(600_000))).toBe(false);
  expect(await isSentWhen(() => phone.network.disconnect())).toBe(false);
  expect(await isSentWhen(() => phone.network.connect())).toBe(true);
  expect(await isSentWhen(() => phone.application.setState('background'))).toBe(false);
  expect(await isSentWhen(() => phone.application.setState('active'))).toBe(true);
  stop?.();
  phone.application.setState('background');
  // The same return to the front sent photos a moment ago. After the stop it no longer does, which
  // shows that the subscription has ended.
  expect(await isSentWhen(() => phone.application.setState('active'))).toBe(false);
});
