/*
 * Pins down how clock times are read and how a shift is laid out on an axis of whole hours.
 */
import { deriveTomorrowHorizonGeometry, parseHHMM } from './tomorrowHorizon';

// Text after the minutes is not read, so seconds and "PM" change nothing: 7:05 is 7 * 60 + 5 = 425
// either way.
test.each([
  [' 7:05 ', 425],
  ['19:30:00', 1170],
  ['7:05 PM', 425],
  ['24:00', null],
  ['12:60', null],
  ['7:5', null],
  ['123:45', null],
  ['9.30', null],
  ['', null],
  [905, null],
])('%j is minute %j', (value, minutes) => {
  expect(parseHHMM(value)).toBe(minutes);
});

// 22:00 to 06:00 ends at minute 1800 of a running count; 150 minutes of margin, rounded outwards
// to full hours, give 1140 to 1980. Equal times count as a full day.
test.each([
  ['07:00', '15:30', [240, 1080], 3 / 14, 17 / 28, '06 09 12 15'],
  ['22:00', '06:00', [1140, 1980], 3 / 14, 4 / 7, '21 00 03 06'],
  ['07:00', undefined, [240, 960], 1 / 4, null, '06 09 12 15'],
  ['01:00', '09:00', [-120, 720], 3 / 14, 4 / 7, '00 03 06 09'],
  ['08:00', '08:00', [300, 2100], 1 / 10, 4 / 5, '06 09 12 15 18 21 00 03 06 09'],
  ['23:45', '00:15', [1260, 1620], 11 / 24, 1 / 12, '00'],
])('a shift from %s to %s', (start, end, axis, from, width, labels) => {
  const geometry = deriveTomorrowHorizonGeometry(start, end)!;
  expect([geometry.axisStartMin, geometry.axisEndMin]).toEqual(axis);
  expect(geometry.startMarker.x01).toBeCloseTo(from);
  // A shift without an end has a start marker but no block.
  if (width === null) expect(geometry.block).toBeNull();
  else expect(geometry.block!.w01).toBeCloseTo(width);
  expect(geometry.ticks.map(({ label }) => label).join(' ')).toBe(labels);
});

test('a start that cannot be read has no picture', () => {
  expect(deriveTomorrowHorizonGeometry('dimineața', '15:00')).toBeNull();
});
