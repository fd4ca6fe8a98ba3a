/*
 * Checks the written durations, levels, coins, early-bird rules and badge lookup, mostly at the
 * values where a result changes. The times are built on the phone's own clock, except where a zone
 * is named. The coin rewards are calculated while the test table is built, so the tests themselves
 * just compare amounts and their order.
 */
import { clock } from '#platform/clock';
import {
  type CoinReward,
  calculateCheckInCoins,
  calculateLevel,
  calculateStreakCoins,
  calculateWorkdayCoins,
  formatHoursMinutes,
  formatHoursMinutesSeconds,
  getAchievementBadge,
  getEarlyBirdCountdown,
  getLevelProgress,
  isEarlyBird,
} from './gamificationUtils';

/**
 * Months count from 0, so 5 is June.
 */
const at = (hours: number, minutes: number, seconds = 0) => new Date(2026, 5, 10, hours, minutes, seconds).getTime();

afterEach(() => jest.restoreAllMocks());

test.each([
  [Number.NaN, '0 min', '0m 00s'],
  [-1, '0 min', '0m 00s'],
  [0.0083, '0 min', '0m 30s'],
  [0.00834, '1 min', '0m 30s'],
  [1.9999, '2h', '2h 0m 00s'],
  [8, '8h 0m', '8h 0m 00s'],
  [100.502, '100h 30m', '100h 30m 07s'],
])('%f hours are written "%s" and "%s"', (hours, short, long) => {
  expect([formatHoursMinutes(hours), formatHoursMinutesSeconds(hours)]).toEqual([short, long]);
});

// Expected are level, xp, width of the level, title and percentage. For 160 hours and a streak of
// 10, 1600 + 500 = 2100 points lie 1100 into the level that begins at 1000, and 1100 of 1500 is 73
// %.
test.each([
  [9.99, 0, [1, 99, 100, 'Debutant', 99]],
  [0, 2, [2, 0, 300, 'Profesionist', 0]],
  [99.99, 0, [3, 599, 600, 'Specialist', 100]],
  [160, 10, [4, 1100, 1500, 'Expert', 73]],
  [250, 0, [5, 0, 2000, 'Senior', 0]],
  [500, 0, [6, 500, 2000, 'Veteran', 25]],
  [850, 0, [8, 0, 2000, 'Maestru', 0]],
  [1000, 50, [10, 0, 2000, 'Legenda', 0]],
])('the level of %f hours and a streak of %i', (hours, streak, expected) => {
  const found = calculateLevel(hours, streak);
  expect([found.level, found.xp, found.nextLevelXp, found.title, getLevelProgress(found)]).toEqual(expected);
});

test.each<[string, CoinReward[], number[]]>([
  ['a first check-in, early and on time', calculateCheckInCoins(at(6, 57), '07:00', true), [100, 10, 25, 15]],
  ['six minutes late', calculateCheckInCoins(at(7, 6), '07:00'), [10]],
  ['five minutes early', calculateCheckInCoins(at(7, 0), '7:5'), [10, 15]],
  ['a start that is no time', calculateCheckInCoins(at(7, 0), '7'), [10]],
  ['half an hour of overtime, with GPS problems', calculateWorkdayCoins(8.5, true), [50]],
  ['10.6 hours', calculateWorkdayCoins(10.6), [50, 30, 5]],
  ['no streak', calculateStreakCoins(0), []],
  ['a streak of 12', calculateStreakCoins(12), [120, 100]],
  ['a streak of 60', calculateStreakCoins(60), [500, 500]],
])('the coins of %s', (_, rewards, amounts) => {
  expect(rewards.map(({ amount }) => amount)).toEqual(amounts);
});

// Bucharest is three hours ahead of UTC in June, so the same instant is 4:30 in one zone and 7:30
// in the other.
test('early is judged in the zone that is named', () => {
  const time = Date.parse('2026-06-10T04:30:00Z');
  expect([isEarlyBird(time, 'UTC'), isEarlyBird(time, 'Europe/Bucharest')]).toEqual([true, false]);
});

test.each([
  [at(0, 0), '7h 0min'],
  [at(6, 16), '44min'],
  [at(6, 59, 30), null],
  [at(9, 0), null],
])('the countdown to seven, case %#', (now, text) => {
  jest.spyOn(clock, 'now').mockReturnValue(now);
  expect(getEarlyBirdCountdown()).toBe(text);
});

test('only achievements of the catalogue have a badge', () => {
  expect(getAchievementBadge('streak_legend')).toMatchObject({ icon: 'crown', coinReward: 500 });
  // Every plain object inherits this name, so looking it up directly as a key would find something
  // that is no badge.
  expect(getAchievementBadge('constructor')).toBeUndefined();
});
