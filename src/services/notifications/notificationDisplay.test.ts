/*
 * Pins the age and icon of a notification at their borders, and the strict reading of a leave
 * date. Each age runs twice, against a fixed clock and against the phone's own, so the default
 * argument is covered too.
 */
import { leaveStatusKey, parseLeaveDate } from '@/utils/leaveDisplay';
import { notificationIcon, notificationTime } from './notificationDisplay';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

// The negative age is a creation time one hour ahead of the clock, and it still reads as now.
test.each([
  [-HOUR, 'now', undefined],
  [59_000, 'now', undefined],
  [59 * MINUTE, 'minutes', 59],
  [61 * MINUTE, 'hours', 1],
  [24 * HOUR - MINUTE, 'hours', 23],
  [24 * HOUR, 'yesterday', undefined],
  [48 * HOUR, 'days', 2],
  [Number.NaN, 'unknown', undefined],
])('an age of %d ms is "%s"', (age, key, count) => {
  expect(notificationTime(1e12 - age, 1e12)).toEqual({ key, ...(count && { count }) });
  expect(notificationTime(Date.now() - age)).toEqual({ key, ...(count && { count }) });
});

test('every notification has an icon', () => {
  expect(notificationIcon('announcement')).toBe('megaphone-outline');
  expect(notificationIcon('announcement', 'mobile_agent_message')).toBe('chatbubble-ellipses-outline');
  expect(notificationIcon('toString')).toBe('notifications-outline');
});

// Months count from zero in Date.UTC, so 1 is February; the parsed day stands at noon UTC.
test('a leave day is one that the calendar has', () => {
  expect(parseLeaveDate('2026-02-28')).toBe(Date.UTC(2026, 1, 28, 12));
  for (const text of ['2026-02-30', '2026-04-31', '2026-13-01', ' 2026-02-28', '2026-2-28']) {
    expect(parseLeaveDate(text)).toBeNull();
  }
  expect(['approved', 'lost', null].map(leaveStatusKey)).toEqual(['approved', 'unknown', 'unknown']);
});
