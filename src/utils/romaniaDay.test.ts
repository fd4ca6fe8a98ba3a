/*
 * Holds the day, week and wall-clock functions against UTC instants written out by hand, mostly at
 * the edges of days and at the clock changes of 2026. Romania is two hours ahead of UTC in winter
 * and three in summer, so each expected instant has to use the offset of its own date.
 */
import {
  addDaysToKey,
  getRomaniaDateString,
  getRomaniaDayStart,
  getRomaniaTodayStart,
  getRomaniaWeekDayKeys,
  isToday,
  romaniaWallTimeToInstant,
  toRomaniaDateKey,
  toRomaniaWallTime,
} from './romaniaDay';

const at = (iso: string) => Date.parse(iso);

afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

function setNow(iso: string) {
  jest.useFakeTimers({ now: at(iso) });
}

// Midnight falls at 22:00 UTC in winter and at 21:00 UTC in summer. The bare key is read as
// midnight UTC, 03:00 in Romania, and so keeps its day.
test.each([
  ['2024-01-15T21:59:59Z', '2024-01-15'],
  ['2024-01-15T22:00:00Z', '2024-01-16'],
  ['2024-07-15T20:59:59Z', '2024-07-15'],
  ['2024-07-15T21:30:00Z', '2024-07-16'],
  ['2024-05-01', '2024-05-01'],
  ['ieri', ''],
  ['', ''],
  [null, ''],
  [undefined, ''],
  [Number.NaN, ''],
  [Number.POSITIVE_INFINITY, ''],
])('the Romania day of %p is %p', (time, key) => {
  expect(toRomaniaDateKey(time)).toBe(key);
});

test('every hour of a year has the same key from both functions, and the key of the day that began last', () => {
  let dayStart = getRomaniaDayStart('2026-01-01');
  let key = '2026-01-01';
  for (let hour = dayStart; hour < at('2026-12-31T22:00:00Z'); hour += 3_600_000) {
    const next = addDaysToKey(key, 1);
    // The expected key moves on only when the loop lands exactly on a day's start; a start that is
    // off by minutes would leave `key` behind and fail the comparison.
    if (hour === getRomaniaDayStart(next)) {
      key = next;
      dayStart = hour;
    }
    expect([toRomaniaDateKey(hour), getRomaniaDateString(hour), toRomaniaWallTime(hour).dateKey]).toEqual([
      key,
      key,
      key,
    ]);
  }
  expect(key).toBe('2026-12-31');
});

test('a phone without time zones falls back to the UTC date', () => {
  // A fresh module has no offset finder kept yet. One kept from an earlier test would answer
  // without ever reaching the mocked constructor.
  jest.isolateModules(() => {
    jest.spyOn(Intl, 'DateTimeFormat').mockImplementation(() => {
      throw new RangeError('no zones');
    });
    const fresh = require('./romaniaDay') as typeof import('./romaniaDay');
    expect(fresh.toRomaniaDateKey('2024-01-15T22:30:00Z')).toBe('2024-01-15');
    expect(fresh.getRomaniaDayStart('2024-01-15')).toBe(at('2024-01-15T00:00:00Z'));
  });
});

test.each([
  ['2024-02-28', 1, '2024-02-29'],
  ['2023-02-28', 1, '2023-03-01'],
  ['2024-12-31', 1, '2025-01-01'],
  ['2024-03-01', -1, '2024-02-29'],
  ['2026-03-28', 2, '2026-03-30'],
  ['', 1, ''],
  ['mâine', 1, ''],
])('%p and %p days is %p', (key, days, expected) => {
  expect(addDaysToKey(key, days)).toBe(expected);
});

test.each([
  ['2024-01-21', '2024-01-15', '2024-01-21'],
  ['2024-01-22', '2024-01-22', '2024-01-28'],
  ['2025-01-01', '2024-12-30', '2025-01-05'],
])('the week of %p runs from %p to %p', (day, monday, sunday) => {
  const keys = getRomaniaWeekDayKeys(day);
  expect([keys.length, keys[0], keys[6]]).toEqual([7, monday, sunday]);
});

test('a time that is none has no week', () => {
  expect(getRomaniaWeekDayKeys('ieri')).toEqual([]);
});

// At 03:30 in spring neither offset gives an instant that shows the wanted time, so the earlier
// one, +2, wins: 01:30 UTC, when clocks show 04:30. In autumn the earlier offset, +3, already fits
// 03:30 and gives the first of the two.
test.each([
  ['an ordinary winter morning', '2026-01-15', 7, 30, '2026-01-15T05:30:00Z'],
  ['before the spring change', '2026-03-29', 2, 59, '2026-03-29T00:59:00Z'],
  ['in the hour that spring skips', '2026-03-29', 3, 30, '2026-03-29T01:30:00Z'],
  ['after the spring change', '2026-03-29', 4, 0, '2026-03-29T01:00:00Z'],
  ['the first of the two hours of autumn', '2026-10-25', 3, 30, '2026-10-25T00:30:00Z'],
  ['after the autumn change', '2026-10-25', 4, 0, '2026-10-25T02:00:00Z'],
  ['the evening after the autumn change', '2026-10-25', 22, 0, '2026-10-25T20:00:00Z'],
])('%s: %s %i:%i', (_name, day, hours, minutes, expected) => {
  expect(new Date(romaniaWallTimeToInstant(day, hours, minutes)).toISOString()).toBe(new Date(expected).toISOString());
});

test('wall time names the weekday and the time that a Romanian clock shows', () => {
  expect(toRomaniaWallTime(at('2026-10-25T22:05:09Z'))).toEqual({
    dateKey: '2026-10-26',
    weekday: 1,
    hours: 0,
    minutes: 5,
    seconds: 9,
  });
});

// The day in March has 23 hours and the one in October 25, so adding 24 hours to the start would
// miss the next midnight.
test.each([
  ['2026-03-29T12:00:00Z', '2026-03-28T22:00:00Z', '2026-03-29T20:59:59Z', '2026-03-29T21:00:00Z'],
  ['2026-10-25T12:00:00Z', '2026-10-24T21:00:00Z', '2026-10-25T21:59:59Z', '2026-10-25T22:00:00Z'],
])('today at %s begins at %s and lasts until %s', (now, start, last, next) => {
  setNow(now);
  expect(getRomaniaTodayStart()).toBe(at(start));
  expect([at(start) - 1, at(start), at(last), at(next)].map(isToday)).toEqual([false, true, true, false]);
});
