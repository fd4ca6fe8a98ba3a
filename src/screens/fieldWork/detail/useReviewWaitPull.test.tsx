/*
 * Follows one mounted hook through foreground, background, return and the end of the wait, with
 * fake timers. The count of pulls is never reset, so each expected number builds on the steps
 * before it.
 */
import { phone } from '@simulator/testing/phone';
import { renderHook } from '@testing-library/react-native';
import { useReviewWaitPull } from './useReviewWaitPull';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a report that waits is asked after every minute and on each return, never in the background', async () => {
  const pull = jest.fn();
  const pullsAfter = async (ms: number) => {
    await jest.advanceTimersByTimeAsync(ms);
    return pull.mock.calls.length;
  };
  phone.application.setState('active');
  const { rerender } = renderHook((waits: boolean) => useReviewWaitPull(waits, pull), { initialProps: true });
  expect(await pullsAfter(59_999)).toBe(0);
  // 59,999 and 60,001 ms make 120,000 ms, which is two full intervals.
  expect(await pullsAfter(60_001)).toBe(2);
  phone.application.setState('background');
  expect(await pullsAfter(300_000)).toBe(2);
  phone.application.setState('active');
  expect(await pullsAfter(0)).toBe(3);
  expect(await pullsAfter(60_000)).toBe(4);
  rerender(false);
  expect(await pullsAfter(300_000)).toBe(4);
});
