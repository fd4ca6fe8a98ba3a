/*
 * Checks how a worker's schedule is read from its two forms: a plan with dated days, and a weekly
 * form of fixed days or entries by weekday. The dated plan is tested strictly, as any flaw makes
 * the day unavailable, while the weekly form is tested for the many shapes it accepts. Then come
 * the choice between the two forms and the schedule of tomorrow by Romania's calendar.
 */
import {
  type DatedSchedulePlan,
  deriveTomorrowSchedule,
  getDatedScheduleDay,
  resolveScheduleForDate,
  resolveScheduleForJsDay,
  type WorkerSchedule,
} from './workerSchedule';

const MONDAY = '2026-03-30';
const NOW = Date.parse('2026-03-28T10:00:00Z');

/**
 * The project id is made from the start time, so a result shows which shift was picked.
 */
const shift = (times: string) => {
  const [startTime, endTime] = times.split('-') as [string, string];
  return { projectId: `p-${startTime}`, assignmentId: 'a', projectName: 'Depou', startTime, endTime };
};

/**
 * Without times, the Monday is a free day. The plan covers the week through 5 April but lists that
 * Monday alone.
 */
const planOf = (...times: string[]): DatedSchedulePlan => ({
  version: 1,
  coverage: 'complete',
  fromDayKey: MONDAY,
  throughDayKey: '2026-04-05',
  days: [{ dayKey: MONDAY, status: times.length ? 'scheduled' : 'off', shifts: times.map(shift) }],
});

/**
 * The cast lets the tests hand over plans that break the type on purpose.
 */
const ask = (datedPlan: unknown, dayKey = MONDAY) => getDatedScheduleDay({ datedPlan } as WorkerSchedule, dayKey, NOW);

// Shifts are sorted by their start. One that ends before it starts runs past midnight, so
// 22:00-06:00 does not clash with 06:00-10:00 of the same day, and shifts that merely touch at
// 12:00 are fine too.
test.each([
  [
    ['12:00-16:00', '08:00-12:00'],
    ['08:00-12:00', '12:00-16:00'],
  ],
  [['22:00-06:00'], ['22:00-06:00']],
  [
    ['22:00-06:00', '06:00-10:00'],
    ['06:00-10:00', '22:00-06:00'],
  ],
])('the shifts %j are worked as %j', (times, sorted) => {
  expect(ask(planOf(...times))).toEqual({ status: 'scheduled', shifts: sorted.map(shift) });
});

// One bad shift spoils the whole day. The first three rows overlap, the second of them inside a
// night shift; the others have no length, an hour of one digit, an hour of 24 or a minute of 60.
test.each([
  [['08:00-12:30', '12:00-16:00']],
  [['22:00-06:00', '23:00-23:30']],
  [['08:00-10:00', '08:00-12:00']],
  [['08:00-08:00']],
  [['7:30-12:00']],
  [['08:00-24:00']],
  [['08:00-12:60']],
])('the shifts %j cannot be trusted', (times) => {
  expect(ask(planOf(...times))).toEqual({ status: 'unavailable', shifts: [] });
});

const plan = planOf('08:00-16:00');
const [day] = plan.days;

// An absent plan means the weekly form applies, while a null one means the day is unknown. A
// refresh time equal to NOW is already due; one millisecond later it is not.
test.each([
  ['no plan at all', undefined, 'legacy'],
  ['a plan that is null', null, 'unavailable'],
  ['a plan that is no record', 'soon', 'unavailable'],
  ['another version', { ...plan, version: 2 }, 'unavailable'],
  ['a partial plan', { ...plan, coverage: 'partial' }, 'unavailable'],
  ['a plan due for refresh', { ...plan, refreshAfter: NOW }, 'unavailable'],
  ['a plan not yet due', { ...plan, refreshAfter: NOW + 1 }, 'scheduled'],
  ['a refresh time that is no number', { ...plan, refreshAfter: 'later' }, 'unavailable'],
  ['a malformed first day', { ...plan, fromDayKey: '2026-3-30' }, 'unavailable'],
  ['a plan that begins later', { ...plan, fromDayKey: '2026-03-31' }, 'unavailable'],
  ['a plan of one day', { ...plan, throughDayKey: MONDAY }, 'scheduled'],
  ['days that are no list', { ...plan, days: {} }, 'unavailable'],
  ['a missing day', { ...plan, days: [null] }, 'unavailable'],
  ['a doubled day', { ...plan, days: [day, day] }, 'unavailable'],
  ['a free day', planOf(), 'off'],
  ['a free day with a shift', { ...plan, days: [{ ...day, status: 'off' }] }, 'unavailable'],
  ['a work day without shifts', { ...plan, days: [{ ...day, shifts: [] }] }, 'unavailable'],
  [
    'a shift without project',
    { ...plan, days: [{ ...day, shifts: [{ ...shift('08:00-16:00'), projectId: '' }] }] },
    'unavailable',
  ],
])('%s', (_name, datedPlan, status) => {
  expect(ask(datedPlan).status).toBe(status);
});

