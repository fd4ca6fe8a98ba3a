/*
 * Checks Romania's local time in a separate VM context, so that the replaced Date and Intl never
 * touch those of the test process.
 */
import { createContext, runInContext } from 'node:vm';
import { setPageToRomaniaTime } from './timeZone';

const page = createContext();
setPageToRomaniaTime(runInContext('globalThis', page));

// Half past midnight on Monday, 30 March, in Romania: the night after the clocks went forward.
const NIGHT = "new Date('2026-03-29T21:30:00Z')";

// Midnight on 29 March is still two hours ahead of UTC, hence 22:00 the day before; midnight on
// the 30th is three ahead, hence 21:00.
test.each([
  [`[${NIGHT}.getDay(), ${NIGHT}.getDate(), ${NIGHT}.getHours(), ${NIGHT}.getTimezoneOffset()].join()`, '1,30,0,-180'],
  [`${NIGHT}.toDateString()`, 'Mon Mar 30 2026'],
  [`${NIGHT}.toLocaleTimeString('ro-RO')`, '00:30:00'],
  [`new Intl.DateTimeFormat('ro-RO', { timeStyle: 'short' }).format(${NIGHT})`, '00:30'],
  [`new Intl.DateTimeFormat('ro-RO', { timeStyle: 'short', timeZone: 'UTC' }).format(${NIGHT})`, '21:30'],
  [`new Date(${NIGHT}.setHours(0, 0, 0, 0)).toISOString()`, '2026-03-29T21:00:00.000Z'],
  ['new Date(2026, 2, 29).toISOString()', '2026-03-28T22:00:00.000Z'],
  ['new Date(NaN).getHours()', Number.NaN],
  ['new Date() instanceof Date', true],
])('%s', (expression, expected) => {
  // The expressions yield primitives, and toBe also matches NaN with NaN.
  expect(runInContext(expression, page)).toBe(expected);
});
