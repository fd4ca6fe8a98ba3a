/*
 * Checks both opening rules at minutes on either side of their limits, mostly in one week of March
 * 2026. Each table row names moments such as "mon 06:29", which a helper turns into instants of
 * Romanian wall time before the rule is asked. The first table covers fixed hours, and the block
 * after it covers a dated plan with day and night shifts.
 */
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import type { DatedSchedulePlan } from '@/utils/workerSchedule';
import { isWithinDatedPlan, isWithinFixedHours } from './workingHours';

const DAYS = { mon: '2026-03-02', fri: '2026-03-06', sat: '2026-03-07' };
const WORKDAYS = [1, 2, 3, 4, 5];

/**
 * Splits on the space and the colon, so "sat 06:59" becomes the day of DAYS.sat, 6 and 59.
 */
function at(text: string): number {
  const [day, hours, minutes] = text.split(/[ :]/);
  return romaniaWallTimeToInstant(DAYS[day as keyof typeof DAYS], Number(hours), Number(minutes));
}

// The first row opens at 07:00 less 30 minutes and closes at 16:00 plus 60, both ends included. In
// the second, Saturday 06:59 still belongs to Friday's night, while Monday 02:00 would belong to
// Sunday, which is no working day.
test.each<[string, string, readonly unknown[], Record<string, boolean>]>([
  [
    '07:00',
    '16:00',
    WORKDAYS,
    { 'mon 06:29': false, 'mon 06:30': true, 'mon 17:00': true, 'mon 17:01': false, 'sat 12:00': false },
  ],
  [
    '22:00',
    '06:00',
    WORKDAYS,
    { 'fri 23:00': true, 'sat 06:59': true, 'sat 07:01': false, 'mon 02:00': false, 'mon 12:00': false },
  ],
  ['00:10', '23:30', WORKDAYS, { 'mon 00:00': true, 'mon 23:59': true, 'sat 00:15': false }],
  ['07:00', '16:00', ['1', 'luni', 7], { 'mon 12:00': false }],
  ['soon', '16:00', [], { 'sat 03:00': true }],
])('fixed hours %s to %s on %j', (start, end, days, expected) => {
  const open = Object.keys(expected).map((moment) => [moment, isWithinFixedHours({ start, end, days }, at(moment))]);
  expect(Object.fromEntries(open)).toEqual(expected);
});

describe('a published plan', () => {
  const shift = (projectId: string, startTime: string, endTime: string) => ({
    projectId,
    assignmentId: 'a',
    projectName: projectId,
    startTime,
    endTime,
  });
  // The plan starts on Sunday 1 March because a question about Monday also looks up the day
  // before.
  const plan: DatedSchedulePlan = {
    version: 1,
    coverage: 'complete',
    fromDayKey: '2026-03-01',
    throughDayKey: '2026-03-07',
    days: [
      { dayKey: '2026-03-01', status: 'off', shifts: [] },
      { dayKey: DAYS.mon, status: 'scheduled', shifts: [shift('P', '08:00', '16:00')] },
      { dayKey: '2026-03-05', status: 'off', shifts: [] },
      { dayKey: DAYS.fri, status: 'scheduled', shifts: [shift('P', '21:00', '04:00')] },
      { dayKey: DAYS.sat, status: 'off', shifts: [] },
    ],
  };

  test.each<[string, string | undefined, boolean]>([
    ['mon 09:00', 'P', true],
    ['mon 09:00', undefined, true],
    ['mon 09:00', 'Q', false],
    ['mon 07:29', 'P', false],
    ['mon 17:01', 'P', false],
    ['fri 23:59', 'P', true],
    ['sat 05:00', 'P', true],
    ['sat 05:01', 'P', false],
  ])('at %s for %s: %s', (moment, projectId, isOpen) => {
    expect(isWithinDatedPlan(plan, at(moment), projectId)).toBe(isOpen);
  });

  // Monday at 03:00 lies far outside the 08:00 shift, so true can only come from the rule for days
  // that are not known.
  test('that does not know today or yesterday keeps nobody from working', () => {
    expect(isWithinDatedPlan({ ...plan, fromDayKey: DAYS.mon }, at('mon 03:00'))).toBe(true);
    expect(isWithinDatedPlan(null, at('mon 03:00'))).toBe(true);
  });
});
