/*
 * Checks the small calculations behind several drawings, and the sentence that a week card offers
 * to screen readers. The helpers are called directly; only the last test renders a component.
 */
import { render, screen } from '@testing-library/react-native';
import { partReached } from '../classic/ProgressBar';
import { blobPlace, ORBITS } from '../liquid/LiquidBackground';
import { chartLine } from '../MiniChart';
import { avatarInitials } from '../TeamAvatars';
import { WeekBarsCard } from './WeekBarsCard';

// Covers the edges: more than the target stops at 1, while a target of zero or a negative amount
// gives 0.
test.each([
  [20, 40, 0.5],
  [50, 40, 1],
  [0, 40, 0],
  [0, 0, 0],
  [-5, 40, 0],
])('%d of %d fills %d of a bar', (current, target, part) => {
  expect(partReached(current, target)).toBe(part);
});

// Points are spread evenly over 100 and y grows downwards: the largest value lies at 20 and zero
// at 100. A line of zeros stays at the bottom.
test.each([
  [[0, 0], 'M0 100L100 100'],
  [[2, 4, 0], 'M0 60L50 20L100 100'],
])('the line through %j', (values, line) => {
  expect(chartLine(values)).toBe(line);
});

// Includes a double space, a third word that is ignored, and a blank name.
test.each([
  ['Ion  Șerban', 'IȘ'],
  ['Ion Dan Șerban', 'ID'],
  ['gheorghe', 'GH'],
  [' ', ''],
])('the letters of %j in a row of people are %j', (name, initials) => {
  expect(avatarInitials(name)).toBe(initials);
});

test('blobs that stand still stand where their orbits begin', () => {
  const places = ORBITS.map((orbit) => blobPlace(orbit, 0)).map(({ x, y }) => [x.toFixed(4), y.toFixed(4)]);
  expect(places).toEqual([
    ['0.2800', '0.4800'],
    ['0.8788', '0.6742'],
    ['0.5583', '0.2302'],
  ]);
});

// Tuesday has no hours and must be missing from the sentence, and 8.5 must be written with the
// comma of the Romanian locale.
test('a week is spoken day by day, with the hours as the worker writes them', () => {
  const day = (dateKey: string, hours: number) => ({ dateKey, hours, dayName: '', isToday: false, isWeekend: false });
  const weekStats = {
    totalHours: 16.5,
    workedDays: 2,
    days: [day('2026-03-02', 8), day('2026-03-03', 0), day('2026-03-04', 8.5)],
    hasDailyBreakdown: true,
    hoursCompleteness: 'complete' as const,
    interruptedDateKeys: [],
  };
  render(<WeekBarsCard weekStats={weekStats} totalLabel="16 h 30 min" />);
  expect(screen.getByLabelText('Săptămâna asta: 16 h 30 min. luni 8 ore, miercuri 8,5 ore')).toBeTruthy();
});
