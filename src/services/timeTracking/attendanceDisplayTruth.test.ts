/*
 * Feeds made-up ledger rows, core projections, office entries and server totals into the
 * derivation of the worker's attendance display, and checks what comes out. Small builders make a
 * plausible default visit, and each case changes only what it is about. Nearly everything hangs on
 * one fixed moment, so hours can be worked out by hand from offsets to it. The tables cover which
 * source wins, how hours add up, Romania's midnight, changed phone clocks and night shifts. The
 * last tests call the filter for the core's open visit directly.
 */
import type { AttendanceCoreUiProjection, NativeActiveSession } from '#platform/attendanceCore';
import type { AttendanceHistoryRow, OpenCanonicalSession } from '@/database/offlineV2';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import {
  type AttendanceDisplayInput,
  deriveAttendanceDisplayTruth,
  type LocalAttendanceDisplaySnapshot,
  resolveNativeProjectionDisplaySession,
} from './attendanceDisplayTruth';

const HOUR = 3_600_000;
/** Three in the afternoon in Romania. */
const NOW = Date.parse('2026-06-15T12:00:00Z');
/**
 * The ledger's records count only if both ids equal those that truth() passes in. A case makes a
 * record somebody else's by overriding one of them.
 */
const OWNER = { companyId: 'firma', workerId: 'ana' };

/**
 * By default a closed visit of 6 hours, from 07:00 to 13:00 in Romania on the day of NOW. The
 * changes are spread last, so they also replace the derived fields.
 */
function row(id: string, changes: Partial<AttendanceHistoryRow> = {}): AttendanceHistoryRow {
  // Read before the object is built because date and checkOut follow from it. With NOW - 30 * HOUR
  // the row moves to 2026-06-14 without the case having to say so.
  const checkIn = changes.checkIn ?? NOW - 8 * HOUR;
  // Only 'active' empties the departure and the hours. An 'interrupted' row keeps both unless a
  // case clears them, and it is its state that keeps it out of the closed hours.
  const isOpen = changes.operationalState === 'active';
  return {
    ...OWNER,
    _id: id,
    localEntryId: id,
    _isCanonicalLocal: true,
    projectId: 'bloc',
    date: toRomaniaDateKey(checkIn),
    checkIn,
    checkOut: isOpen ? null : checkIn + 6 * HOUR,
    hoursWorked: isOpen ? null : 6,
    operationalState: 'closed',
    ...changes,
  } as AttendanceHistoryRow;
}

/** Of which this phone knows nothing itself. */
const openAtOffice = (checkIn: number) => ({
  ...row('a', { checkIn, operationalState: 'active' }),
  localEntryId: undefined,
});

/**
 * A visit running for 2 hours at NOW. Its entryId 'open' is what ties it to a row('open'): the
 * ledger looks the row up by that id, and a row that has ended overrules this entry. No clock
 * offset is set, so it counts as unknown unless a case gives one.
 */
function openEntry(changes: Partial<OpenCanonicalSession> = {}): OpenCanonicalSession {
  return {
    ...OWNER,
    entryId: 'open',
    sessionId: 'session',
    projectId: 'bloc',
    projectName: 'Bloc',
    checkInTs: NOW - 2 * HOUR,
    checkOutTs: null,
    operationalState: 'active',
    ...changes,
  } as OpenCanonicalSession;
}

function ledger(changes: Partial<LocalAttendanceDisplaySnapshot> = {}): LocalAttendanceDisplaySnapshot {
  // The first row stands in for the latest entry, so cases list their rows newest first.
  const { rows = [], latestEntry = rows[0] ?? null } = changes;
  // The two fields with defaults come after the spread, so that an undefined value in the changes
  // cannot replace them.
  return { readState: 'ready', activeEntry: null, coverage: 'complete', ...changes, rows, latestEntry };
}

/**
 * Passing null means that the core has no visit, while an empty object means a visit without any
 * entry id, which can then be matched only by its place and time. That time is the same 2 hours
 * before NOW as in openEntry().
 */
