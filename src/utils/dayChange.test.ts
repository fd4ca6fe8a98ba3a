/*
 * Drives the watch for a new day with fake timers. In summer time 20:59:50 UTC is ten seconds
 * before midnight in Romania, which must be met to the millisecond and reported once.
 */
import { onDayChange } from './dayChange';

const HOUR = 3_600_000;

test.each([
  ['midnight', '2026-06-15T20:59:50Z', 10_000],
  ['midnight in the night in which an hour comes twice', '2026-10-24T20:59:50Z', 10_000],
  ['a clock that is set to another day', '2026-06-15T12:00:00Z', 60_000],
])('%s begins another day on every screen', (name, start, passes) => {
  jest.useFakeTimers({ now: Date.parse(start) });
  const run = jest.fn();
  const stop = onDayChange(run);
  // Moves the clock without firing timers, so only the check after a minute can notice it. It
  // lands at 21:00 in Romania, and the two hours below reach no further midnight.
  if (name.startsWith('a clock')) jest.setSystemTime(Date.parse(start) + 30 * HOUR);
  jest.advanceTimersByTime(passes - 1);
  expect(run).not.toHaveBeenCalled();
  jest.advanceTimersByTime(1);
  expect(run).toHaveBeenCalledTimes(1);
  jest.advanceTimersByTime(2 * HOUR);
  expect(run).toHaveBeenCalledTimes(1);
  stop();
  expect(jest.getTimerCount()).toBe(0);
  jest.useRealTimers();
});
