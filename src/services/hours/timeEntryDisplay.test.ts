/*
 * Tests how the server's entries and the phone's rows become one list: which two are the same
 * visit, whose version is shown, and which hours count. Two builders make the same visit for both
 * sides, so a case states just its differences. Several tests pass the merged list on to the code
 * that tells today's hours or whether a shift is running, since these must agree with it. Clock
 * offsets are mocked where a case depends on them.
 */
import type { AttendanceHistoryRow, OpenCanonicalSession } from '@/database/offlineV2';
import { isRunningShift } from '@/services/sessionAuthority/forgottenVisit';
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { shiftDayOf, shiftsOf } from '@/utils/shifts';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { type DisplayTimeEntry, mergeLocalEntries, withDisplayActiveEntry } from './timeEntryDisplay';

/**
 * Nine in the morning in Romania, which is at UTC+3 in June.
 */
const NINE = Date.parse('2026-06-15T06:00:00Z');
const HOUR = 3_600_000;
const OWNER = { companyId: 'firma', workerId: 'ana', projectId: 'bloc' };

// Some tests fix the clock's offset with a spy, which would otherwise reach into the tests after
// them.
afterEach(() => jest.restoreAllMocks());

/** The same visit as `server()`, unless changed. */
function phone(changes: Partial<AttendanceHistoryRow> = {}): AttendanceHistoryRow {
  // The check-out is 8 milliseconds after the check-in, while hoursWorked says 8. A result of 8
  // hours was therefore taken over and not computed from the times.
  return {
    ...OWNER,
    _id: 'e1',
    localEntryId: 'local-1',
    sessionId: 'session-1',
    checkInOperationId: 'op-1',
    date: '2026-06-15',
    checkIn: NINE,
    checkOut: NINE + 8,
    hoursWorked: 8,
    operationalState: 'closed',
    syncState: 'pending',
    _isLocal: true,
    _isCanonicalLocal: true,
    ...changes,
  } as AttendanceHistoryRow;
}

/**
 * Has the same id, owner and times as the phone's row, but no check-in operation id and no state.
 * A case about either adds it.
 */
function server(changes: Partial<DisplayTimeEntry> = {}): DisplayTimeEntry {
  return { ...OWNER, _id: 'e1', checkIn: NINE, checkOut: NINE + 8, hoursWorked: 8, date: NINE, ...changes };
}

/**
 * Both fields must change together, because phone() makes a row that is pending and local.
 */
const synced = { syncState: 'synced', _isLocal: false } as const;
/**
 * Undefined, where the phone's open visit has null. One case below rests on that difference not
 * being a conflict.
 */
const stillOpen = { checkOut: undefined, hoursWorked: undefined };

