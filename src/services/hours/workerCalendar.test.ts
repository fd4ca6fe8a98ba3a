/*
 * Pins down how phone rows, server entries and payroll days become the days and totals of one
 * month. `build` supplies an empty month that is completely known, a case overrides what it is
 * about, and the result is read by day index or as totals. Phone, server and approved hours are
 * checked apart, and a case that expects null is not met by 0. Later tests vary the clock, because
 * an open visit has hours only while it may still be running.
 */
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { phoneRow, serverEntry } from './testing';
import { buildWorkerCalendar, type WorkerCalendarInput } from './workerCalendar';

const [DAY, TODAY] = ['2026-06-10', '2026-06-15'];

/**
 * The input is spread last and replaces whole lists: `{ ...paid, payrollDays: [] }` leaves no
 * payroll at all.
 */
const build = (input: Partial<WorkerCalendarInput>) =>
  buildWorkerCalendar({
    monthKey: '2026-06',
    now: romaniaWallTimeToInstant(TODAY, 10, 30),
    localEntries: [],
    serverEntries: [],
    payrollDays: [],
    localComplete: true,
    serverComplete: true,
    ...input,
  });

const approved = serverEntry(DAY, 8, 8, { payrollStatus: 'approved' });
/**
 * 480 worked minutes become serverHours 8 and 450 payable ones approvedHours 7.5, so the two
 * figures cannot be mistaken for each other.
 */
const payroll = { dayKey: DAY, workedMinutes: 480, payableMinutes: 450 };
const paid = { serverEntries: [approved], payrollDays: [payroll] };

// toMatchObject compares only the fields that a row names. While payroll is `updating` its 5
// minutes are ignored: serverHours falls back to the entry's 8 and approvedHours is null. Without
// payroll figures even an `approved` entry drops to worked_unverified. A row settled by review is
// left out of the sum, hence localHours 0 and not null.
test.each<[string, Partial<WorkerCalendarInput>, object]>([
  [
    'a visit that both sides know counts once',
    { ...paid, payrollDays: [], localEntries: [phoneRow(DAY, 8, 8), phoneRow(DAY, 8, 8)] },
    { hours: 8, localHours: 8, serverHours: 8, approvedHours: null, state: 'worked_unverified', serverMissingCount: 0 },
  ],
  [
    'an approved day, of which the phone knows nothing',
    paid,
    { state: 'approved', localHours: null, serverHours: 8, approvedHours: 7.5, payableHours: 7.5 },
  ],
  [
    'a day that payroll works out anew',
    { ...paid, payrollDays: [{ ...payroll, workedMinutes: 5, status: 'updating' }] },
    { state: 'worked_unverified', serverHours: 8, approvedHours: null, payableHours: 0 },
  ],
  [
    'a day in review',
    { ...paid, payrollDays: [{ ...payroll, status: 'needs_review' }] },
    { state: 'pending_review', payrollReview: true },
  ],
  ['a confirmed visit that the server lacks', { localEntries: [phoneRow(DAY, 8, 8)] }, { serverMissingCount: 1 }],
  [
    'one that the office has withdrawn, and that nobody can clarify',
    { localEntries: [phoneRow(DAY, 8, 8, { isWithdrawn: true })] },
    { serverMissingCount: 0, hours: 0, localHours: 0, pendingCount: 0 },
  ],
  [
    'the same before the server has told all',
    { localEntries: [phoneRow(DAY, 8, 8)], serverComplete: false },
    { serverMissingCount: 0, localHours: 8, serverHours: null, approvedHours: null },
  ],
  [
    'an approved visit without the figures of payroll, which may deduct from it',
    { ...paid, payrollDays: [], serverComplete: false },
    { state: 'worked_unverified', approvedHours: null, serverHours: null },
  ],
  ['a phone that has not been read', { ...paid, localComplete: false }, { localHours: null }],
  [
    'a visit left open since then',
    { localEntries: [phoneRow(DAY, 8, null)] },
    { localHours: null, state: 'worked_unverified' },
  ],
  [
    'a visit that waits',
    { ...paid, localEntries: [phoneRow(DAY, 8, 8, { syncState: 'pending' })] },
    { state: 'worked_unverified', pendingCount: 1, failedCount: 0 },
  ],
  [
    'one of which the server knows nothing yet, which is not to say that it counts 0 hours',
    { localEntries: [phoneRow(DAY, 8, 8, { syncState: 'pending' })] },
    { localHours: 8, serverHours: null },
  ],
  [
    'a visit that failed, and one in review',
    {
      localEntries: [
        phoneRow(DAY, 8, 2, { syncState: 'failed' }),
        phoneRow(DAY, 12, 2, { syncState: 'failed', needsReview: true }),
      ],
    },
    { state: 'pending_review', pendingCount: 2, failedCount: 1, reviewCount: 1 },
  ],
  [
    'a visit that the office settled without taking it over',
    { ...paid, localEntries: [phoneRow(DAY, 7, 9, { syncState: 'resolved_by_review' })] },
    { state: 'approved', pendingCount: 0, serverMissingCount: 0, localHours: 0 },
  ],
  [
    'a replaced entry still answers for its phone row, and counts nowhere',
    {
      serverEntries: [approved, serverEntry(DAY, 7, 9, { payrollStatus: 'shadowed_by_canonical' })],
      localEntries: [phoneRow(DAY, 7, 9, { _id: `server-${DAY}-7`, serverEntryId: `server-${DAY}-7` })],
    },
    { hours: 8, serverHours: 8, serverEntries: [approved], serverMissingCount: 0 },
  ],
])('%s', (_, input, expected) => {
  // `days` begins with the 1st of the month, so index 9 is DAY, and index 14 in the tests below is
  // TODAY.
  expect(build(input).days[9]).toMatchObject(expected);
});

