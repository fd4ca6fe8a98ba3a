/*
 * Runs pairs of visit records through the comparisons of visits. The first table lays small
 * changes over a plain arrival and over the ledger's record, and expects three answers, from the
 * strictest comparison to the loosest. The second moves a noticed arrival about a kiosk arrival
 * and asks whether it is one shift.
 */
import { isNoticedDuring, isProvenSame, isSameVisit, mayBeSameVisit, type VisitRecord } from './sameVisit';

const HOUR = 3_600_000;
const NINE = Date.parse('2026-06-15T06:00:00Z');
const CAME: VisitRecord = { companyId: 'firma', workerId: 'ana', projectId: 'bloc', checkInTs: NINE };
const IN_LEDGER = { ...CAME, checkInOperationId: 'op-1', entryId: 'entry-1', sessionId: 'session-1' };

/** By an id alone; by ids where both have them and the arrival elsewhere; by either of the two. */
type Answers = [proven: boolean, same: boolean, mayBe: boolean];
const [YES, BY_ARRIVAL, NO] = [
  [true, true, true],
  [false, true, true],
  [false, false, false],
] as Answers[];

// Each case gives the changes to CAME, then those to IN_LEDGER. A null replaces the base value:
// without a company on one side nothing contradicts the other, so the arrival still matches.
test.each<[string, VisitRecord, VisitRecord, Answers]>([
  ['the same entry', { entryId: 'entry-1' }, { checkInTs: NINE + HOUR }, YES],
  ['the same operation', { checkInOperationId: 'op-1' }, { checkInTs: NINE + HOUR }, YES],
  ['the same arrival, a second apart', { checkInTs: NINE + 1000 }, {}, BY_ARRIVAL],
  ['a moment more', { checkInTs: NINE + 1001 }, {}, NO],
  ['another site', { projectId: 'hala' }, {}, NO],
  ['another worker, who has borrowed the phone', { workerId: 'dan', entryId: 'entry-1' }, {}, NO],
  ['no time at all', { checkInTs: null }, {}, NO],
  ['two arrivals at once, which the ledger has apart', { entryId: 'entry-2' }, {}, [false, false, true]],
  ['taken over from the core, which has heard of no id', { companyId: null }, {}, BY_ARRIVAL],
  [
    'booked by the office, which has set the arrival right',
    { serverEntryId: 'server-1', checkInTs: NINE - HOUR },
    { serverEntryId: 'server-1' },
    YES,
  ],
  [
    'begun at the kiosk, with ids of its own there',
    { serverEntryId: 'server-1', entryId: 'entry-9', checkInOperationId: 'op-9' },
    { serverEntryId: 'server-1' },
    YES,
  ],
  ['booked by the office anew', { serverEntryId: 'server-2' }, { serverEntryId: 'server-1' }, BY_ARRIVAL],
])('%s', (_, record, inLedger, expected) => {
  const [one, other] = [
    { ...CAME, ...record },
    { ...IN_LEDGER, ...inLedger },
  ];
  const answers = (a: VisitRecord, b: VisitRecord) => [isProvenSame(a, b), isSameVisit(a, b), mayBeSameVisit(a, b)];
  // The order of the two records must not matter.
  expect([answers(one, other), answers(other, one)]).toEqual([expected, expected]);
});

const noticedAt = (checkInTs: number, changes: VisitRecord = {}) => ({ ...CAME, checkInTs, ...changes });
/**
 * Both are 22:00 in Romania. In the October night the clock goes back an hour: 8.9 hours later the
 * wall shows 05:54, only 7.9 hours on, which is still under eight.
 */
const [TEN_IN_THE_EVENING, NIGHT_OF_TIME_CHANGE] = ['2026-06-15T19:00Z', '2026-10-24T19:00Z'].map(
  Date.parse,
) as number[];

// Nine hours later passes by the shared date alone, 22 hours later fails by date and by length.
// Ten minutes early is within the fifteen allowed, an hour is not.
test.each([
  ['in the afternoon', NINE, noticedAt(NINE + 9 * HOUR), true],
  ['at another site', NINE, noticedAt(NINE + HOUR, { projectId: 'hala' }), false],
  ['on his way to the kiosk', NINE, noticedAt(NINE - HOUR / 6), true],
  ['long before he had come', NINE, noticedAt(NINE - HOUR), false],
  ['on the next morning', NINE, noticedAt(NINE + 22 * HOUR), false],
  ['towards the end of the night', TEN_IN_THE_EVENING!, noticedAt(TEN_IN_THE_EVENING! + 7.9 * HOUR), true],
  ['when the night is over', TEN_IN_THE_EVENING!, noticedAt(TEN_IN_THE_EVENING! + 8 * HOUR), false],
  ['towards the end of the longest night', NIGHT_OF_TIME_CHANGE!, noticedAt(NIGHT_OF_TIME_CHANGE! + 8.9 * HOUR), true],
])('whoever came by the kiosk and is noticed %s', (_, cameAt, noticed, isOneShift) => {
  expect(isNoticedDuring({ ...CAME, checkInTs: cameAt }, noticed)).toBe(isOneShift);
});