// The columns are the server's changes, the phone's changes and the fields expected. Where the
// office has corrected the arrival to one hour after nine and the phone has a departure eight
// hours after nine, 8 - 1 = 7 hours are left. A phone two hours ahead says ten hours; its offset
// of -2 brings that back to 8, and the result is 7 again.
test.each<[string, Partial<DisplayTimeEntry>, Partial<AttendanceHistoryRow>, Partial<DisplayTimeEntry>]>([
  [
    'the phone’s version is shown until the server has confirmed it',
    stillOpen,
    {},
    { __local: true, hasConflict: true, hoursWorked: 8 },
  ],
  ['equal versions do not contradict each other', {}, {}, { __local: true, hasConflict: false }],
  [
    'an open visit is the same with and without a word for it',
    stillOpen,
    { checkOut: null, hoursWorked: null, operationalState: 'active' },
    { __local: true, hasConflict: false },
  ],
  [
    'a check-out that the server lost is shown, although it was sent',
    stillOpen,
    synced,
    { __local: false, hasConflict: true, checkOut: NINE + 8 },
  ],
  ['a confirmed visit is the server’s', { hoursWorked: 7.5 }, synced, { hoursWorked: 7.5 }],
  [
    'what a person approved stands, and the phone’s account goes with it',
    { approvedAt: 1, hoursWorked: 7 },
    {},
    { hoursWorked: 7, hasConflict: true, _localTransportState: 'pending', _phoneObservation: phone() },
  ],
  [
    'a phone that is two hours ahead tells of the same hours',
    { approvedAt: 1 },
    { ...synced, checkIn: NINE + 2 * HOUR, checkOut: NINE + 2 * HOUR + 8, clockOffsetMs: -2 * HOUR },
    { hasConflict: false },
  ],
  [
    'so does what a person decided of the phone’s version',
    {},
    { syncState: 'resolved_by_review' },
    { hasConflict: false, _localTransportState: 'resolved_by_review' },
  ],
  [
    'a worker whom the office has checked out is at work until he leaves',
    { approvedAt: 1, hoursWorked: 7 },
    { ...synced, checkOut: null, hoursWorked: null, operationalState: 'active' },
    { checkOut: null, hoursWorked: null, operationalState: 'active', hasConflict: true },
  ],
  [
    'a worker who has left offline has his hours, from the arrival that the office has corrected',
    { ...stillOpen, checkIn: NINE + HOUR, sourceCorrectionRevision: 1 },
    { checkOut: NINE + 8 * HOUR },
    { checkIn: NINE + HOUR, checkOut: NINE + 8 * HOUR, hoursWorked: 7, __local: true },
  ],
  [
    'so has one whose phone was two hours ahead',
    { ...stillOpen, checkIn: NINE + HOUR, sourceCorrectionRevision: 1 },
    { checkIn: NINE + 2 * HOUR, checkOut: NINE + 10 * HOUR, clockOffsetMs: -2 * HOUR },
    { checkIn: NINE + HOUR, checkOut: NINE + 8 * HOUR, hoursWorked: 7, __local: true },
  ],
  ['protected notes protect nothing else', { humanProtectedFields: ['notes'] }, {}, { __local: true }],
  ['a protected time does', { humanProtectedFields: ['notes', 'checkIn'] }, {}, { _localTransportState: 'pending' }],
])('%s', (_name, onServer, onPhone, expected) => {
  // One row must come out of the two, whichever side wins.
  const rows = mergeLocalEntries([server(onServer)], [phone(onPhone)]);
  expect(rows).toHaveLength(1);
  // Looks at the named fields alone, so a case says nothing about flags that it does not list.
  expect(rows[0]).toMatchObject({ _id: 'e1', ...expected });
});

// Three ways in which an entry can say that its arrival is the office's: a correction revision, a
// manual entry meant as a correction, and a protected checkIn.
test.each([
  { sourceCorrectionRevision: 1 },
  { manualEntryPolicy: { intent: 'correction' } },
  { humanProtectedFields: ['checkIn'] },
])(
  'a running visit counts from the arrival that the list shows, however the office tells that it is its own: %j',
  (told) => {
    const running = { checkOut: null, hoursWorked: null, operationalState: 'active' } as const;
    const visit = phone(running);
    const entries = mergeLocalEntries([server({ ...running, checkIn: NINE + HOUR, ...told })], [visit]);
    // The open session keeps the phone's arrival at nine, while the server's entry says ten.
    // Counting from the session would make the clock on the home screen an hour longer than the
    // list.
    const open = { ...visit, entryId: visit.localEntryId, checkInTs: NINE, checkOutTs: null } as object;
    const { runningSince } = deriveAttendanceDisplayTruth({
      now: NINE + 3 * HOUR,
      currentCompanyId: OWNER.companyId,
      currentWorkerId: OWNER.workerId,
      canonical: { latestEntry: visit, activeEntry: open as OpenCanonicalSession, rows: [visit], coverage: 'complete' },
      entries: entries as [],
    });
    // Compares the list and the running counter in one go, so neither can be right alone.
    expect([entries[0]!.checkIn, runningSince]).toEqual([NINE + HOUR, NINE + HOUR]);
  },
);