function core(session: Partial<NativeActiveSession> | null, changes: Partial<AttendanceCoreUiProjection> = {}) {
  const visit = { ...OWNER, projectId: 'bloc', projectName: 'Bloc', checkInTs: NOW - 2 * HOUR };
  return { activeSession: session && { ...visit, ...session }, ...changes };
}

function truth(input: AttendanceDisplayInput) {
  const owner = { currentCompanyId: OWNER.companyId, currentWorkerId: OWNER.workerId };
  // The input comes last so that a case can set its own moment, as those about midnight and night
  // shifts do.
  return deriveAttendanceDisplayTruth({ now: NOW, ...owner, ...input });
}

type Expected = Partial<ReturnType<typeof truth>>;
const pendingCheckIn = { siteId: 'bloc' };
const pendingCheckOut = { siteId: 'bloc' };
/**
 * Seven lies between the 6 hours of a default row and the 8 that it makes with the open entry. A
 * result of 7 would mean that the server's total had won, and 9 that its extra hour had been added
 * on top of the running visit.
 */
const served = { todayHours: 7 };

// Each case gives a name, the input and only those fields that matter to it. Sums follow from the
// builders: a default row and the open entry make 6 + 2 = 8, and with the row corrected by the
// office to 4 hours they make 4 + 2 = 6. Where the office has the arrival at NOW - 5 * HOUR, 5
// hours count although the phone recorded 2. An open visit that began 23 hours ago stays open but
// adds nothing.
test.each<[string, AttendanceDisplayInput, Expected]>([
  [
    'nothing is said before the ledger was read, whatever the others say',
    {
      canonical: ledger({ readState: 'loading', rows: [row('a')], activeEntry: openEntry() }),
      nativeProjection: core({}, { pendingCheckIn, pendingCheckOut }),
      server: served,
    },
    {
      source: 'server',
      activeSession: null,
      isCheckedIn: false,
      todayHours: 0,
      hoursCompleteness: 'partial',
      pendingCheckIn: null,
      pendingCheckOut: null,
    },
  ],
  [
    'a running visit adds to the closed ones, and not to the higher figure of the server',
    { canonical: ledger({ rows: [row('a')], activeEntry: openEntry() }), server: served },
    {
      source: 'local',
      isCheckedIn: true,
      todayHours: 8,
      workedFrom: NOW - 8 * HOUR,
      workedUntil: null,
      hasEarlierVisits: true,
      hoursCompleteness: 'complete',
    },
  ],
  [
    'who forgot to leave the day before can still do so, and nothing counts on through the night',
    { canonical: ledger({ activeEntry: openEntry({ checkInTs: NOW - 23 * HOUR }) }) },
    { isCheckedIn: true, runningSince: null, dayKey: '2026-06-15', todayHours: 0, unknownDepartureToday: true },
  ],
  [
    'a visit that the ledger has closed is over, also while the core still shows it',
    {
      canonical: ledger({ rows: [row('open')], activeEntry: openEntry() }),
      nativeProjection: core({ offlineV2EntryId: 'open' }),
    },
    { source: 'none', isCheckedIn: false, todayHours: 6, workedFrom: NOW - 8 * HOUR, workedUntil: NOW - 2 * HOUR },
  ],
  [
    'the core is the first to know of a new visit',
    {
      canonical: ledger({ rows: [row('a')] }),
      nativeProjection: core({ localEntryId: 'new' }, { pendingCheckIn, pendingCheckOut }),
    },
    { source: 'native', isCheckedIn: true, todayHours: 8, pendingCheckIn: null, pendingCheckOut },
  ],
  [
    'a visit without ids is told by its place and time',
    {
      canonical: ledger({ rows: [row('a', { checkIn: NOW - 2 * HOUR, hoursWorked: 1 })] }),
      nativeProjection: core({}),
    },
    { isCheckedIn: false, todayHours: 1 },
  ],
  [
    'a stale projection counts for nothing',
    { canonical: ledger(), nativeProjection: core({}, { pendingCheckIn }), nativeProjectionStale: true },
    { source: 'none', isCheckedIn: false, pendingCheckIn: null },
  ],
  [
    'nor does one of a phone without a core',
    { nativeProjection: core({}, { pendingCheckIn, blockingReasonCode: 'attendance_core_unavailable' }) },
    { source: 'none', isCheckedIn: false, pendingCheckIn: null },
  ],
  [
    'an arrival that is being decided shows while nobody is checked in',
    { canonical: ledger(), nativeProjection: core(null, { pendingCheckIn }) },
    { isCheckedIn: false, pendingCheckIn },
  ],
  [
    'an interrupted visit leaves the hours open, and the server does not fill them',
    {
      canonical: ledger({ rows: [row('a'), row('b', { operationalState: 'interrupted', hoursWorked: 3 })] }),
      server: served,
    },
    { todayHours: 6, hoursCompleteness: 'partial', unknownDepartureToday: true },
  ],
  [
    'who came by the kiosk is at work, whatever his phone knows of other days',
    {
      canonical: ledger({ rows: [row('b', { checkIn: NOW - 30 * HOUR })] }),
      entries: [openAtOffice(NOW - 2 * HOUR)],
    },
    { isCheckedIn: true, todayHours: 2, workedFrom: NOW - 2 * HOUR, hasEarlierVisits: false },
  ],
  [
    'all day long, as in every list',
    {
      now: NOW + 8 * HOUR,
      canonical: ledger(),
      entries: [openAtOffice(NOW - 9 * HOUR)],
    },
    { todayHours: 17, runningSince: NOW - 9 * HOUR },
  ],
  [
    'who has just left is not, though a row of the phone was read before that',
    { canonical: ledger({ rows: [row('a', { operationalState: 'active' })] }) },
    { isCheckedIn: false, isForgotten: false },
  ],
  [
    'one that he forgot to end there the day before adds no hours, and he can come to work on a new phone',
    {
      canonical: ledger(),
      entries: [openAtOffice(NOW - 30 * HOUR)],
    },
    { isCheckedIn: false, isForgotten: true, todayHours: 0, runningSince: null },
  ],
  [
    'nor does he read of it once he has come again',
    {
      canonical: ledger(),
      entries: [row('b'), openAtOffice(NOW - 30 * HOUR)],
    },
    { isCheckedIn: false, isForgotten: false, todayHours: 6 },
  ],
  [
    'what the office has corrected downwards counts, and not what the phone had recorded',
    {
      canonical: ledger({ rows: [row('a')] }),
      entries: [{ ...row('a'), date: NOW, hoursWorked: 4 }],
      server: { todayHours: 4 },
    },
    { todayHours: 4 },
  ],
  [
    'who has left without a proof is told at once that a person decides',
    { canonical: ledger({ rows: [row('a', { needsReview: true })] }) },
    { isInReview: true },
  ],
  [
    'so is he of hours that the office alone holds back',
    { canonical: ledger(), entries: [{ ...row('a'), payrollStatus: 'blocked_review' }] },
    { isInReview: true },
  ],
  [
    'and of a departure that the office has yet to take over, though it has approved other hours',
    {
      canonical: ledger(),
      entries: [{ ...row('a'), _phoneObservation: row('a', { needsReview: true, _isLocal: true }) }],
    },
    { isInReview: true },
  ],
  [
    'of what the office has decided, and of another day, he is not',
    {
      canonical: ledger(),
      entries: [
        { ...row('a'), payrollStatus: 'approved', _phoneObservation: row('a', { needsReview: true }) },
        row('b', { needsReview: true, checkIn: NOW - 30 * HOUR }),
      ],
    },
    { isInReview: false },
  ],
  [
    'a running visit adds to the corrected ones',
    {
      canonical: ledger({ rows: [row('a')], activeEntry: openEntry() }),
      entries: [row('open', { operationalState: 'active' }), { ...row('a'), hoursWorked: 4 }],
    },
    { todayHours: 6 },
  ],
  [
    'a running visit counts from the arrival that the office has corrected, as "Ore" lists it',
    {
      canonical: ledger({ activeEntry: openEntry() }),
      entries: [
        {
          ...row('open', { operationalState: 'active', checkIn: NOW - HOUR }),
          _isCanonicalLocal: undefined,
          date: NOW,
          _phoneObservation: row('open'),
        },
      ],
    },
    { todayHours: 1, runningSince: NOW - HOUR, workedFrom: NOW - HOUR },
  ],
  [
    'and from an earlier one that the office knows from somebody else',
    {
      canonical: ledger({ activeEntry: openEntry({ clockOffsetMs: HOUR }) }),
      entries: [
        {
          ...row('open', { operationalState: 'active', checkIn: NOW - 5 * HOUR }),
          _isCanonicalLocal: undefined,
        },
      ],
    },
    { todayHours: 5, runningSince: NOW - 5 * HOUR, workedFrom: NOW - 5 * HOUR },
  ],
  [
    'another worker of the same phone is nobody',
    {
      canonical: ledger({ rows: [row('a', { workerId: 'ion' })], activeEntry: openEntry({ workerId: 'ion' }) }),
      nativeProjection: core({ workerId: 'ion' }),
    },
    { source: 'none', isCheckedIn: false, todayHours: 0 },
  ],
  [
    'without a ledger the held session counts',
    {
      localActiveSession: {
        workerId: 'ana',
        projectId: 'bloc',
        projectName: 'Bloc',
        checkInTime: NOW - HOUR,
        date: '2026-06-15',
      },
    },
    { source: 'local', isCheckedIn: true, todayHours: 1 },
  ],
  [
    'a phone whose clock went back shows no negative hours',
    { canonical: ledger({ activeEntry: openEntry({ checkInTs: NOW + HOUR }) }) },
    { isCheckedIn: true, todayHours: 0 },
  ],
])('%s', (_name, input, expected) => {
  // Fields that a case leaves out are not compared, so a change in one of them goes unnoticed here
  // unless some case names it.
  expect(truth(input)).toMatchObject(expected);
});

