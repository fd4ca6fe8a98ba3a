/*
 * Plays one worker's day through home, the week, the hours list and the calendar and demands the
 * same answer from them. Phone and office records are merged first; home then decides which
 * session is running, and the list and the week build on that decision. The calendar gets the two
 * unmerged sources and has to reach the same result by its own way. Each case runs both with and
 * without a network.
 */
import { clock } from '#platform/clock';
import type { AttendanceHistoryRow, OpenCanonicalSession } from '@/database/offlineV2';
import { describeRecentEntry } from '@/services/hours/entryWording';
import { deriveHomeWeek, type OfficeAccount } from '@/services/hours/homeDashboard';
import { phoneRow, serverEntry } from '@/services/hours/testing';
import { mergeLocalEntries, withDisplayActiveEntry } from '@/services/hours/timeEntryDisplay';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { areHoursRefused } from '@/utils/officeDecision';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { workedHours } from '@/utils/workedHours';
import { buildHoursRows } from './hoursRows';

/**
 * This day and the one before must lie in June 2026, the month for which the calendar is built.
 */
const TODAY = '2026-06-10';
const YESTERDAY = addDaysToKey(TODAY, -1);
const OWNER = { companyId: 'firma-1', workerId: 'bogdan' };

interface Day {
  /** The hour in Romania. */
  at: number;
  /**
   * Both lists are given newest first, and a missing one counts as empty.
   */
  office?: ServerTimeEntry[];
  phone?: AttendanceHistoryRow[];
}

/** What each page says, with a network or without: then nobody tells the month. */
function say({ at, office = [], phone = [] }: Day, isOnline: boolean) {
  const now = romaniaWallTimeToInstant(TODAY, at);
  // Code that reads the clock by itself must see the same moment as code that is handed now.
  jest.spyOn(clock, 'now').mockReturnValue(now);
  // Statistics, payroll and schedule are left bare, so the hours have to come from the entries.
  const account: OfficeAccount = {
    ...{ myStats: {}, todayEntry: null, payroll: null, schedule: null, savedAt: now },
    myTimeEntries: office,
  };
  const open = phone.find(({ operationalState }) => operationalState === 'active');
  // The open session has other field names than the history row, so id and arrival are copied
  // over. Without an active row this is undefined and becomes null below.
  const activeEntry = open && { ...open, entryId: open.localEntryId, checkInTs: open.checkIn, checkOutTs: null };
  const merged = mergeLocalEntries(office, phone);
  const home = deriveAttendanceDisplayTruth({
    ...{ now, currentCompanyId: OWNER.companyId, currentWorkerId: OWNER.workerId },
    canonical: {
      ...{ rows: phone, latestEntry: phone[0] ?? null, coverage: 'complete' },
      activeEntry: (activeEntry as unknown as OpenCanonicalSession) ?? null,
    },
    entries: merged,
  });
  // Has to follow the derivation of home, whose active session is put among the visits here. The
  // week and the list would otherwise judge what is running without it.
  const visits = withDisplayActiveEntry(merged, home.activeSession);
  // The running day's hours are handed over from home, so the week does not work them out a second
  // time.
  const week = deriveHomeWeek({
    ...{ today: toRomaniaDateKey(now), dashboard: account, isRemembered: !isOnline, visits },
    ...{ runningDayHours: home.runningDay?.hours ?? 0, runningDayKey: home.runningDay?.dayKey },
  });
  // Without a network serverComplete is false, yet the calendar must still tell the same hours.
  const calendar = buildWorkerCalendar({
    ...{ monthKey: '2026-06', now, localEntries: phone, serverEntries: office, payrollDays: [] },
    ...{ localComplete: true, serverComplete: isOnline },
  });

  // Takes the day that home speaks of, which after midnight may be yesterday. Visits that were
  // refused or are excluded from totals stay in the list but must not add to its hours.
  const listed = buildHoursRows({ visits, payrollDays: [], todayKey: TODAY }).flatMap(({ dateKey, entry }) =>
    entry && dateKey === home.dayKey && !entry.hoursExcludedFromTotals && !areHoursRefused(entry) ? [entry] : [],
  );
  // An open visit that has gone stale is a forgotten departure and not work, just as home is asked
  // for isForgotten below.
  const isRunning = (entry: object) => {
    const { isOpen, isStaleOpen } = describeRecentEntry(entry, now);
    return isOpen && !isStaleOpen;
  };
  const isAtWork = home.isCheckedIn && !home.isForgotten;
  const ofCalendar = calendar.days.find(({ dayKey }) => dayKey === home.dayKey)!;
  return {
    isAtWork: {
      home: isAtWork,
      hours: visits.some(isRunning),
      calendar: calendar.days.some(({ state }) => state === 'open'),
    },
    hours: {
      home: home.todayHours,
      week: week.days.find(({ dateKey }) => dateKey === home.dayKey)?.hours,
      // Of a running visit the list tells no hours.
      hours: isAtWork ? home.todayHours : listed.reduce((sum, entry) => sum + (workedHours(entry) ?? 0), 0),
      calendar: ofCalendar.countedHours ?? 0,
    },
  };
}

/**
 * Builds a phone row that already knows its server entry. The id follows the pattern of
 * serverEntry, so the two are joined by the merge. Changes come last and may replace it: a row
 * from 12 given the id of the entry from 7 belongs to that longer office visit.
 */