// What is off by more than half a day goes out as it is.
test.each([
  { ahead: 5, sentAhead: 0, isKnown: false },
  { ahead: -5, sentAhead: 0, isKnown: false },
  { ahead: 24, sentAhead: 24, isKnown: true },
  { ahead: -24, sentAhead: -24, isKnown: true },
  { ahead: -24, sentAhead: -24, isKnown: true, sent: synced },
])(
  'a running visit whose arrival the office has as it was told runs, with the hours of the phone’s clock: %j',
  ({ ahead, sentAhead, isKnown, sent = { syncState: 'resolved_by_review' } }) => {
    // An offset is what must be added to the phone's time: a clock 24 hours ahead has -24. Null
    // means that no offset is known, as in the two cases of 5 hours.
    jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(isKnown ? -ahead * HOUR : null);
    const checkIn = NINE + ahead * HOUR;
    const running = { checkOut: null, hoursWorked: null, operationalState: 'active' } as const;
    const visit = phone({ ...running, checkIn, clockOffsetMs: -ahead * HOUR, ...sent });
    // The office's arrival is nine in the cases of 5 hours, and a full day off, like the phone's,
    // in those of 24.
    const entries = mergeLocalEntries([server({ ...running, checkIn: NINE + sentAhead * HOUR })], [visit]);
    // This is the phone's clock, two hours after its own check-in. At 5 hours ahead the office's
    // arrival lies 7 hours back, and at 5 behind it is still 3 hours to come, so the expected 2
    // can come just from the phone's arrival.
    const now = checkIn + 2 * HOUR;
    const open = { ...visit, entryId: visit.localEntryId, checkInTs: checkIn, checkOutTs: null } as object;
    const { todayHours } = deriveAttendanceDisplayTruth({
      now,
      currentCompanyId: OWNER.companyId,
      currentWorkerId: OWNER.workerId,
      canonical: { latestEntry: visit, activeEntry: open as OpenCanonicalSession, rows: [visit], coverage: 'complete' },
      entries: entries as [],
    });
    expect([todayHours, isRunningShift(entries[0]!, now)]).toEqual([2, true]);
  },
);

/**
 * Writes a row as its id, with a mark if its hours are left out of the totals, so one list of
 * strings shows order, identity and counting.
 */
const ids = (rows: DisplayTimeEntry[]) =>
  rows.map(({ _id, hoursExcludedFromTotals }) => `${_id}${hoursExcludedFromTotals ? ' not counted' : ''}`);

// Decides which rows are one visit. A shared operation id joins them even if their ids differ; two
// different operation ids keep them apart, and both count. Where neither is proven, both rows are
// listed and neither is counted, so that no hours are paid twice. In the case of one entry and two
// phone rows, 'e1' appears twice because one phone row bears that id as well.
test.each<[string, DisplayTimeEntry[], object[], string[]]>([
  [
    'the check-in operation joins a visit that has no server id yet',
    [server({ checkInOperationId: 'op-1' })],
    [phone({ _id: 'local-1' })],
    ['e1'],
  ],
  [
    'so do its ids on the phone',
    [server({ mobileSegmentId: 'local-1', mobileSessionId: 'session-1' })],
    [phone({ _id: 'local-1' })],
    ['e1'],
  ],
  [
    'two that could be one are not counted',
    [server()],
    [phone({ _id: 'local-1', checkInOperationId: 'op-2' })],
    ['local-1 not counted', 'e1 not counted'],
  ],
  [
    'unless something proves that they are two',
    [server({ checkInOperationId: 'op-1' })],
    [phone({ _id: 'local-1', checkInOperationId: 'op-2' })],
    ['local-1', 'e1'],
  ],
  [
    'one entry of the server and two of the phone are left apart',
    [server({ checkInOperationId: 'op-2' })],
    [phone({ checkInOperationId: 'op-2' }), phone({ _id: 'x', checkInOperationId: 'op-2', localEntryId: 'local-2' })],
    ['e1 not counted', 'x not counted', 'e1 not counted'],
  ],
  [
    'an entry that covers two visits has the hours of both',
    [server({ checkInOperationId: 'kiosk', checkOut: NINE + 8 * HOUR })],
    [
      phone({ ...synced, checkOut: NINE + 2 * HOUR }),
      phone({
        ...synced,
        ...{ checkInOperationId: 'op-2', localEntryId: 'local-2', sessionId: 'session-2' },
        ...{ checkIn: NINE + 3 * HOUR, checkOut: NINE + 8 * HOUR },
      }),
    ],
    ['e1'],
  ],
  [
    'all parts count of a visit that the office has divided',
    [
      server({ checkInOperationId: 'op-1', _id: 'morning' }),
      server({ checkInOperationId: 'op-1', checkIn: NINE + HOUR }),
    ],
    [phone(synced)],
    ['e1', 'morning'],
  ],
  [
    'another worker’s visit is another visit',
    [server({ workerId: 'ion', checkIn: NINE + 1 })],
    [phone()],
    ['e1', 'e1'],
  ],
  [
    'older rows of the phone are added once, and the newest visit comes first',
    [server()],
    [
      { _id: 'e1', _isLocal: true, checkIn: NINE },
      { _id: 'old', _isLocal: true, checkIn: NINE - 1 },
      { _id: 'sent', _isLocal: false, checkIn: NINE },
      phone({ _id: 'new', localEntryId: 'new', checkIn: NINE + 1, checkInOperationId: 'op-3' }),
    ],
    ['new', 'e1', 'old'],
  ],
])('%s', (_name, onServer, onPhone, expected) => {
  // The order is part of the check: later arrivals come first.
  expect(ids(mergeLocalEntries(onServer, onPhone))).toEqual(expected);
});