// Each pair of times lies a minute before and a minute after midnight in Romania. That is 21:00
// UTC in June and in October, when summer time still holds, but 22:00 UTC in March, because the
// clocks go forward only later that night.
test.each([
  ['an ordinary night', '2026-06-15T20:59:00Z', '2026-06-15T21:01:00Z', '2026-06-16'],
  ['the night in which an hour is skipped', '2026-03-28T21:59:00Z', '2026-03-28T22:01:00Z', '2026-03-29'],
  ['the night in which an hour comes twice', '2026-10-24T20:59:00Z', '2026-10-24T21:01:00Z', '2026-10-25'],
])('%s: hours are counted in real time, and a new day begins at midnight in Romania', (_name, evening, night, day) => {
  const [before, after] = [Date.parse(evening), Date.parse(night)];
  // It ends an hour before the first of the two moments, and so still within the old day.
  const closed = ledger({ rows: [row('a', { checkIn: before - 7 * HOUR })] });
  expect(truth({ now: before, canonical: closed }).todayHours).toBe(6);
  // Two minutes later the same visit belongs to the day before, and the new day starts at 0.
  expect(truth({ now: after, canonical: closed }).todayHours).toBe(0);

  const running = ledger({ activeEntry: openEntry({ checkInTs: after }) });
  // The 8 hours run across the change of the clocks. In March the wall clock goes from 00:01 to
  // 09:01, in October from 00:01 to 07:01, and both must still give 8.
  const shown = truth({ now: after + 8 * HOUR, canonical: running });
  expect(shown).toMatchObject({ todayHours: 8, activeSession: { date: day } });
});

