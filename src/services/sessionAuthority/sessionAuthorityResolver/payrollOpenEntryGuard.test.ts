/*
 * Pins the edges of the guard with a table in which phone entries meet one server visit that began
 * an hour before a fixed now. Each row holds a title, the expected answer, the entries and the
 * options.
 */
import { shouldHardProtectLocalOpenEntries as protects } from './payrollOpenEntryGuard';

const HOUR = 3_600_000;
/**
 * A fixed clock makes the edges exact: 16 hours is still protected and one millisecond more is
 * not, just as 1000 ms apart is the same visit and 1001 ms is not.
 */
const NOW = 1_000 * HOUR;
const server = { projectId: 'p', checkInTime: NOW - HOUR };
const entry = (projectId: string, checkInTs: number) => ({ projectId, checkInTs });

test.each<[string, boolean, Parameters<typeof protects>[0], Parameters<typeof protects>[3]]>([
  ['none is open', false, [], {}],
  ['another site, 16 hours ago', true, [entry('q', NOW - 16 * HOUR)], {}],
  ['another site, a moment earlier', false, [entry('q', NOW - 16 * HOUR - 1)], {}],
  ['another site, from the future', true, [entry('q', NOW + HOUR)], {}],
  ['the same visit', false, [entry('p', NOW - HOUR - 1000)], {}],
  ['the same site, a moment further off', true, [entry('p', NOW - HOUR - 1001)], {}],
  ['no time at all', false, [entry('q', Number.NaN), entry('q', null as never)], {}],
  ['an old one beside the same visit', false, [entry('q', NOW - 17 * HOUR), entry('p', NOW - HOUR)], {}],
  ['a smaller window', false, [entry('q', NOW - 2 * HOUR)], { hardWindowMs: HOUR }],
  ['a larger tolerance', false, [entry('p', NOW - 2 * HOUR)], { toleranceMs: HOUR }],
])('an open visit of this phone is protected from the server’s: %s', (_, expected, entries, options) => {
  expect(protects(entries, server, NOW, options)).toBe(expected);
});
