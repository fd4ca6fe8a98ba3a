/*
 * Pins down the limits of the session warning and the conditions under which the status bar shows,
 * with a fixed clock.
 */
import { getSessionExpiryWarningState, shouldShowSyncStatusBar } from './syncStatusBarRules';

const HOUR = 3_600_000;
const NOW = 1_750_000_000_000;

// Days are rounded up, so one millisecond beyond seven days counts as 8 and falls outside the
// window, and one beyond 24 hours counts as 2 and is not yet critical. An end that has passed or
// is not a number leaves 0 days.
test.each([
  [7 * 24 * HOUR, { show: true, critical: false, daysRemaining: 7 }],
  [7 * 24 * HOUR + 1, { show: false, critical: false, daysRemaining: 8 }],
  [24 * HOUR + 1, { show: true, critical: false, daysRemaining: 2 }],
  [12 * HOUR, { show: true, critical: true, daysRemaining: 1 }],
  [0, { show: false, critical: false, daysRemaining: 0 }],
  [-HOUR, { show: false, critical: false, daysRemaining: 0 }],
  [Number.NaN, { show: false, critical: false, daysRemaining: 0 }],
])('a session that ends in %d ms', (remaining, expected) => {
  expect(getSessionExpiryWarningState(NOW + remaining, NOW)).toEqual(expected);
});

test('a session without a known end gives no warning', () => {
  expect(getSessionExpiryWarningState(null, NOW)).toEqual({ show: false, critical: false, daysRemaining: 0 });
});

test('the bar shows without a connection, and before the session ends', () => {
  expect(shouldShowSyncStatusBar({ isOnline: true })).toBe(false);
  expect(shouldShowSyncStatusBar({ isOnline: true, hasSessionWarning: true })).toBe(true);
  expect(shouldShowSyncStatusBar({ isOnline: false })).toBe(true);
  // An unknown connection counts as none.
  expect(shouldShowSyncStatusBar({})).toBe(true);
});
