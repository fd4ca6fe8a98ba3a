/*
 * Counts the accelerometer readings that subscribers receive over simulated time, and judges from
 * the spread of their magnitudes whether the phone lies still. The helpers gather readings and
 * move the clock; taking them empties the list, so a count starts where the last one ended.
 */
import { phone } from '@simulator/testing/phone';
import { motion } from '#platform/motion';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

function listen(intervalMs: number) {
  const magnitudes: number[] = [];
  const subscription = motion.subscribe('accelerometer', intervalMs, ({ x, y, z }) =>
    magnitudes.push(Math.hypot(x, y, z)),
  );
  return { ...subscription, take: () => magnitudes.splice(0) };
}

function countsIn(ms: number, ...listeners: ReturnType<typeof listen>[]) {
  jest.advanceTimersByTime(ms);
  return listeners.map(({ take }) => take().length);
}

test('each subscriber has his own interval, and the end of one leaves the others running', () => {
  const [slow, fast, odd] = [listen(100), listen(50), listen(120)];
  // With a reading every 50 ms, the interval of 120 is met by gaps of 100 or 150 that even out to
  // 50 readings.
  expect(countsIn(6000, slow, fast, odd)).toEqual([60, 120, 50]);
  fast.remove();
  odd.remove();
  expect(countsIn(6000, slow, fast)).toEqual([60, 0]);
  slow.setInterval(500);
  expect(countsIn(6000, slow)).toEqual([12]);
  phone.application.setState('background');
  expect(countsIn(6000, slow)).toEqual([0]);
  phone.application.setState('active');
  slow.remove();
  expect(countsIn(6000, slow)).toEqual([0]);
});

test.each([
  ['fall', true],
  ['stumble', false],
] as const)('after the one blow of a %s, lying still is %s', (jolt, isStill) => {
  const { take, remove } = listen(50);
  phone.motion[jolt]();
  jest.advanceTimersByTime(10_000);
  remove();
  // The blow itself stays out of mean and variance, which are to tell how the phone lies
  // afterwards.
  const [blow, ...after] = take();
  const mean = after.reduce((sum, one) => sum + one) / after.length;
  const variance = after.reduce((sum, one) => sum + (one - mean) ** 2, 0) / after.length;
  expect(blow).toBe(5);
  expect(variance < 0.5).toBe(isStill);
});