test('a clock that is set in mid-visit adds no hour to it, and takes none', () => {
  const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs');
  // Shows the hours of a visit begun 2 hours before NOW by the phone's clock, given the clock's
  // offset at the arrival and the offset now. The spy is set before each derivation, so the calls
  // do not affect one another.
  const hours = (offsetThen: number | undefined, offsetNow: number | null) => {
    offset.mockReturnValue(offsetNow);
    const shown = truth({ canonical: ledger({ activeEntry: openEntry({ clockOffsetMs: offsetThen }) }) });
    // Beside them stands since when.
    expect(shown.workedFrom).toBe(NOW - shown.todayHours * HOUR);
    return shown.todayHours;
  };
  // The hours shift by the offset now less the offset then: 2 - 1 = 1 in the first call and 2 + 1
  // = 3 in the second. In the third the two differ by only 5 seconds, which leaves the 2 hours as
  // they are.
  expect([hours(0, -HOUR), hours(-HOUR, 0), hours(HOUR, HOUR + 5000)]).toEqual([1, 3, 2]);
  // Nobody knows how far it was off.
  expect([hours(undefined, HOUR), hours(HOUR, null)]).toEqual([2, 2]);
  // After a restart without a network only the core knows.
  const kept = jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(-HOUR);
  // The current offset is null, so the likely one stands in for it and gives the same 1 hour as a
  // known offset of -HOUR did above.
  expect(hours(0, null)).toBe(1);
  kept.mockRestore();
  // An arrival known only from the office counts as taken with an offset of 0. With the phone now
  // at -HOUR it moves from NOW - 2 * HOUR to NOW - HOUR, which leaves 1 hour.
  const served = openAtOffice(NOW - 2 * HOUR);
  offset.mockReturnValue(-HOUR);
  const told = { canonical: ledger(), entries: [served] };
  expect(truth(told).todayHours).toBe(1);
  // Restored last, since every derivation in this test reads the spied offset.
  offset.mockRestore();
});

