/*
 * Mounts the real hooks of the screens together and checks that they tell the same hours from the
 * same stored data. The phone's ledger, the clock and the server's live queries are replaced,
 * while the database with the copied office entries and the saved home answer are used through
 * their own services. A test first sets the moment, the signed-in worker, the server's answer and
 * the ledger, then mounts the hooks and waits until their figures agree. The sources are
 * deliberately incomplete or at odds with each other, as it is there that screens could differ.
 */
import { renderHook, waitFor } from '@testing-library/react-native';
import { NavigationContext } from 'expo-router/react-navigation';
import type { ContextType, PropsWithChildren } from 'react';
import { clock } from '#platform/clock';
import type { WorkerCalendarFeed } from '@/components/hours/WorkerCalendarServer';
import { findOfflineV2Store, openOfflineV2Database } from '@/database/findLedger';
import { type AttendanceHistoryRow, offlineV2SqliteClient } from '@/database/offlineV2';
import { presentFigure } from '@/screens/calendar/calendarRules';
import { useCalendarMonth } from '@/screens/calendar/useCalendarMonth';
import { useHome } from '@/screens/home/useHome';
import { useLocations } from '@/screens/locations/useLocations';
import { usePontajScreen } from '@/screens/pontaj/state/usePontajScreen';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { formatKnownHours } from '@/services/hours/entryWording';
import { keepHomeDashboard } from '@/services/hours/homeDashboard';
import { pullOfficialAttendanceChanges } from '@/services/hours/officialAttendance';
import { phoneRow, serverEntry } from '@/services/hours/testing';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { BOOTSTRAP_QUERY, type MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { captureSession } from '@/store/signedIn';
import { monthOfDay } from '@/utils/calendarMonth';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { workedHours } from '@/utils/workedHours';
import { useHoursHistory } from './useHoursHistory';

jest.mock('expo-router', () => ({
  useIsFocused: () => true,
  useLocalSearchParams: () => ({}),
  router: { push: jest.fn() },
}));
// Just the finder of the phone's ledger is replaced. The rest of the module stays real, as
// copyOfficialEntries needs openOfflineV2Database to write its rows.
jest.mock('@/database/findLedger', () => ({
  ...jest.requireActual('@/database/findLedger'),
  findOfflineV2Store: jest.fn(),
}));

const TODAY = '2026-06-10';
const AT_SIX = romaniaWallTimeToInstant(TODAY, 18);
const HOUR = 3_600_000;
/**
 * A calendar feed that never gets beyond loading: whatever the calendar tells must come from what
 * the phone keeps.
 */
const NO_FEED: WorkerCalendarFeed = {
  entries: [],
  payroll: [],
  complete: false,
  state: 'loading',
  needsSignIn: false,
  loadingMore: false,
  loadMore: () => undefined,
  retry: () => undefined,
};

let now: number;
/**
 * What the live bootstrap query returns. Left undefined, it is as if the server had not answered,
 * which stands for having no network.
 */
let answer: object | undefined;
/**
 * Stands in for the phone's ledger with the calls that the screens make; a test fills in the
 * visits it needs.
 */
const ledger = {
  listAttendanceHistory: jest.fn(),
  getLatestAttendanceHistoryEntry: jest.fn(),
  getOpenEntryForWorker: jest.fn(),
  listOpenCanonicalSessions: async () => [],
};

// The session store must be ready before signInAs can put a worker into it.
beforeAll(sessionStoreStarted);
// Closes the database client once the last test is done, so that it does not outlive them.
afterAll(() => offlineV2SqliteClient.destroy());
beforeEach(() => {
  // isInFront is declared further down with let. That works because this callback runs after the
  // whole module has been evaluated.
  [now, answer, isInFront] = [AT_SIX, undefined, true];
  jest.spyOn(console, 'log').mockImplementation();
  // Reads now at each call, so a test can move the time after this line has run.
  jest.spyOn(clock, 'now').mockImplementation(() => now);
  // Any query but the bootstrap one stays unanswered, and onUpdate never calls back. An answer
  // must therefore be in place before the hooks are mounted.
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    localQueryResult: () => (name === BOOTSTRAP_QUERY ? answer : undefined) as never,
    onUpdate: () => () => undefined,
  }));
  jest.mocked(findOfflineV2Store).mockReturnValue(ledger as never);
  // By default nobody is at work and there is no latest visit. listAttendanceHistory gets no
  // default, so every test sets its own.
  ledger.getOpenEntryForWorker.mockResolvedValue(null);
  ledger.getLatestAttendanceHistoryEntry.mockResolvedValue(null);
  // Tests about the other worker sign in again, which replaces this one.
  signInAs(BOGDAN);
});
afterEach(() => jest.restoreAllMocks());

