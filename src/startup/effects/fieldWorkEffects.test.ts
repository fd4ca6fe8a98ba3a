/*
 * Drives bringAllFieldWork against a mocked agent bridge and counts how many wakes follow one
 * reported transition. Each wakesAfter call queues the agent's answers, fires the subscribed
 * listener, moves the fake clock and returns the number of wakes. The effect is started once and
 * isLeft carries over from step to step, so the expectations depend on their order.
 */
import { phone } from '@simulator/testing/phone';
import * as bridge from '@/services/mobileAgent/bridge';
import { useAuthStore } from '@/store/authStore';
import { bringAllFieldWork } from './fieldWorkEffects';
import type { ShellView } from './runner';

jest.mock('@/services/mobileAgent/bridge');

const agent = jest.mocked(bridge);
const page = (subjectHasMore: boolean) => ({ status: 'ok', subjectSyncAvailable: true, subjectHasMore });

test('whoever has brought a page, the others follow, also after a failure, until the office has no more or is switched off', async () => {
  jest.useFakeTimers();
  let answers: object[] = [];
  let isLeft = true;
  const handleWake: jest.Mock = jest.fn(async () => {
    const pull = answers.shift() ?? { status: 'error' };
    // An answer without subjectHasMore, such as an error, leaves what is still to come as it was.
    isLeft = 'subjectHasMore' in pull ? pull.subjectHasMore === true : isLeft;
    // As the store does for each wake, whatever came of it.
    if (handleWake.mock.calls.length < 9) agent.subscribeMobileAgentTaskTransitions.mock.calls[0]![0]();
    return { status: 'completed', details: { pull } };
  });
  agent.ensureMobileAgentRelease1Configured.mockReturnValue({ handleWake } as never);
  agent.hasMobileAgentRelease1FieldSubjectsLeft.mockImplementation(async () => isLeft);
  agent.subscribeMobileAgentTaskTransitions.mockReturnValue(() => undefined);
  const stop = bringAllFieldWork.start({ session: { ...useAuthStore.getState(), sessionToken: 't' } } as ShellView);
  const wakesAfter = async (ms: number, ...next: object[]) => {
    answers = next;
    // Each step counts its own wakes, and the limit of nine that keeps an endless chain from
    // hanging the test starts afresh.
    handleWake.mockClear();
    agent.subscribeMobileAgentTaskTransitions.mock.calls[0]![0]();
    await jest.advanceTimersByTimeAsync(ms);
    return handleWake.mock.calls.length;
  };

  expect(await wakesAfter(0, page(true), page(true), page(false))).toBe(3);
  expect(await wakesAfter(60_000)).toBe(0);
  isLeft = true;
  // The retry is due 35,000 ms after the error: one millisecond earlier there are just the page
  // and the failed wake.
  expect(await wakesAfter(34_999, page(true), { status: 'error' })).toBe(2);
  expect(await wakesAfter(35_000, { status: 'error' }, page(false))).toBe(2);
  isLeft = true;
  // Work is still left here, yet a runtime that is switched off gets no retry.
  expect(await wakesAfter(60_000, { status: 'ok', runtimeEnabled: false })).toBe(1);
  // With the network and with its screens the application asks by itself.
  phone.network.disconnect();
  expect(await wakesAfter(60_000)).toBe(1);
  phone.network.connect();
  phone.application.setState('background');
  expect(await wakesAfter(60_000)).toBe(1);
  phone.application.setState('active');
  expect(await wakesAfter(0, { status: 'error' })).toBe(1);
  // The mocked unsubscribe does nothing, so the listener still fires below: the stopped flag has
  // to hold it back, and the pending retry has to be cleared.
  stop!();
  expect(await wakesAfter(60_000, page(false))).toBe(0);
});