describe('a night shift counts for the day on which it began', () => {
  const [SUNDAY, MONDAY] = ['2026-06-14', '2026-06-15'];
  // Ten in the evening on Sunday in Romania, so midnight is at(2) and the following one at(26).
  const TEN = Date.parse('2026-06-14T19:00:00Z');
  const at = (hours: number) => TEN + hours * HOUR;
  // Departure and hours are set together, because row() does not work out the hours from a given
  // departure and would leave its default 6.
  const night = row('night', { checkIn: TEN, checkOut: at(8), hoursWorked: 8 });
  const next = row('next', { checkIn: at(12), checkOut: at(13), hoursWorked: 1 });
  // This row and the next are one night with a break from 01:00 to 02:00. The second part begins
  // on Monday by the calendar, yet the shift as a whole, 3 + 4 = 7 hours, counts for Sunday.
  const beforeErrand = row('before', { checkIn: TEN, checkOut: at(3), hoursWorked: 3 });
  const afterErrand = row('after', { checkIn: at(4), checkOut: at(8), hoursWorked: 4 });
  const forgotten = row('night', { checkIn: TEN, checkOut: null, hoursWorked: null, operationalState: 'interrupted' });

  // The number is how many hours after TEN the screen is looked at. At 31 it is 05:00 on Tuesday
  // and the visit begun at at(24) has lasted 7 hours, which is all that the shift shows. The
  // running day says 11, because lists go by the date of each visit and add the 4 hours after the
  // break to Monday. At 27 it is 01:00 on Tuesday, and Sunday's night is no longer shown.
  test.each<[string, number, Partial<LocalAttendanceDisplaySnapshot>, AttendanceDisplayInput['server'], Expected]>([
    ['while it lasts', 4, { activeEntry: openEntry({ checkInTs: TEN }) }, null, { dayKey: SUNDAY, todayHours: 4 }],
    ['when it has ended', 9, { rows: [night] }, null, { dayKey: SUNDAY, todayHours: 8, workedUntil: at(8) }],
    ['until there is another shift', 14, { rows: [next, night] }, null, { dayKey: MONDAY, todayHours: 1 }],
    [
      'or another one has begun',
      13,
      { rows: [night], activeEntry: openEntry({ checkInTs: at(12) }) },
      null,
      { dayKey: MONDAY, todayHours: 1 },
    ],
    ['or the server knows of one', 14, { rows: [night] }, { todayHours: 1 }, { dayKey: MONDAY, todayHours: 1 }],
    [
      'also after an hour outside after midnight',
      5,
      { rows: [beforeErrand], activeEntry: openEntry({ checkInTs: at(4) }) },
      null,
      { dayKey: SUNDAY, todayHours: 4, workedFrom: TEN, runningDay: { dayKey: MONDAY, hours: 1 } },
    ],
    [
      'and when he has gone home after it, whatever the office counts for the second day',
      9,
      { rows: [afterErrand, beforeErrand] },
      { todayHours: 4 },
      { dayKey: SUNDAY, todayHours: 7, workedUntil: at(8), runningDay: null },
    ],
    [
      'so that the next night has no hours of it',
      31,
      { rows: [afterErrand, beforeErrand], activeEntry: openEntry({ checkInTs: at(24) }) },
      null,
      { dayKey: MONDAY, todayHours: 7, runningDay: { dayKey: MONDAY, hours: 11 } },
    ],
    [
      'nor before midnight, when the office tells of them',
      25,
      { rows: [afterErrand, beforeErrand], activeEntry: openEntry({ checkInTs: at(24) }) },
      { todayHours: 4 },
      { dayKey: MONDAY, todayHours: 1, hasEarlierVisits: false },
    ],
    [
      'of a night without an end he reads that it has none, as by day',
      17,
      { rows: [forgotten] },
      null,
      { dayKey: SUNDAY, unknownDepartureToday: true },
    ],
    [
      'nor does one go on that he is said to have ended as he came anew',
      34,
      {
        rows: [row('doubt', { checkIn: at(18), checkOut: at(33), operationalState: 'interrupted' })],
        activeEntry: openEntry({ checkInTs: at(33) }),
      },
      null,
      { dayKey: '2026-06-16', todayHours: 1 },
    ],
    ['and until the next midnight', 27, { rows: [night] }, null, { dayKey: '2026-06-16', todayHours: 0 }],
  ])('%s', (_name, hours, snapshot, server, expected) => {
    expect(truth({ now: at(hours), canonical: ledger(snapshot), server })).toMatchObject(expected);
  });
});