/** The phone copies the entries of today as the office has them now. */
async function copyOfficialEntries(entries: ReturnType<typeof serverEntry>[]): Promise<void> {
  const { companyId, workerId } = BOGDAN;
  // The fields that both pages share. Company and worker match the scope of the pull.
  const page = { protocolVersion: 2, companyId, workerId, scope: 'b'.repeat(64), h0: 1, upper: 1 };
  const rows = entries.map((entry) => ({
    kind: 'row',
    entryId: entry._id,
    revision: 1,
    fingerprint: 'c'.repeat(64),
    entry,
  }));
  // The pull takes two steps: without a checkpoint the page is empty and incomplete, and the next
  // one brings the rows and ends it. now is AT_SIX meanwhile, which the first test uses to make
  // the server's answer older or newer than this copy.
  await pullOfficialAttendanceChanges({
    db: (await openOfflineV2Database())!,
    scope: { companyId, workerId },
    isCurrent: () => true,
    queryPage: async (checkpoint) =>
      checkpoint
        ? { ...page, rows, nextCheckpoint: 'end', phase: 'idle', complete: true }
        : { ...page, rows: [], nextCheckpoint: 'start', phase: 'history', complete: false },
  });
}

/**
 * Read by isFocused at call time, so a test can send the screens to the background without
 * mounting them anew.
 */
let isInFront: boolean;
const navigation = { isFocused: () => isInFront, addListener: () => () => undefined };
const InFront = ({ children }: PropsWithChildren) => (
  <NavigationContext value={navigation as unknown as ContextType<typeof NavigationContext>}>
    {children}
  </NavigationContext>
);

/**
 * One component holds the three hooks, so they share session, stores and renders, and their
 * results can be compared at one moment.
 */
const useScreens = (monthKey: string) => ({
  home: useHome(),
  hours: useHoursHistory(),
  calendar: useCalendarMonth(monthKey, NO_FEED),
});
const openScreens = (initialProps = monthOfDay(TODAY)) => renderHook(useScreens, { wrapper: InFront, initialProps });

// The newer source must win. In the first case the answer is an hour older than the copy and still
// says 9 hours, while the copy has 8.5; in the second the answer is an hour newer and has the 8.5.
// Both must end in the same figures.
test.each([
  ['copied the entries since', -HOUR, 9, 8.5],
  ['heard of it since with its last answer, which lists only the newest', HOUR, 8.5, 9],
])(
  'without a network every screen tells the hours that are left after the office has deducted a break, where the phone has %s',
  async (_, answeredAfterMs, answered, copied) => {
    const day = serverEntry(TODAY, 7, 9);
    // Twenty more days of 8 hours, so the hours list has to show 21 rows and not just today's.
    const earlier = Array.from({ length: 20 }, (_, back) => serverEntry(addDaysToKey(TODAY, -1 - back), 7, 8));
    // The deduction follows from the hours: 9 - 8.5 leaves 0.5, times 60 makes a break of 30
    // minutes, and 9 hours make none.
    const today = (hours: number) => ({ ...day, hoursWorked: hours, breakMinutes: (9 - hours) * 60 });
    // Hides the outer answer, which stays undefined. The live query thus says nothing, and the
    // screens know this answer only because it is kept below.
    const answer = {
      status: 'ok',
      generatedAt: AT_SIX + answeredAfterMs,
      dashboardStats: { todayHours: answered, weekDailyHours: [{ date: TODAY, hours: answered }] },
      recentEntries: { rows: [today(answered), ...earlier] },
      payroll: { month: { payableMinutes: 6000 }, days: [{ dayKey: TODAY, workedMinutes: answered * 60 }] },
    } as unknown as MobileSessionBootstrap;
    await copyOfficialEntries([today(copied), ...earlier]);
    await keepHomeDashboard(answer, captureSession());
    // The phone's own row still has the full 9 hours, which no screen may tell.
    ledger.listAttendanceHistory.mockResolvedValue({ rows: [phoneRow(TODAY, 7, 9)], nextCursor: null });

    const { result, rerender, unmount } = openScreens();
    const told = () => {
      const { home, hours, calendar } = result.current;
      return {
        home: home.hero.value,
        week: home.weekStats.totalHours,
        hours: hours.rows.map(({ entry }) => entry && workedHours(entry)),
        calendar: calendar.calendar.days.find(({ dayKey }) => dayKey === TODAY)?.countedHours,
        approved: [home, hours].map(({ pay }) => pay?.payableHours),
      };
    };
    // 2026-06-10 is a Wednesday, so the week is Monday and Tuesday with 8 hours each plus 8.5,
    // that is 24.5. The 6000 payable minutes make 100 hours on both home and the hours page.
    const expected = {
      ...{ home: '8h 30m', week: 24.5, hours: [8.5, ...earlier.map(() => 8)], calendar: 8.5 },
      approved: [100, 100],
    };
    // The hooks load from the database and from storage, so the figures settle only after some
    // renders.
    await waitFor(() => expect(told()).toEqual(expected));
    // They are still seen while another one slides in.
    isInFront = false;
    // Renders again while isFocused says false; figures must not change or vanish on a screen that
    // is leaving.
    rerender(monthOfDay(TODAY));
    expect(told()).toEqual(expected);
    unmount();
  },
);

