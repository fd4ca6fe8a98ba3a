/*
 * Holds home, calendar, hours list, week, complaint and entry wording to one reading of a visit's
 * length: the distance between the minutes shown for arrival and departure, not the office's
 * rounded hundredths of an hour. Fixed instants in June 2026 go through these functions, and the
 * results are compared as printed labels, where a stray minute would show. Later tests add a visit
 * still running on the phone and one that overlaps a finished kiosk entry.
 */
import { recordedHoursOf } from '@/services/submissions/disputeForm';
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { deriveWeekStats } from '@/utils/workerWeekStats';
import { describeRecentEntry } from './entryWording';
import { buildMonthLedger } from './monthLedger';
import { phoneRow, serverEntry } from './testing';
import { mergeLocalEntries } from './timeEntryDisplay';
import { buildWorkerCalendar } from './workerCalendar';

const DAY = '2026-06-15';
const SECOND = 1_000;
const MINUTE = 60 * SECOND;
const checkIn = romaniaWallTimeToInstant(DAY, 8) + 30 * SECOND;
/**
 * The visit runs from 08:00:30 to 09:12:06, which is 71 min 36 s. The clock minutes read 08:00 and
 * 09:12, so 72 lie between them, whereas 1.19 hours is 71.4 minutes and rounds to 71.
 */
const checkOut = checkIn + 71.6 * 60_000;
const now = checkIn + 10 * 3_600_000;
const owner = { companyId: 'firma', workerId: 'ion' };
/** As the office tells it: 1.1933 hours are 1.19 there. */
const served = { ...owner, _id: 'visit', date: DAY, dayKey: DAY, checkIn, checkOut, hoursWorked: 1.19 };

const month = { monthKey: '2026-06', now, payrollDays: [] };
const dayOf = <Day extends { dayKey: string }>({ days }: { days: Day[] }) => days.find(({ dayKey }) => dayKey === DAY)!;
/**
 * `month` brings no payroll days, so serverHours has to come from the entry itself. That needs
 * serverComplete: with false it would be null.
 */
const calendar = () =>
  buildWorkerCalendar({
    ...month,
    localEntries: [],
    localComplete: true,
    serverEntries: [served],
    serverComplete: true,
  });

test.each<[string, () => number | null | undefined]>([
  ['the calendar', () => dayOf(calendar()).hours],
  ['the day in the calendar', () => dayOf(calendar()).serverHours],
  ['the list of hours', () => dayOf(buildMonthLedger({ ...month, entries: [served] })).hours],
  ['the week', () => deriveWeekStats([served], { now }).totalHours],
  ['a complaint', () => recordedHoursOf([served], checkIn)],
  [
    'home',
    () =>
      deriveAttendanceDisplayTruth({
        now,
        ...{ currentCompanyId: 'firma', currentWorkerId: 'ion' },
        canonical: { readState: 'ready', latestEntry: null, activeEntry: null, rows: [], coverage: 'complete' },
        entries: mergeLocalEntries([served], []),
      }).todayHours,
  ],
])('a visit that the office tells in hundredths of an hour lasted as long as the receipt said: %s', (_, hours) => {
  expect(formatHoursMinutes(hours()!)).toBe('1h 12m');
});

// Less a break of 30 the 72 clock minutes leave 42, while 0.69 hours is 41.4. A figure of 1 hour
// is too far from the recorded times to be mere rounding, so there the office's number wins.
test.each([
  ['as the office tells it', {}, '1h 12m'],
  ['with a break', { breakMinutes: 30, hoursWorked: 0.69 }, '42 min'],
  ['whose hours the office has corrected', { hoursWorked: 1 }, '1h 0m'],
])('an entry of the list says how long it lasted: %s', (_, changes, label) => {
  expect(describeRecentEntry({ ...served, ...changes }, now).hoursLabel).toBe(label);
});