test('a visit begun on another phone is listed and counted once', () => {
  // None of these ids is known to this phone; the entry id 'e1' is what the two sides have in
  // common.
  const begunThere = { checkInOperationId: 'op-9', mobileSegmentId: 'local-9', mobileSessionId: 'session-9' };
  expect(ids(mergeLocalEntries([server(begunThere)], [phone(synced)]))).toEqual(['e1']);
  const running = { checkOut: null, hoursWorked: null, operationalState: 'active' } as const;
  const rows = mergeLocalEntries([server({ ...begunThere, ...running })], [phone({ ...synced, ...running })]);
  const session = { workerId: 'ana', projectId: 'bloc', projectName: 'Bloc', checkInTime: NINE, date: '2026-06-15' };
  // The session names the phone's 'local-1' and the server's entry names 'local-9'. The merged row
  // must still be recognised as the open visit, or the list would get a second one at its head.
  expect(ids(withDisplayActiveEntry(rows, { ...session, offlineV2EntryId: 'local-1' }))).toEqual(['e1']);
});

test('what the phone recorded beside the kiosk is not counted twice while it waits for a decision', () => {
  const atKiosk = server({ checkInOperationId: 'op-9', checkOut: NINE + 8 * HOUR });
  // A visit of four hours at the same site that begins the given time after the kiosk's and waits
  // for a decision.
  const beside = (from: number) =>
    phone({ _id: 'own', checkIn: NINE + from, checkOut: NINE + from + 4 * HOUR, needsReview: true });
  const merged = (visit: object, onServer = atKiosk) => ids(mergeLocalEntries([onServer], [visit]));
  // Begins 20 seconds after the kiosk's visit of eight hours and lies wholly within it, so its
  // hours are left out.
  expect(merged(beside(20_000))).toEqual(['own not counted', 'e1']);
  // Shares just the last 20 seconds with the kiosk's visit, which is too little to make them one.
  // Both count.
  expect(merged(beside(8 * HOUR - 20_000))).toEqual(['own', 'e1']);
  // The kiosk's visit has no end here, yet it does not swallow one that begins a day later.
  expect(merged(beside(24 * HOUR), { ...atKiosk, checkOut: null })).toEqual(['own', 'e1']);
});

// After a review, the server's id tells the outcome: without one the visit was refused and has no
// hours, with one it was taken over and keeps its 8.
test.each<[string, Partial<AttendanceHistoryRow>, number | null]>([
  ['a visit that the office has withdrawn', { ...synced, serverEntryId: 'e1', isWithdrawn: true }, null],
  ['one that it has refused after a review', { syncState: 'resolved_by_review', serverEntryId: null }, null],
  ['one that it has taken over, but not listed yet', { syncState: 'resolved_by_review', serverEntryId: 'e1' }, 8],
  ['one that waits to be sent', { serverEntryId: null }, 8],
])('%s stays in the list, with the hours that count', (_name, onPhone, hoursWorked) => {
  // The server lists nothing here, so the row and its verdict come from the phone alone.
  const [row] = mergeLocalEntries([], [phone(onPhone)]);
  // Hours of null and the refused mark must go together; one without the other fails.
  expect([row!.hoursWorked, row!.isRefused ?? false]).toEqual([hoursWorked, hoursWorked === null]);
});