test('today runs on the phone, unless the visit was interrupted', () => {
  const today = (input: Partial<WorkerCalendarInput>) => build(input).days[14];
  const running = { localEntries: [phoneRow(TODAY, 8, null)], serverEntries: [serverEntry(TODAY, 8, null)] };
  // From 08:00 to 10:30 the phone counts 2.5 hours. The server's open entry is summed without
  // `now`, so it has no hours and serverHours is null.
  expect(today(running)).toMatchObject({ state: 'open', localHours: 2.5, serverHours: null });
  const interrupted = phoneRow(TODAY, 8, null, { operationalState: 'interrupted' });
  expect(today({ localEntries: [interrupted] })).toMatchObject({ state: 'worked_unverified', localHours: null });
});

test('an arrival that the office has booked does not run once the phone has seen him leave', () => {
  const booked = serverEntry(TODAY, 8, null);
  // `left` is a duration: the phone's visit from 07:00 ends at 10:00 or at 08:00. Only 10:00 lies
  // after the booked arrival at 08:00 and ends it; a departure at that very moment leaves it open.
  const dayWith = (left: number | null) =>
    build({ serverEntries: [booked], localEntries: [phoneRow(TODAY, 7, left)] }).days.at(14);
  expect([dayWith(3)?.state, dayWith(1)?.state]).toEqual(['worked_unverified', 'open']);
});

test('a clock that was set an hour ahead in mid-visit adds none to it', () => {
  const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-3_600_000);
  const running = phoneRow(TODAY, 8, null, { clockOffsetMs: 0 });
  // The check-in was taken at 08:00 under offset 0. With the offset now at minus one hour, that
  // moment reads 09:00 on the phone's present clock, so at 10:30 the visit has run 1.5 hours, not
  // 2.5.
  expect(build({ localEntries: [running] }).days[14]!.localHours).toBe(1.5);
  offset.mockRestore();
});

test('a night that goes on past midnight runs on the day on which it began, and a forgotten visit does not', () => {
  // The hour may run past 24: 22 + 4 is hour 26 of 14 June, that is 02:18 on the 15th and 4.3
  // hours after the check-in.
  const after = (hours: number) => {
    const { days } = build({
      now: romaniaWallTimeToInstant('2026-06-14', 22 + hours, 18),
      localEntries: [phoneRow('2026-06-14', 22, null)],
    });
    return days.slice(13, 15).map(({ state, localHours }) => [state, localHours]);
  };
  expect(after(4)).toEqual([
    ['open', 4.3],
    ['free', null],
  ]);
  // Here it is 15:18 on the 15th. After 17.3 hours the open row no longer passes for a running
  // shift, so its hours are unknown.
  expect(after(17)[0]).toEqual(['worked_unverified', null]);
});

// A month without an approved figure totals null, not 0. Entries that lack such a figure, or a
// server list not read to its end, make the total partial: 7.5 is still given, but flagged. A
// phone row that the office has settled is not pending and raises no flag.
test.each<[string, Partial<WorkerCalendarInput>, number | null, boolean]>([
  ['empty', {}, null, false],
  ['approved', paid, 7.5, false],
  ['without payroll', { serverEntries: [approved] }, null, true],
  ['with pages left', { ...paid, serverComplete: false }, 7.5, true],
  [
    'settled by the office',
    { ...paid, localEntries: [phoneRow(DAY, 8, 8, { syncState: 'resolved_by_review' })] },
    7.5,
    false,
  ],
])('the total of a month that is %s', (_, input, approvedTotal, approvedPartial) => {
  expect(build(input)).toMatchObject({ approvedTotal, approvedPartial });
});