test('who leaves the site twice a day reads whole hours of today and this week, though the phone has more visits', async () => {
  // For whom the phone has copied no entries.
  signInAs(CARMEN);
  answer = { status: 'ok', generatedAt: now, dashboardStats: {}, recentEntries: { rows: [] } };
  // 17 days with three visits make 51 rows, cut to 50: the earliest day loses its morning. The
  // cursor says that more exist, so the history as a whole is partial, yet today and this week are
  // fully covered and must be called complete.
  const days = Array.from({ length: 17 }, (_, back) => addDaysToKey(TODAY, -back));
  const rows = days
    .flatMap((day) => [phoneRow(day, 15, 2, CARMEN), phoneRow(day, 12, 2, CARMEN), phoneRow(day, 8, 3, CARMEN)])
    .slice(0, 50);
  ledger.listAttendanceHistory.mockResolvedValue({ rows, nextCursor: 'more' });
  const { result, unmount } = openScreens();
  const told = () => [result.current.home.hero.caption, result.current.home.weekStats.hoursCompleteness];
  // From the first arrival at 8 to the last departure, 15 + 2 = 17, with the hours away in between
  // not shown.
  await waitFor(() => expect(told()).toEqual(['azi · 08:00–17:00', 'complete']), { timeout: 5000 });
  unmount();
});

type Visits = [from: number, hours: number | null][];

// Hours count from the midnight that begins the evening's day and may pass 24. From 2026-06-30,
// hour 26 is 2 in the night of 1 July, so a shift from 22 has 4 hours; at 33, that is 9 in the
// morning, it is over with 8. In the third case 46 is 22 of the next evening, and at 47 the new
// visit has 1 hour, to which the earlier ones are not added.
test.each<[string, evening: string, Visits, at: number, label: string, told: string]>([
  ['on the first of a month, while he is at work', '2026-06-30', [[22, null]], 26, 'De ieri · în tură', '4h 0m'],
  ['on the first of a month, when he has gone home', '2026-06-30', [[22, 8]], 33, 'Tura de ieri', '8h 0m'],
  [
    'who was away for an hour after midnight and has come for the next one',
    '2026-06-09',
    [
      [46, null],
      [26, 4],
      [22, 3],
    ],
    47,
    'Azi · în tură',
    '1h 0m',
  ],
])('the calendar tells a night as home does, %s', async (_, evening, visits, at, label, told) => {
  signInAs(CARMEN);
  const instantOf = (hour: number) => romaniaWallTimeToInstant(evening, hour);
  now = instantOf(at);
  const rows = visits.map(([from, hours]) => {
    // Each visit is filed under the Romanian day of its own arrival, so the one from 26 belongs to
    // the day after the evening.
    const date = toRomaniaDateKey(instantOf(from));
    return phoneRow(evening, from, hours, { ...CARMEN, date, syncState: 'pending' });
  });
  // The visits are written newest first, so the first one is the latest.
  const [latest] = rows as [AttendanceHistoryRow];
  const { localEntryId: entryId, checkIn: checkInTs, checkOut } = latest;
  ledger.getLatestAttendanceHistoryEntry.mockResolvedValue(latest);
  // Honours the requested first day, as otherwise a screen that asks only from the first of the
  // month would still be handed the night before.
  ledger.listAttendanceHistory.mockImplementation(async ({ fromDateKey }) => ({
    rows: rows.filter(({ date }) => date >= fromDateKey),
    nextCursor: null,
  }));
  // A visit that has ended must not be offered as open; the default null stays then.
  if (!checkOut) ledger.getOpenEntryForWorker.mockResolvedValue({ ...latest, entryId, checkInTs, checkOutTs: null });
  // The calendar shows the month of now: July in the first two cases, although the shift began in
  // June.
  const { result, unmount } = openScreens(monthOfDay(toRomaniaDateKey(now)));
  await waitFor(() => {
    const { home, calendar: month } = result.current;
    const figure = presentFigure(month.calendar, month.present, month.todayKey)!;
    expect([home.hero.value, figure.label, formatKnownHours(figure.hours)]).toEqual([told, label, told]);
  });
  unmount();
});