// Each case changes one thing in a visit that would otherwise be shown. A missing company is let
// through, since companies are compared only when both are known. A blank project name is trimmed
// away and the site's name takes its place. A beginning that is not a finite number counts as
// none, and without one the visit is dropped.
test.each<[string, Partial<NativeActiveSession>, boolean]>([
  ['one without a company', { companyId: null }, true],
  ['one that names only its site', { projectName: ' ', siteName: 'Poarta 2' }, true],
  ['one of another company', { companyId: 'alta' }, false],
  ['one that was checked out', { checkOutTs: NOW }, false],
  ['an interrupted one', { operationalState: 'interrupted' }, false],
  ['one that is being closed', { state: 'checkout_committed' }, false],
  ['one that a stop interrupted', { transitionSemantics: 'session_interrupted' }, false],
  ['one without a beginning', { checkInTs: Number.NaN }, false],
  ['one without a place', { projectId: '' }, false],
])('of the core’s visits, %s', (_name, session, isShown) => {
  const { activeSession } = core(session);
  // Both ids are given so that ownership is really compared: without a current worker, the visit's
  // own worker id would be compared with itself.
  const ids = { currentWorkerId: OWNER.workerId, currentCompanyId: OWNER.companyId };
  expect(resolveNativeProjectionDisplaySession({ activeSession, ...ids }) !== null).toBe(isShown);
});

test('a visit of the core belongs to the Romania day on which it began', () => {
  // This is 00:30 on 15 June in Romania, while the date in UTC is still the 14th.
  const checkInTs = Date.parse('2026-06-14T21:30:00Z');
  // The dateKey contradicts the arrival. The expected date shows that the day is worked out from
  // checkInTs and that the core's own key is not used.
  const { activeSession } = core({ checkInTs, dateKey: '2026-06-14' });
  expect(resolveNativeProjectionDisplaySession({ activeSession })?.date).toBe('2026-06-15');
});
