/*
 * Checks the grid of a month at its extremes: 28 days from a Monday fill four rows, 31 days from a
 * Saturday need six.
 */
import { calendarMonthBounds, layoutMonthWeeks, shiftMonth } from './calendarMonth';

test.each([
  ['2021-02', 4, 0, 28],
  ['2026-02', 5, 6, 28],
  ['2025-03', 6, 5, 31],
  ['2024-02', 5, 3, 29],
])('%s has %i weeks, %i blanks before its first day and %i days', (month, rows, blanks, days) => {
  const weeks = layoutMonthWeeks(month);
  expect(weeks.map((week) => week.length)).toEqual(Array(rows).fill(7));
  // Counted over all rows in sequence, the place of day 1 equals the number of blanks before it.
  expect(weeks.flat().indexOf(1)).toBe(blanks);
  expect(weeks.flat().filter(Boolean)).toEqual(Array.from({ length: days }, (_, index) => index + 1));
  expect(calendarMonthBounds(month)).toEqual({ fromDateKey: `${month}-01`, throughDateKey: `${month}-${days}` });
});

test('months are counted across the end of a year', () => {
  expect([shiftMonth('2025-12', 1), shiftMonth('2026-01', -1)]).toEqual(['2026-01', '2025-12']);
});