test('on the first of a month "Ore" still lists the last month’s days of leave', async () => {
  signInAs(CARMEN);
  now = romaniaWallTimeToInstant('2026-07-01', 9);
  const leave = { workedMinutes: 0, leaveType: 'CO', leaveStatus: 'approved' };
  // Of the two days of leave only the second may be listed: 30 days before 2026-07-01 is
  // 2026-06-01, and 2026-05-29 lies before that.
  const june = ['2026-05-29', '2026-06-29'].map((dayKey) => ({ dayKey, ...leave }));
  // The last answer of June names them, too.
  answer = { status: 'ok', generatedAt: now - 12 * HOUR, dashboardStats: {}, payroll: { days: june.slice(1) } };
  // Answers only for June, the month before now, so the leave is found only if that month is asked
  // for.
  const isOfJune = (name: string, month: unknown) =>
    name === 'secureTimeEntries:getMyMonthPayrollForSession' && month === '2026-06';
  jest.spyOn(convex, 'watchQuery').mockImplementation((name, args) => ({
    localQueryResult: () =>
      (name === BOOTSTRAP_QUERY ? answer : isOfJune(name, args?.monthKey) ? june : undefined) as never,
    onUpdate: () => () => undefined,
  }));
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [], nextCursor: null });
  const { result, unmount } = openScreens('2026-07');
  // The array must match in length, too. The day that both the answer and the month's query name
  // must appear once, and the one of May not at all.
  await waitFor(() => expect(result.current.hours.rows).toMatchObject([{ dateKey: '2026-06-29' }]));
  unmount();
});

test('after the clock was set right, the list of sites names the arrival that the attendance screen counts from', async () => {
  // The clock is right again, so the present offset is 0. The visit has to be corrected by the
  // offset recorded with it.
  jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(0);
  answer = {
    status: 'ok',
    generatedAt: now,
    dashboardStats: {},
    projects: { rows: [{ _id: 'bloc', name: 'Bloc A' }] },
  };
  // The phone wrote 10 while its clock was two hours ahead. With the offset of -2 hours the
  // arrival is at 8, which both screens must tell.
  const visit = phoneRow(TODAY, 10, null, { clockOffsetMs: -2 * HOUR });
  const { localEntryId: entryId, checkIn: checkInTs } = visit;
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [visit], nextCursor: null });
  ledger.getOpenEntryForWorker.mockResolvedValue({ ...visit, entryId, checkInTs, checkOutTs: null });
  // The live session still carries the uncorrected arrival, so a screen that took it from here
  // would say 10.
  const session = { ...BOGDAN, projectId: 'bloc', projectName: 'Bloc A', checkInTime: checkInTs, date: TODAY };
  jest.spyOn(timeTrackingService, 'getActiveSession').mockReturnValue(session);
  // Hands over the session at once on subscribing, so the attendance screen need not wait for a
  // change.
  jest.spyOn(timeTrackingService, 'subscribe').mockImplementation((listener) => {
    listener(session);
    return () => undefined;
  });
  const { result, unmount } = renderHook(() => ({ attendance: usePontajScreen(), locations: useLocations() }));
  const since = () => [result.current.attendance.runningSince, result.current.locations.shown[0]?.checkInTime];
  const cameAt = romaniaWallTimeToInstant(TODAY, 8);
  await waitFor(() => expect(since()).toEqual([cameAt, cameAt]), { timeout: 5000 });
  unmount();
});
