/*
 * Pins the numbers behind swiping between tabs, the bar's height, the offset below banners, and
 * the tabs that give haptic feedback.
 */
import { getWorkerTabBarHeight, resolveBannerContentOffset } from './tabMetrics';
import { isTabSwipe, resolveWorkerTabSwipeRoute, triggerWorkerTabHaptic, WORKER_TABS } from './workerTabs';

// A move of -60, 50 opens nothing, because 60 is not more than 1.3 × 50 = 65, while 40 needs only
// 52. A move of -50 stays under the minimum of 55.
test.each([
  ['/', -60, 40, '/pontaj'],
  ['/', -60, 50, null],
  ['/', -50, 0, null],
  ['/', 60, 0, null],
  ['/privacy', -60, 0, '/pontaj'],
  ['/privacy', 60, 0, null],
  ['/pontaj', 60, 0, '/'],
  ['/pontaj', -60, 0, '/profile'],
  ['/(tabs)/profile', -60, 0, null],
  ['/profile', 60, 0, '/pontaj'],
])('on %s a finger that moves by %d, %d opens %s', (path, dx, dy, route) => {
  expect(isTabSwipe(dx, dy) ? resolveWorkerTabSwipeRoute(path, dx) : null).toBe(route);
});

test.each([
  [1, 0, 94],
  [0.8, 0, 94],
  [1.3, 0, 100],
  [1.31, 0, 124],
  [1.5, 34, 152],
])('with texts %d times as large and %d free below, the bar is %d high', (fontScale, inset, height) => {
  expect(getWorkerTabBarHeight(fontScale, inset)).toBe(height);
});

// 97.6 less the inset of 24 is 73.6 and gives 74; a banner lower than the inset gives 0.
test.each([
  [0, 24, 0],
  [97.6, 24, 74],
  [20, 24, 0],
  [40, Number.NaN, 40],
  [Number.NaN, 24, 0],
])('banners %d high push the screens down by what lies below the inset of %d: %d', (height, inset, offset) => {
  expect(resolveBannerContentOffset(height, inset)).toBe(offset);
});

test('only the tabs with buttons can be felt', () => {
  const felt: string[] = [];
  for (const { route } of WORKER_TABS) triggerWorkerTabHaptic(route, () => felt.push(route));
  expect(felt).toEqual(['index', 'pontaj', 'profile']);
});