// The first case has no entry of the server, the second one that is blocked for review, the third
// one that a person has approved.
test.each([
  ['on the phone', [], { needsReview: true }, 'interrupted'],
  ['at the office, too', [{ payrollStatus: 'blocked_review' }], synced, 'interrupted'],
  ['until a person has decided', [{ payrollStatus: 'approved', approvedAt: 1 }], synced, 'closed'],
])('nobody knows when he left whose forgotten visit was ended the next morning: %s', (_, onServer, onPhone, state) => {
  // Nine in the morning plus 22 hours is seven the next morning. Both sides call the visit closed,
  // and still it must be shown as interrupted until someone approves it.
  const visit = { checkOut: NINE + 22 * HOUR, hoursWorked: 22, operationalState: 'closed' } as const;
  const served = onServer.map((told) => server({ ...visit, ...told }));
  const [row] = mergeLocalEntries(served, [phone({ ...visit, ...onPhone })]);
  expect(row!.operationalState).toBe(state);
});

// The numbers are hours after nine: arrival, last sighting, end. In the first case he came at
// 15:30, was last seen at 19:00, and the visit ended at 07:12 the next morning, which is no proof
// of a night's work. The worker who came at 19:00 and was last seen at 19:30 has the same end, but
// for him it closes a night shift.
test.each<[string, number, seen: number, left: number, state: string]>([
  ['the next morning, of a late shift', 6.5, 10, 22.2, 'interrupted'],
  ['in the afternoon, seen last at noon', 0, 3, 8, 'closed'],
  ['in the morning, of a night', 13, 20, 21, 'closed'],
  ['in the morning, of a night in a hall without a signal', 13, 14, 21, 'closed'],
  ['in the morning, of a night of twelve hours', 10, 10.5, 22.2, 'closed'],
  ['after midnight, by a cook in the cellar', 5, 9, 15.5, 'closed'],
  ['at three in the morning, after fourteen hours', 4, 9, 18, 'closed'],
])(
  'hours that nothing proves count until a person decides, unless he was last seen in another shift: ended %s',
  (_, from, seen, left, state) => {
    // The three offsets become instants, and the hours worked below are the plain difference of
    // end and arrival, 15.7 in the first case.
    const [checkIn, lastSeenAt, checkOut] = [from, seen, left].map((hours) => NINE + hours * HOUR);
    const visit = { checkIn, checkOut, lastSeenAt, hoursWorked: left - from, needsReview: true };
    // First the phone's row alone, as before it has been sent.
    const [row] = mergeLocalEntries([], [phone({ ...visit, operationalState: 'closed' } as never)]);
    expect(row!.operationalState).toBe(state);
    const sent = phone({ ...visit, ...synced, operationalState: 'closed' } as never);
    // Then the same visit once the server has it, blocked for review. The verdict must not change
    // by being sent.
    const [known] = mergeLocalEntries(
      [server({ checkIn, checkOut, hoursWorked: left - from, payrollStatus: 'blocked_review' })],
      [sent],
    );
    // The server's entry was built without a state, so a missing one is read as closed.
    expect(known!.operationalState ?? 'closed').toBe(state);
    const shifts = shiftsOf([known!]);
    // A closed visit keeps its end on the day of its arrival, even past midnight. An interrupted
    // one must not draw the next morning into the day before.
    expect(shiftDayOf(checkOut!, shifts) === shiftDayOf(checkIn!, shifts)).toBe(state === 'closed');
  },
);

// The number is the hour after nine at which the office books an arrival. The phone's own visit
// ends eight hours after nine unless the case says otherwise.
test.each<[string, number, object, boolean]>([
  ['at the site to which it has moved him meanwhile', 3, { projectId: 'other' }, false],
  ['after he had gone home', 9, {}, true],
  ['while he is there', 3, { checkOut: null, operationalState: 'active' }, true],
  [
    'before the core gives up the visit that he forgot to end',
    7,
    { checkOut: null, operationalState: 'interrupted', interruptedAt: NINE + 8 * HOUR },
    true,
  ],
])('an arrival that the office books %s', (_name, after, onPhone, isRunning) => {
  // It has its own id and another arrival than the phone's visit, so it stays a row of its own and
  // can be looked up below.
  const booked = server({ _id: 'booked', checkIn: NINE + after * HOUR, checkOut: null, operationalState: 'active' });
  const visit = phone({ checkOut: NINE + 8 * HOUR, ...onPhone });
  const found = mergeLocalEntries([booked], [visit]).find(({ _id }) => _id === 'booked')!;
  // Asked nine hours after nine. An arrival booked at three hours falls within a visit that the
  // worker has since ended, so he is gone; one booked at nine hours comes after that end, so he is
  // at work.
  expect(isRunningShift(found, NINE + 9 * HOUR)).toBe(isRunning);
});