const synced = (day: string, from: number, hours: number | null, changes: Partial<AttendanceHistoryRow> = {}) =>
  phoneRow(day, from, hours, { _id: `server-${day}-${from}`, serverEntryId: `server-${day}-${from}`, ...changes });
const pending = { syncState: 'pending' } as const;

// After the name and the day come whether he is at work and his hours. Back from an hour away at
// 14, he has 7 to 11 and 12 to 14, so 4 + 2 = 6. If the office has a closed visit of 9 hours, that
// stands against the phone's 4 + 4; while its visit is still open, the phone's 6 are told. At 2 in
// the night a shift from 22 has 4 hours. An arrival yesterday at 7 without a departure gives 0 and
// no presence at noon.
test.each<[string, Day, isAtWork: boolean, hours: number]>([
  ['has worked', { at: 18, office: [serverEntry(TODAY, 7, 9)], phone: [synced(TODAY, 7, 9)] }, false, 9],
  [
    'has had his break deducted',
    {
      at: 18,
      office: [serverEntry(TODAY, 7, 9, { breakMinutes: 30, hoursWorked: 8.5 })],
      phone: [synced(TODAY, 7, 9)],
    },
    false,
    8.5,
  ],
  [
    'has had his morning refused',
    {
      at: 18,
      office: [serverEntry(TODAY, 12, 5), serverEntry(TODAY, 7, 4, { payrollStatus: 'rejected' })],
      phone: [synced(TODAY, 12, 5), synced(TODAY, 7, 4)],
    },
    false,
    5,
  ],
  ['is at work', { at: 12, office: [serverEntry(TODAY, 7, null)], phone: [synced(TODAY, 7, null)] }, true, 5],
  ['has come by the kiosk', { at: 12, office: [serverEntry(TODAY, 7, null)] }, true, 5],
  [
    'has come by the kiosk, and was at work yesterday',
    { at: 12, office: [serverEntry(TODAY, 7, null)], phone: [synced(YESTERDAY, 7, 9)] },
    true,
    5,
  ],
  [
    'has left without a network',
    { at: 18, office: [serverEntry(TODAY, 7, null)], phone: [synced(TODAY, 7, 9, pending)] },
    false,
    9,
  ],
  [
    'is back from an hour away',
    { at: 14, office: [serverEntry(TODAY, 7, 4)], phone: [phoneRow(TODAY, 12, null, pending), synced(TODAY, 7, 4)] },
    true,
    6,
  ],
  [
    'was away for an hour of which the kiosk knows nothing',
    {
      at: 18,
      office: [serverEntry(TODAY, 7, 9, { checkInOperationId: 'kiosk' })],
      phone: [synced(TODAY, 12, 4, { _id: `server-${TODAY}-7` }), synced(TODAY, 7, 4)],
    },
    false,
    9,
  ],
  [
    'is back from it',
    {
      at: 14,
      office: [serverEntry(TODAY, 7, null, { checkInOperationId: 'kiosk' })],
      phone: [synced(TODAY, 12, null, { _id: `server-${TODAY}-7` }), synced(TODAY, 7, 4)],
    },
    true,
    6,
  ],
  [
    'wrote down two sites',
    {
      at: 18,
      office: [serverEntry(TODAY, 12, 5, { projectId: 'casa' }), serverEntry(TODAY, 7, 4)],
      phone: [synced(TODAY, 12, 5, { projectId: 'casa' }), synced(TODAY, 7, 4)],
    },
    false,
    9,
  ],
  ['forgot to leave yesterday, and has a new phone', { at: 12, office: [serverEntry(YESTERDAY, 7, null)] }, false, 0],
  ['forgot to leave yesterday', { at: 12, phone: [phoneRow(YESTERDAY, 7, null, pending)] }, false, 0],
  [
    'works at night',
    { at: 2, office: [serverEntry(YESTERDAY, 22, null)], phone: [synced(YESTERDAY, 22, null)] },
    true,
    4,
  ],
  [
    'has worked at night',
    { at: 8, office: [serverEntry(YESTERDAY, 22, 8)], phone: [synced(YESTERDAY, 22, 8)] },
    false,
    8,
  ],
  [
    'has had a visit replaced',
    {
      at: 18,
      office: [serverEntry(TODAY, 8, 8), serverEntry(TODAY, 7, 9, { payrollStatus: 'shadowed_by_canonical' })],
      phone: [synced(TODAY, 7, 9)],
    },
    false,
    8,
  ],
  [
    'goes on with a visit that the office has withdrawn',
    { at: 12, phone: [synced(TODAY, 7, null, { isWithdrawn: true })] },
    true,
    5,
  ],
  ['has had a visit withdrawn', { at: 18, phone: [synced(TODAY, 7, 9, { isWithdrawn: true })] }, false, 0],
])('home, week, list and calendar say the same of who %s', (_, day, isAtWork, hours) => {
  // Repeats one expected value under several names, so a failure shows which page disagrees.
  const same = <Names extends string, Value>(names: Names[], value: Value) =>
    Object.fromEntries(names.map((name) => [name, value]));
  // The network may change where a page takes its figures from, but never the figures, so both
  // runs share one expectation.
  for (const isOnline of [true, false]) {
    expect(say(day, isOnline)).toEqual({
      isAtWork: same(['home', 'hours', 'calendar'], isAtWork),
      hours: same(['home', 'week', 'hours', 'calendar'], hours),
    });
  }
});
