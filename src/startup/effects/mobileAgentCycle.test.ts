/*
 * Counts the wakes that runMobileAgent causes as the network comes and goes under a fake clock.
 * The count is never reset, so each expectation includes the wakes before it, and their order
 * matters.
 */
import { type NetworkState, network } from '#platform/network';
import { ensureMobileAgentRelease1Configured } from '@/services/mobileAgent/bridge';
import { useAuthStore } from '@/store/authStore';
import { waitForStoredSession } from '@/store/storedSession';
import { runMobileAgent } from './mobileAgentCycle';
import type { ShellView } from './runner';

test('the agent wakes at the start, when the network is back, and once more after that, until it is stopped', async () => {
  await waitForStoredSession();
  jest.useFakeTimers();
  const host = ensureMobileAgentRelease1Configured();
  // Refused capabilities must not keep the agent from waking.
  jest.spyOn(host, 'publishCapabilities').mockRejectedValue(new Error('refused'));
  const wake = jest.spyOn(host, 'handleWake').mockResolvedValue({ status: 'no_session' });
  const subscribe = jest.spyOn(network, 'subscribe').mockReturnValue(() => undefined);
  const wakesAfter = async (ms: number, ...connections: boolean[]) => {
    for (const isConnected of connections) {
      subscribe.mock.calls[0]![0]({ isConnected, isInternetReachable: null } as NetworkState);
    }
    await jest.advanceTimersByTimeAsync(ms);
    return wake.mock.calls.length;
  };

  const stop = runMobileAgent.start({ session: { ...useAuthStore.getState(), sessionToken: 'token' } } as ShellView);
  // The first report of a connection is no return, so the wake at the start stays the only one.
  expect(await wakesAfter(60_000, true)).toBe(1);
  expect(await wakesAfter(30_000, false, true)).toBe(2);
  // The earlier retry had 5,000 ms left; had the new return not replaced it, there would be four
  // wakes here.
  expect(await wakesAfter(34_999, false, true)).toBe(3);
  expect(await wakesAfter(1)).toBe(4);
  // What was written while an exchange was under way must not wait until the worker opens the application again.
  let end = (_: Awaited<ReturnType<typeof host.handleWake>>) => {};
  wake.mockReturnValueOnce(
    new Promise((done) => {
      end = done;
    }),
  );
  // The second return and the 35-second retry both ask while the fifth wake hangs; together they
  // yield one more.
  expect(await wakesAfter(40_000, false, true, false, true)).toBe(5);
  end({ status: 'no_session' });
  expect(await wakesAfter(0)).toBe(6);
  expect(await wakesAfter(0, false, true)).toBe(7);
  stop!();
  expect(await wakesAfter(60_000)).toBe(7);
});
