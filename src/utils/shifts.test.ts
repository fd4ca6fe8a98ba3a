/*
 * Builds shifts from visits written as hours since Monday's midnight, then asks to which day given
 * moments belong. The first table passes no present moment, so a visit without an end gets the
 * usual eight hours; the second passes one, which stretches the latest shift. The last test leaves
 * the hour scale for real evenings before a clock change.
 */
import { romaniaWallTimeToInstant, toRomaniaWallTime } from './romaniaDay';
import { shiftDayOf, shiftsOf } from './shifts';

/** Hours from Monday's midnight on; 30 is six in the morning of Tuesday. */
const at = (hours: number) => romaniaWallTimeToInstant('2026-06-15') + hours * 3_600_000;
const [MON, TUE, WED] = [15, 16, 17];

const day = [[7, 16]] as const;
const night = [[22, 30]] as const;
/**
 * The gaps of 0.75 and 1 hour are below the pause of four, so these three visits make one shift
 * from 22 to 30.
 */
const nightWithErrand = [
  [22, 23.75],
  [24.5, 27],
  [28, 30],
] as const;
const nights = [...nightWithErrand, [46, 54]] as const;
const lateThenEarly = [
  [14, 22],
  [30, 38],
] as const;

// A missing end means that nobody checked out, `null` that the visit was interrupted. In the case
// with 19.5, the visit joins the shift of 7, since 3.5 hours have passed since 16. The usual end,
// 7 + 8 = 15, lies before the arrival, so the shift ends at 19.5 and hour 30 is already Tuesday's.
test.each<[string, readonly (readonly [number, (number | null)?])[], Record<number, number>]>([
  ['without a visit the calendar’s counts', [], { 23.9: MON, 24.1: TUE }],
  ['a day’s work is over at midnight', day, { 6: MON, 12: MON, 23.9: MON, 24.1: TUE, 31: TUE }],
  [
    'a night is of the evening before, until he comes again',
    night,
    { 21: MON, 24.1: MON, 30: MON, 38: MON, 47.9: MON },
  ],
  ['or another day has begun', night, { 48.1: WED }],
  ['an errand parts no night, also at midnight itself', nightWithErrand, { 24.1: MON, 24.5: MON, 27.5: MON, 28: MON }],
  ['and the next one is another', nights, { 45.9: MON, 46: TUE, 53: TUE }],
  ['a late shift and the next early one are two', lateThenEarly, { 23: MON, 25: TUE, 30: TUE, 40: TUE }],
  ['of a night that he forgot to end he reads all day', [[22]], { 31: MON, 40: MON, 48.1: WED }],
  [
    'who is back for a while in the evening, and forgets to leave, comes to another in the morning',
    [
      [7, 16],
      [19.5, null],
      [31, 40],
    ],
    { 20: MON, 30: TUE, 32: TUE },
  ],
  ['who is back in the evening works past midnight', [[7, 16], [18]], { 24.5: MON }],
  ['of a day, until midnight', [[7]], { 23: MON, 31: TUE }],
  ['and who comes early after a late shift without an end comes to another', [[14], [30, 38]], { 30: TUE }],
])('%s', (_, stays, expected) => {
  const shifts = shiftsOf(
    stays.map(([from, until]) => ({
      checkIn: at(from),
      checkOut: until && at(until),
      operationalState: until === null ? 'interrupted' : null,
    })),
  );
  const told = Object.keys(expected).map((hours) => [hours, Number(shiftDayOf(at(Number(hours)), shifts).slice(-2))]);
  expect(Object.fromEntries(told)).toEqual(expected);
});

test.each<[string, (readonly [number, number?])[], Record<number, number>]>([
  ['who came in the afternoon works past midnight', [[15]], { 23: MON, 24.5: MON, 30: MON }],
  ['one that he forgot to end is over once he has come again', [[15.5], [31]], { 23: MON, 30: TUE, 31: TUE, 32: TUE }],
  ['nor does an evening after a day go on until the morning', [[7, 16], [18], [31]], { 25: MON, 31: TUE, 32: TUE }],
])('a visit that goes on: %s', (_, stays, expected) => {
  // The latest hour asked about serves as the present. For the arrival at 15 that is 30, so the
  // shift lasts past its usual end at 23 and hour 30 still counts for Monday.
  const now = at(Math.max(...Object.keys(expected).map(Number)));
  const shifts = shiftsOf(
    stays.map(([from, until]) => ({ checkIn: at(from), checkOut: until && at(until) })),
    now,
  );
  const told = Object.keys(expected).map((hours) => [hours, Number(shiftDayOf(at(Number(hours)), shifts).slice(-2))]);
  expect(Object.fromEntries(told)).toEqual(expected);
});

test('it goes by the hours that pass, also in the nights in which the clocks change', () => {
  for (const evening of ['2026-03-28', '2026-10-24']) {
    const checkIn = romaniaWallTimeToInstant(evening, 22);
    const shifts = shiftsOf([{ checkIn, checkOut: checkIn + 8 * 3_600_000 }]);
    // Fourteen hours after 22:00 clocks show 13:00 in spring and 11:00 in autumn, both on the day
    // after the evening.
    const noon = checkIn + 14 * 3_600_000;
    expect(toRomaniaWallTime(noon).dateKey).not.toBe(evening);
    expect(shiftDayOf(noon, shifts)).toBe(evening);
  }
});