test('nor do totals of the office add a minute by its rounding', () => {
  const cameAt = romaniaWallTimeToInstant(DAY, 8);
  // From 08:00:00 to 16:00:59 there are 480 clock minutes. Both other ways end at 481: 8.02 hours
  // is 481.2 minutes, and the elapsed 480.98 rounds up.
  const entry = { ...served, checkIn: cameAt, checkOut: cameAt + 480 * MINUTE + 59 * SECOND, hoursWorked: 8.02 };
  const home = deriveAttendanceDisplayTruth({
    now,
    ...{ currentCompanyId: 'firma', currentWorkerId: 'ion' },
    canonical: { readState: 'ready', latestEntry: null, activeEntry: null, rows: [], coverage: 'complete' },
    entries: [entry],
    server: { todayHours: 8.02 },
  });
  const week = deriveWeekStats([entry], {
    now,
    serverDailyHours: [{ date: DAY, hours: 8.02 }],
    serverWeekHours: 8.02,
  });
  expect([home.todayHours, week.days[0]!.hours, week.totalHours].map(formatHoursMinutes)).toEqual(
    Array(3).fill('8h 0m'),
  );
});

test('a day has the hours between the minutes that he reads, and the week is their sum', () => {
  const days = ['2026-06-15', '2026-06-16'].map((date) => {
    // 07:00:09 to 16:02:49 lasts 9 h 2 min 40 s, which would round to 9h 3m. Without the seconds
    // of both ends it is 542 minutes.
    const [cameAt, leftAt] = [romaniaWallTimeToInstant(date, 7), romaniaWallTimeToInstant(date, 16, 2)];
    return { ...served, date, checkIn: cameAt + 9 * SECOND, checkOut: leftAt + 49 * SECOND, hoursWorked: 9.04 };
  });
  const read = days.map((day) => describeRecentEntry(day, now)).map((day) => [day.timeLabel, day.hoursLabel]);
  expect(read).toEqual(Array(2).fill(['07:00 → 16:02', '9h 2m']));
  // Twice 542 is 1084 minutes, or 18h 4m. The raw durations add up to 1085.3 and the office's
  // figures to 1084.8, and both would round to 18h 5m.
  expect(formatHoursMinutes(deriveWeekStats(days, { now }).totalHours)).toBe('18h 4m');
});

test('home and calendar count a minute of a running visit once its clock has', () => {
  const visit = phoneRow(DAY, 7, null);
  const [companyId, workerId] = [visit.companyId!, visit.workerId!];
  // At 34 seconds into a minute rounding would already say 3h 3m. Home reads the visit from the
  // active session and the calendar from the phone row, yet both must wait for the full minute.
  const at = visit.checkIn! + 3 * 60 * MINUTE + 2 * MINUTE + 34 * SECOND;
  const home = deriveAttendanceDisplayTruth({
    now: at,
    ...{ currentCompanyId: companyId, currentWorkerId: workerId },
    localActiveSession: { workerId, projectId: 'bloc', projectName: 'Bloc A', checkInTime: visit.checkIn!, date: DAY },
  });
  const { days } = buildWorkerCalendar({
    ...{ ...month, now: at, localEntries: [visit], localComplete: true },
    ...{ serverEntries: [], serverComplete: true },
  });
  const { localHours } = days.find(({ dayKey }) => dayKey === DAY)!;
  expect([home.todayHours, localHours!].map(formatHoursMinutes)).toEqual(['3h 2m', '3h 2m']);
});

test('no minute counts twice where the kiosk has told of his whole day, and a phone that he took over at noon still counts', () => {
  const atKiosk = serverEntry(DAY, 7, 9);
  const visit = phoneRow(DAY, 12, null);
  const [companyId, workerId] = [visit.companyId!, visit.workerId!];
  // The kiosk entry ends at 16:00 and the phone's open visit began at 12:00, so at 16:03 only
  // three minutes lie outside the kiosk's nine hours. Adding up both visits would give 13h 3m.
  const at = atKiosk.checkOut! + 3 * MINUTE;
  const home = deriveAttendanceDisplayTruth({
    now: at,
    ...{ currentCompanyId: companyId, currentWorkerId: workerId },
    entries: mergeLocalEntries([atKiosk], [visit]),
    localActiveSession: { workerId, projectId: 'bloc', projectName: 'Bloc A', checkInTime: visit.checkIn!, date: DAY },
  });
  const { days } = buildWorkerCalendar({
    ...{ ...month, now: at, localEntries: [visit], localComplete: true },
    ...{ serverEntries: [atKiosk], serverComplete: true },
  });
  const { countedHours } = days.find(({ dayKey }) => dayKey === DAY)!;
  expect([home.todayHours, countedHours!].map(formatHoursMinutes)).toEqual(['9h 3m', '9h 3m']);
});
