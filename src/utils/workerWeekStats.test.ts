/*
 * Checks how a week's hours are put together from entries, server figures and a running session. A
 * fixed instant is passed in, so the expected days do not depend on when the tests run. Most cases
 * go through a helper that supplies this instant and adds the hours of the days as a plain list,
 * Monday first; the last ones call the functions directly.
 */
import { deriveWeekStats, payrollDaysToServerDailyHours, type WeekEntry, type WeekOptions } from './workerWeekStats';

/** A Wednesday; the week runs from Monday the 4th to Sunday the 10th. */
const now = Date.parse('2024-03-06T12:00:00Z');
const [MON, TUE, WED, THU] = ['2024-03-04', '2024-03-05', '2024-03-06', '2024-03-07'];

/**
 * The options are spread after `now`, so a case that names its own instant would override the
 * fixed one.
 */
function week(entries: WeekEntry[] | null, options: WeekOptions = {}) {
  const stats = deriveWeekStats(entries, { now, ...options });
  return { ...stats, hours: stats.days.map((day) => day.hours) };
}

test.each<[string, WeekEntry[], WeekOptions, number[]]>([
  [
    'entries of one day add up',
    [
      { date: TUE, hoursWorked: 3 },
      { date: TUE, hoursWorked: 4.5 },
    ],
    {},
    [0, 7.5],
  ],
  [
    'a higher server figure raises a day',
    [{ date: TUE, hoursWorked: 7.5 }],
    { serverDailyHours: [{ date: TUE, hours: 8 }] },
    [0, 8],
  ],
  [
    'a lower one does not',
    [{ date: TUE, hoursWorked: 7.5 }],
    { serverDailyHours: [{ date: TUE, hours: 6 }] },
    [0, 7.5],
  ],
  [
    'an interrupted day counts nothing',
    [{ date: WED, hoursWorked: 5, operationalState: 'interrupted' }],
    { serverDailyHours: [{ date: WED, hours: 6 }] },
    [0, 0, 0],
  ],
  [
    'the running session is not added to the day',
    [{ date: WED, hoursWorked: 1 }],
    { activeSessionHours: 2.5 },
    [0, 0, 2.5],
  ],
  [
    'other weeks and missing dates change nothing',
    [{ date: '2024-03-03', hoursWorked: 8 }, { hoursWorked: 8 }, { date: '', hoursWorked: 8 }],
    {},
    [],
  ],
  [
    'malformed hours count as none',
    [{ date: MON, hoursWorked: -3 }, { date: MON, hoursWorked: 'opt' as never }, null as never],
    {},
    [],
  ],
])('%s', (_name, entries, options, hours) => {
  // A row gives only the days up to the last one of interest. [0, 7.5] is padded with zeros and
  // cut to seven: Monday 0, Tuesday 7.5, then five empty days.
  expect(week(entries, options).hours).toEqual([...hours, 0, 0, 0, 0, 0, 0, 0].slice(0, 7));
});

test('a check-in after midnight belongs to the new Romania day', () => {
  // Romania is two hours ahead of UTC in early March, so 22:30 on Monday is 00:30 on Tuesday and
  // the hours land at index 1.
  expect(week([{ date: Date.parse('2024-03-04T22:30:00Z'), hoursWorked: 2 }]).hours).toEqual([0, 2, 0, 0, 0, 0, 0]);
});

/**
 * The local sum of 30 differs from the server's 40, so the total shows which of the two was taken.
 */
const thirty = [MON, TUE, WED].map((date) => ({ date, hoursWorked: 10 }));

// The limit for a worked day is strict: 0.01 hours does not count and 0.011 does. The interrupted
// days are entered Thursday first but expected Monday first, because the result follows the week
// and not the entries.
test.each<[string, WeekEntry[] | null, WeekOptions, object]>([
  [
    'the server total counts when it is higher',
    thirty,
    { serverWeekHours: 40 },
    { totalHours: 40, workedDays: 3, hoursCompleteness: 'complete' },
  ],
  [
    'but not in a partial week',
    thirty,
    { serverWeekHours: 40, localHoursCompleteness: 'partial' },
    { totalHours: 30, hoursCompleteness: 'partial' },
  ],
  ['a total without days', null, { serverWeekHours: 12 }, { totalHours: 12, hasDailyBreakdown: false }],
  ['an empty week', [], {}, { totalHours: 0, workedDays: 0, hasDailyBreakdown: true }],
  [
    'the least day worked',
    [
      { date: MON, hoursWorked: 0.01 },
      { date: TUE, hoursWorked: 0.011 },
    ],
    {},
    { workedDays: 1 },
  ],
  [
    'interrupted days are named',
    [
      { date: THU, operationalState: 'interrupted' },
      { date: MON, operationalState: 'interrupted' },
    ],
    {},
    { interruptedDateKeys: [MON, THU], hoursCompleteness: 'partial' },
  ],
  [
    'excluded hours make the week partial only',
    [{ date: THU, hoursWorked: 4, hoursExcludedFromTotals: true }],
    { serverDailyHours: [{ date: THU, hours: 4 }] },
    { totalHours: 0, interruptedDateKeys: [], hoursCompleteness: 'partial' },
  ],
])('%s', (_name, entries, options, expected) => {
  // Only the fields that a row names are compared; the rest of the result may differ.
  expect(week(entries, options)).toMatchObject(expected);
});

test('the days are named and placed', () => {
  const { days } = deriveWeekStats([], { now });
  expect(days.map((day) => day.dayName).join('')).toBe('LMMJVSD');
  expect(days.filter((day) => day.isToday).map((day) => day.dateKey)).toEqual([WED]);
  expect(days.filter((day) => day.isWeekend).map((day) => day.dateKey)).toEqual(['2024-03-09', '2024-03-10']);
});

test('payroll days become hours', () => {
  // 450 minutes are 7.5 hours. A day without a key is dropped, while one with null minutes stays
  // with zero hours.
  expect(
    payrollDaysToServerDailyHours([
      { dayKey: TUE, workedMinutes: 450 },
      { dayKey: '', workedMinutes: 60 },
      { dayKey: WED, workedMinutes: null },
    ]),
  ).toEqual([
    { date: TUE, hours: 7.5 },
    { date: WED, hours: 0 },
  ]);
  expect(payrollDaysToServerDailyHours(undefined)).toEqual([]);
});