test('an arrival that the office books is held against his latest visit, though the clock was set back before it', () => {
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
  const booked = server({ _id: 'booked', checkIn: NINE + HOUR, checkOut: null, operationalState: 'active' });
  // The raw times, six and seven hours after nine, look later than the other visit. With the
  // offset of -8 they are two hours and one hour before nine, so this is the earlier visit.
  const ahead = { checkIn: NINE + 6 * HOUR, checkOut: NINE + 7 * HOUR, clockOffsetMs: -8 * HOUR };
  const visits = [phone({ checkOut: NINE + 8 * HOUR, clockOffsetMs: 0 }), phone({ _id: 'e0', ...ahead })];
  const found = mergeLocalEntries([booked], visits).find(({ _id }) => _id === 'booked')!;
  // His latest visit ran from nine for eight hours and covers the arrival booked at ten, so he has
  // left. Held against the other, which was over by eight, the arrival would seem to be a new
  // shift.
  expect(isRunningShift(found, NINE + 9 * HOUR)).toBe(false);
});

test('lists that are none, and rows that are none, are empty', () => {
  expect(mergeLocalEntries(undefined, null)).toEqual([]);
  // The null within the list is dropped and its neighbour stays; a string in place of a list adds
  // nothing.
  expect(ids(mergeLocalEntries([null, server()], 'rows'))).toEqual(['e1']);
});

test('an open visit heads the list until some row stands for it', () => {
  const session = { workerId: 'ana', projectId: 'bloc', projectName: 'Bloc', checkInTime: NINE, date: '2026-06-15' };
  const listed = [server({ mobileSegmentId: 'local-1' })];
  // With nothing to add, the very same array comes back and not a copy.
  expect(withDisplayActiveEntry(listed, null)).toBe(listed);
  // The session's local id matches the entry's mobileSegmentId, so the visit is already listed.
  expect(withDisplayActiveEntry(listed, { ...session, localEntryId: 'local-1' })).toBe(listed);
  // The same session without an id matches no row, although worker, site and arrival are equal,
  // and so it gets a row at the head.
  const [first, ...others] = withDisplayActiveEntry(listed, session);
  // The id is made from worker and arrival, so the same open visit has the same id however often
  // the list is built.
  expect(first).toMatchObject({ _id: `local-active-session:ana:${NINE}`, checkIn: NINE, operationalState: 'active' });
  expect(others).toEqual(listed);
  // With a clock that is a day off, the added row must still count as running two hours after its
  // arrival.
  jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(24 * HOUR);
  expect(isRunningShift(first!, NINE + 2 * HOUR)).toBe(true);
});

// Counts how often fields are read instead of measuring time, so the speed of the machine has no
// part in the result.
test('ten times as many visits are about ten times the work to merge', () => {
  const merging = (count: number) => {
    let looks = 0;
    // Reads through the wrapper are counted and passed on unchanged, so merging sees ordinary
    // entries. Copying an entry by spread counts one read for each field.
    const counted = <Entry extends object>(entry: Entry) =>
      new Proxy(entry, {
        get(target, name) {
          looks += 1;
          return Reflect.get(target, name);
        },
      });
    const numbers = Array.from({ length: count }, (_, index) => index);
    // The two sides share just the operation id of each visit, so merging must find the partner by
    // that.
    const onServer = numbers.map((n) => counted(server({ _id: `e${n}`, checkIn: n, checkInOperationId: `op-${n}` })));
    const onPhone = numbers.map((n) =>
      counted(
        phone({ _id: `l${n}`, localEntryId: `l${n}`, sessionId: `s${n}`, checkIn: n, checkInOperationId: `op-${n}` }),
      ),
    );
    // Proves that the pairs were joined. Left apart, there would be twice as many rows.
    expect(mergeLocalEntries(onServer, onPhone)).toHaveLength(count);
    return looks;
  };
  // Ten times the visits cost about 10 times the reads if partners are looked up, and about 100
  // times if each row is held against the whole other side. The limit of 15 leaves room for
  // sorting, which grows a little faster than the list.
  expect(merging(1000)).toBeLessThan(15 * merging(100));
});
