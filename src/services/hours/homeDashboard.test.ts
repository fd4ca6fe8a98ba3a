/*
 * Checks how the server's stored answer for the home screen is kept, read back, joined with the
 * phone's copy of the entries and turned into week figures. The tests share one answer, given on
 * Friday at noon with a single visit of four hours, and vary it by spreading, so none changes it
 * for the next. Week figures go through a helper that first merges phone rows with the answer's
 * visits, because the derivation takes visits already merged.
 */
import { keyValue } from '#platform/keyValue';
import { addDaysToKey, romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import {
  deriveHomeWeek,
  getHomeDashboardCacheKey,
  type HomeDashboardSnapshot,
  type HomeWeekInput,
  keepHomeDashboard,
  readHomeDashboard,
  signatureOfDashboard,
  todayOfDashboard,
  withCopiedEntries,
} from './homeDashboard';
import { phoneRow, serverEntry } from './testing';
import { mergeLocalEntries } from './timeEntryDisplay';

/**
 * Saturday lies in the week of Friday 12 June and Monday in the next, which tells a changed day
 * from a changed week.
 */
const [FRIDAY, SATURDAY, MONDAY] = ['2026-06-12', '2026-06-13', '2026-06-15'];
const morning = serverEntry(FRIDAY, 7, 4);
const dashboard: HomeDashboardSnapshot = {
  companyId: 'firma-1',
  workerId: 'bogdan',
  myStats: { todayHours: 4, weekHours: 4, weekDailyHours: [{ date: FRIDAY, hours: 4 }] },
  todayEntry: morning,
  myTimeEntries: [morning],
  payroll: null,
  schedule: null,
  savedAt: romaniaWallTimeToInstant(FRIDAY, 12),
};

/**
 * The visits are merged after the overrides are spread in, so they follow whatever answer a test
 * passes; with a null dashboard only the phone rows remain.
 */
const week = ({ localRows = [], ...input }: Partial<HomeWeekInput> & { localRows?: object[] }) => {
  const told = { today: FRIDAY, dashboard, isRemembered: false, runningDayHours: 0, ...input };
  return deriveHomeWeek({ ...told, visits: mergeLocalEntries(told.dashboard?.myTimeEntries, localRows) });
};

test('an answer of yesterday knows nothing of today, and one of last week nothing of this', () => {
  expect(todayOfDashboard(dashboard, FRIDAY)).toEqual({ todayHours: 4, todayEntry: morning });
  expect(todayOfDashboard(dashboard, SATURDAY)).toEqual({ todayHours: 0, todayEntry: null });
  expect([SATURDAY, MONDAY].map((today) => week({ today }).totalHours)).toEqual([4, 0]);
});

test('the same answer is worth storing again only on another day', () => {
  const later = (hours: number) =>
    signatureOfDashboard({ ...dashboard, savedAt: dashboard.savedAt + hours * 3_600_000 });
  expect(later(1)).toBe(later(0));
  expect(later(24)).not.toBe(later(0));
});

test('of the newest visits that are kept the oldest day is a whole one', async () => {
  const days = Array.from({ length: 9 }, (_, daysAgo) => addDaysToKey(FRIDAY, -daysAgo));
  // Nine days of three visits, newest first. The limit of 14 ends inside the fifth day, after 4 ×
  // 3 + 2 visits, so that day's third visit is kept as well and 15 remain.
  const rows = days.flatMap((day) => [serverEntry(day, 15, 1), serverEntry(day, 12, 2), serverEntry(day, 7, 4)]);
  const { companyId, workerId } = dashboard;
  await keepHomeDashboard({ status: 'ok', dashboardStats: {}, recentEntries: { rows } }, { companyId, workerId });
  expect((await readHomeDashboard(companyId, workerId))?.myTimeEntries).toEqual(rows.slice(0, 15));
});

test('the week counts each visit once, and all of today while the second one runs', () => {
  const replaced = serverEntry(FRIDAY, 6, 5, { payrollStatus: 'shadowed_by_canonical' });
  // The second row is the phone's own record of the morning, the third shares the replaced entry's
  // id, and neither may add to the 4 hours. The 6 running hours below already contain those 4, so
  // the sum is not 10.
  const localRows = [phoneRow(FRIDAY, 12, null), phoneRow(FRIDAY, 7, 4), phoneRow(FRIDAY, 6, 5, { _id: replaced._id })];
  const input = { dashboard: { ...dashboard, myTimeEntries: [morning, replaced] }, localRows };
  expect(week(input)).toMatchObject({ totalHours: 4, hoursCompleteness: 'complete' });
  expect(week({ ...input, runningDayHours: 6 }).totalHours).toBe(6);
});

test('what the office has refused counts in no week, though payroll tells the day as it was worked', () => {
  const refused = serverEntry('2026-06-11', 7, 8, { payrollStatus: 'rejected' });
  // 480 minutes are 8 hours: if only the refused visit were dropped, this payroll day could still
  // bring them into the week.
  const payroll = { days: [{ dayKey: '2026-06-11', workedMinutes: 480 }] };
  const told = week({ dashboard: { ...dashboard, payroll, myTimeEntries: [morning, refused] } });
  expect([told.totalHours, told.workedDays]).toEqual([4, 1]);
});

test('a night that still runs raises the day on which it began, and no other week', () => {
  const hours = (today: string, runningDayKey: string) =>
    week({ today, dashboard: null, runningDayHours: 4, runningDayKey }).days.map((day) => day.hours);
  expect(hours(SATURDAY, FRIDAY)).toEqual([0, 0, 0, 0, 4, 0, 0]);
  expect(hours(MONDAY, '2026-06-14')).toEqual([0, 0, 0, 0, 0, 0, 0]);
});

test('a day that payroll knows without a visit stays in the week when a later copy has changed the visits', () => {
  const days = ['2026-06-10', '2026-06-11', FRIDAY].map((dayKey) => ({ dayKey, workedMinutes: 240 }));
  const answer = { ...dashboard, myTimeEntries: [morning, serverEntry('2026-06-11', 7, 4)], payroll: { days } };
  const rows = [{ ...morning, breakMinutes: 30, hoursWorked: 3.5 }];
  // One millisecond newer than the answer, the copy replaces its visits. Payroll days that either
  // list names are dropped, Thursday's too although the copy lacks its visit; only Wednesday's 240
  // minutes stay, as 4 hours.
  const copied = withCopiedEntries(answer, { rows, verifiedAt: answer.savedAt + 1 });
  expect(week({ dashboard: copied, isRemembered: true }).days.map(({ hours }) => hours)).toEqual([
    0, 0, 4, 0, 3.5, 0, 0,
  ]);
});

test('a visit whose arrival the office has moved since the copy is listed once', () => {
  // The arrival at 06:00 lies before the answer's earliest visit at 07:00, so time alone would let
  // this row in; the shared id keeps it out.
  const rows = [{ ...serverEntry(FRIDAY, 6, 5), _id: morning._id }];
  expect(withCopiedEntries(dashboard, { rows, verifiedAt: 1 })!.myTimeEntries).toEqual([morning]);
});

test('the only visit of a worker does not return from the copy once the office has taken it back', () => {
  // With no visits told, the earliest told time is taken as 0, and no copied visit lies before
  // that.
  const nothing = { ...dashboard, myTimeEntries: [] };
  expect(withCopiedEntries(nothing, { rows: [morning], verifiedAt: 1 })!.myTimeEntries).toEqual([]);
});

test('a week of which the server has not told just now is only what is known', () => {
  expect(week({ isRemembered: true }).hoursCompleteness).toBe('partial');
  expect(week({ dashboard: null }).hoursCompleteness).toBe('partial');
});

test.each([
  ['cut off', '{"myStats":', null],
  ['without figures', JSON.stringify({ ...dashboard, myStats: null }), null],
  ['another worker’s', JSON.stringify({ ...dashboard, workerId: 'carmen' }), null],
  [
    'damaged in its parts',
    JSON.stringify({ ...dashboard, myTimeEntries: 7, payroll: 'x', savedAt: {} }),
    { ...dashboard, myTimeEntries: [], savedAt: 0 },
  ],
])('a stored answer that is %s', async (_, text, expected) => {
  await keyValue.setItem(getHomeDashboardCacheKey('firma-1', 'bogdan')!, text);
  expect(await readHomeDashboard('firma-1', 'bogdan')).toEqual(expected);
});
