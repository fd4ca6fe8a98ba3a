/*
 * Checks how much of a two-hour wait is left after the wall clock and the uptime have moved,
 * together or apart. Both sources are mocked: each case starts the wait under one pair of
 * readings, then replaces them before asking leftOfWait and isWaitOver.
 */
import { clock } from '#platform/clock';
import { isWaitOver, leftOfWait, startWait } from '.';
import { readUptime } from './uptime';

jest.mock('./uptime', () => ({ readUptime: jest.fn() }));

const HOUR = 3_600_000;
const MORNING = Date.UTC(2026, 5, 15, 6);

/** What the phone's clock and the time since it was switched on show when a wait of two hours is looked at. */
test.each([
  ['while it lasts', { clock: HOUR, uptime: HOUR }, HOUR],
  ['at its end', { clock: 2 * HOUR, uptime: 2 * HOUR }, 0],
  ['under a clock that was set back by a day', { clock: -23 * HOUR, uptime: HOUR }, HOUR],
  ['at its end, under a clock that was set back by an hour', { clock: HOUR, uptime: 2 * HOUR }, 0],
  ['after the phone was switched off and on', { clock: 1.5 * HOUR, uptime: -HOUR }, 0.5 * HOUR],
  ['after both', { clock: -HOUR, uptime: -HOUR }, HOUR],
  ['on a phone that does not tell how long it has been on', { clock: HOUR, uptime: null }, HOUR],
  ['there, under a clock that was set back by more than it lasts', { clock: -23 * HOUR, uptime: null }, 0],
])('%s', (_name, passed, left) => {
  const wall = jest.spyOn(clock, 'now').mockReturnValue(MORNING);
  jest.mocked(readUptime).mockReturnValue(5 * HOUR);
  const wait = startWait(2 * HOUR);
  wall.mockReturnValue(MORNING + passed.clock);
  // The uptime starts at 5 h so that a negative step can stand for a restart: -1 h gives 4 h, less
  // than the stored 5, and the wall clock alone decides. With 1.5 h passed on it, half an hour is
  // left.
  jest.mocked(readUptime).mockReturnValue(passed.uptime === null ? null : 5 * HOUR + passed.uptime);
  expect(leftOfWait(wait)).toBe(left);
  expect(isWaitOver(wait)).toBe(left === 0);
});