const fixed = { fixedStartTime: '08:00', fixedEndTime: '16:00' };
const weekdays = { ...fixed, fixedDays: [1, 2, 3, 4, 5] };

// The number is the weekday as JavaScript counts it, with Sunday as 0. A list that mixes numbers
// and names matches nothing, even where both mean Monday. An entry that lacks its end takes the
// fixed one, and an entry of false leaves the fixed days in force.
test.each<[string, WorkerSchedule, number, string | null]>([
  ['fixed days', weekdays, 5, '08:00-16:00'],
  ['fixed days', weekdays, 6, null],
  ['Sunday as 0', { ...fixed, fixedDays: [0, 6] }, 0, '08:00-16:00'],
  ['Sunday as 7', { ...fixed, fixedDays: [6, 7] }, 0, '08:00-16:00'],
  ['names with diacritics', { ...fixed, fixedDays: ['MARȚI', 'Sâmbătă'] }, 6, '08:00-16:00'],
  ['a mixed list', { ...fixed, fixedDays: [1, 'luni'] }, 1, null],
  ['no fixed start', { fixedDays: [1], fixedEndTime: '16:00' }, 1, null],
  ['an entry of its own', { ...fixed, weeklySchedule: { Luni: { start: '07:00', end: '15:30' } } }, 1, '07:00-15:30'],
  ['an entry with older names', { ...fixed, weeklySchedule: { monday: { startTime: '07:00' } } }, 1, '07:00-16:00'],
  ['an entry that is a time', { weeklySchedule: { monday: '07:00' } }, 1, '07:00-null'],
  ['an entry that says only yes', { weeklySchedule: { monday: true } }, 1, 'null-null'],
  ['an entry that says no', { ...weekdays, weeklySchedule: { monday: false } }, 1, '08:00-16:00'],
  ['a week given as a list', { weeklySchedule: [true, true] }, 1, null],
  ['a second record', { fixedDays: [1], allSchedules: [null as never, weekdays] }, 1, '08:00-16:00'],
])('the weekly form with %s: %j on day %i gives %p', (_name, schedule, weekday, times) => {
  const resolved = resolveScheduleForJsDay(schedule, weekday);
  // A null result stays null, so "null-null" is something else: a working day whose times are not
  // known.
  expect(resolved && `${resolved.startTime}-${resolved.endTime}`).toBe(times);
});

// Of the two shifts, the one that starts first is given, although it stands second in the plan. A
// plan of null gives no schedule and does not fall back to the weekdays, which do apply once the
// key is absent.
test('the dated plan is asked alone where there is one', () => {
  const both = { ...weekdays, datedPlan: planOf('13:00-17:00', '08:00-12:00') };
  expect(resolveScheduleForDate(both, MONDAY, NOW)).toEqual({
    projectId: 'p-08:00',
    siteName: 'Depou',
    startTime: '08:00',
    endTime: '12:00',
  });
  expect(resolveScheduleForDate({ ...weekdays, datedPlan: null }, MONDAY, NOW)).toBeNull();
  expect(resolveScheduleForDate(weekdays, MONDAY, NOW)).toMatchObject({ startTime: '08:00' });
  expect(resolveScheduleForDate(weekdays, 'luni', NOW)).toBeNull();
});

/**
 * Each start time tells its weekday, so the expected hour shows which day was taken for tomorrow.
 */
const daily = { weeklySchedule: { luni: '01:00', marti: '02:00', miercuri: '03:00' } };

// The day is Romania's, not that of UTC: 22:30Z on Sunday 18 January is already 00:30 on Monday
// there, so tomorrow is Tuesday. In the last two rows it is 23:30 on a Sunday of 23 or 25 hours,
// and tomorrow is still Monday.
test.each([
  ['late on Sunday', '2026-01-18T21:30:00Z', '01:00'],
  ['just after midnight on Monday', '2026-01-18T22:30:00Z', '02:00'],
  ['on the Sunday that loses an hour', '2026-03-29T20:30:00Z', '01:00'],
  ['on the Sunday that gains an hour', '2026-10-25T21:30:00Z', '01:00'],
])('tomorrow, asked %s', (_name, now, startTime) => {
  expect(deriveTomorrowSchedule(daily, new Date(now))).toMatchObject({ startTime });
});

test('no schedule, and no time, have no tomorrow', () => {
  expect([deriveTomorrowSchedule(null), deriveTomorrowSchedule(daily, Number.NaN)]).toEqual([null, null]);
});
