import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { phoneRow, serverEntry } from '@/services/hours/testing';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import {
  approvalLabel,
  type Connection,
  currentLabel,
  pendingNoticeOfMonth,
  serverNotice,
  shownHours,
  transportLabel,
} from './calendarRules';
import { describeCalendarDay } from './DayList';

const ONLINE: Connection = { isOffline: false, needsSignIn: false, isSending: false, unsentCount: 0, reviewCount: 0 };
const row = (changes: Partial<AttendanceHistoryRow>, from = 8) => phoneRow('2026-06-10', from, 2, changes);
const [waiting, inReview] = [row({ syncState: 'pending' }), row({ syncState: 'failed', needsReview: true }, 12)];

const summary = (notice: ReturnType<typeof serverNotice>) =>
  notice && [notice.title, notice.button?.action, notice.button?.isDisabled && 'disabled'].filter(Boolean).join(' / ');

test.each<[AttendanceHistoryRow[], Partial<Connection>, string | null]>([
  [[row({ syncState: 'resolved_by_review' })], {}, null],
  [[], { unsentCount: 1 }, 'Pontaj de trimis / resend'],
  [[], { unsentCount: 1, reviewCount: 1 }, 'Pontaj de clarificat / clarify'],
  [[waiting], { isOffline: true }, 'Salvat pe telefon / resend / disabled'],
  [[waiting], { isSending: true }, 'Pontaj de trimis / resend / disabled'],
  [[waiting], { needsSignIn: true, isOffline: true }, 'Salvat pe telefon / sign_in'],
  [[waiting, inReview], {}, 'Pontaj de trimis / resend'],
  [[inReview], { isOffline: true }, 'Pontaj de clarificat / clarify'],
  [[row({})], {}, 'Pontaj de clarificat / clarify'],
])('what has not reached the server, case %#', (localEntries, connection, expected) => {
  const server = { serverEntries: [], payrollDays: [], serverComplete: true };
  const calendar = buildWorkerCalendar({ monthKey: '2026-06', now: 0, localEntries, localComplete: true, ...server });
  expect(summary(pendingNoticeOfMonth(calendar, { ...ONLINE, ...connection }))).toBe(expected);
});

test.each<[string, Partial<AttendanceHistoryRow> | null, boolean, string]>([
  ['a visit that the office has withdrawn', { isWithdrawn: true }, true, 'Respins'],
  ['one that it has refused after a review', { syncState: 'resolved_by_review' }, true, 'Respins'],
  ['one that it has confirmed, while its list cannot be read', {}, false, 'Primit pe server'],
  ['a day of which nobody knows a visit', null, true, 'Fără înregistrări primite'],
  ['a day of which nothing could be read', null, false, 'Istoric server neactualizat'],
])('%s', (_, changes, serverComplete, expected) => {
  const server = { serverEntries: [], payrollDays: [], serverComplete };
  const sources = { localEntries: changes ? [row(changes)] : [], localComplete: true, ...server };
  expect(transportLabel(buildWorkerCalendar({ monthKey: '2026-06', now: 0, ...sources }).days[9]!)).toBe(expected);
});

test.each<[Partial<Parameters<typeof serverNotice>[0]>, Partial<Connection>, string | null]>([
  [{ complete: true }, {}, null],
  [{ complete: true }, { isOffline: true }, 'Istoric server neactualizat / retry_feed / disabled'],
  [{ state: 'loading' }, {}, 'Se încarcă zilele tale…'],
  [{ state: 'error' }, {}, 'Nu putem încărca orele aprobate acum / retry_feed'],
  [{ state: 'error' }, { needsSignIn: true, isOffline: true }, 'Intră din nou în cont / sign_in'],
  [{ loadingMore: true }, {}, 'Mai există pontaje în această lună / load_more / disabled'],
])('what is said of a feed %j with %j', (state, connection, expected) => {
  const feed = { complete: false, state: 'ready' as const, loadingMore: false, ...state };
  expect(summary(serverNotice(feed, { ...ONLINE, ...connection }))).toBe(expected);
});

test.each([
  [true, 'Încă neaprobate'],
  [false, 'Aprobarea indisponibilă'],
])('hours that wait for the office are said to, unless its list cannot be read: %s', (serverComplete, expected) => {
  const sources = { localEntries: [row({})], localComplete: true, payrollDays: [], serverComplete };
  const serverEntries = [{ _id: 'e1', dayKey: '2026-06-10', checkIn: 1, checkOut: 2, hoursWorked: 2 } as never];
  const calendar = buildWorkerCalendar({ monthKey: '2026-06', now: 0, ...sources, serverEntries });
  const day = calendar.days[9]!;
  expect(approvalLabel(day)).toBe(expected);
  expect(describeCalendarDay(day, '2026-06-15')).toContain(expected);
});

test.each([
  ['of hours that only the phone has yet', [row({})], [], 'Încă neaprobate'],
  ['of approved hours whose visits are not loaded yet', [], [120], 'Aprobate pentru plată'],
  ['of refused hours whose visits are not loaded yet', [], [0], 'Încă neaprobate'],
])('%s', (_, localEntries, approved, expected) => {
  const payrollDays = approved.map((minutes) => ({
    ...{ dayKey: '2026-06-10', status: 'ready', workedMinutes: minutes, payableMinutes: minutes },
  }));
  const sources = {
    localEntries,
    localComplete: true,
    serverEntries: [],
    payrollDays,
    serverComplete: approved.length === 0,
  };
  expect(approvalLabel(buildWorkerCalendar({ monthKey: '2026-06', now: 0, ...sources }).days[9]!)).toBe(expected);
});

test.each([
  ['approved the afternoon alone', 'eligible', 'approved', 240, 'Aprobate parțial'],
  ['refused', 'rejected', 'rejected', 0, 'Respinse'],
  ['refused the morning alone, so far', 'rejected', 'blocked_review', 0, 'Încă neaprobate'],
])('a day of which the office has %s is called so', (_, morning, afternoon, payableMinutes, expected) => {
  const dayKey = '2026-06-10';
  const serverEntries = [
    serverEntry(dayKey, 8, 4, { payrollStatus: morning }),
    serverEntry(dayKey, 13, 4, { payrollStatus: afternoon }),
  ];
  const payrollDays = [{ dayKey, status: 'ready', workedMinutes: 480, payableMinutes }];
  const sources = { localEntries: [], localComplete: true, serverEntries, payrollDays, serverComplete: true };
  const calendar = buildWorkerCalendar({ monthKey: '2026-06', now: 0, ...sources });
  expect(approvalLabel(calendar.days[9]!)).toBe(expected);
});

test('at two in the morning the night is told by what the phone has counted of it', () => {
  const now = romaniaWallTimeToInstant('2026-06-11', 2);
  const localEntries = [phoneRow('2026-06-10', 22, null)];
  const server = { serverEntries: [], payrollDays: [], serverComplete: true };
  const calendar = buildWorkerCalendar({ monthKey: '2026-06', now, localEntries, localComplete: true, ...server });
  const night = calendar.days[9]!;
  expect(currentLabel(night, '2026-06-11')).toBe('De ieri · în tură');
  expect(describeCalendarDay(night, '2026-06-11')).toContain('Înregistrat pe telefon. 4h 0m');
});

test.each([
  ['approved', 120, 'Azi · aprobate', '2h 0m'],
  ['needs_review', 0, 'Azi · telefon', '11h 0m'],
])('today is told by the phone until the office has decided: %s', (status, payableMinutes, label, hours) => {
  const [dayKey, approvedAt] = ['2026-06-10', status === 'approved' ? 1 : undefined];
  const payrollStatus = status === 'approved' ? status : 'blocked_review';
  const officialHours = approvedAt ? 2 : 11;
  const today = buildWorkerCalendar({
    monthKey: '2026-06',
    now: romaniaWallTimeToInstant(dayKey, 20),
    localEntries: [phoneRow(dayKey, 8, 11)],
    localComplete: true,
    serverEntries: [serverEntry(dayKey, 8, officialHours, { payrollStatus, approvedAt })],
    serverComplete: true,
    payrollDays: [{ dayKey, status, payableMinutes }],
  }).days[9]!;
  expect([currentLabel(today, dayKey), describeCalendarDay(today, dayKey)]).toEqual([
    label,
    expect.stringContaining(hours),
  ]);
  if (!approvedAt) expect(approvalLabel(today)).toBe('Încă neaprobate');
});

test('who has come again on a day of which the office has changed a part reads the same hours as on home', () => {
  const dayKey = '2026-06-10';
  const corrected = { payrollStatus: 'approved', approvedAt: 1, sourceCorrectionRevision: 1 };
  const today = buildWorkerCalendar({
    monthKey: '2026-06',
    now: romaniaWallTimeToInstant(dayKey, 20),
    localEntries: [phoneRow(dayKey, 8, 4), phoneRow(dayKey, 13, 3)],
    localComplete: true,
    serverEntries: [serverEntry(dayKey, 8, 2, corrected), serverEntry(dayKey, 13, 3, { payrollStatus: 'eligible' })],
    serverComplete: true,
    payrollDays: [{ dayKey, status: 'ready', payableMinutes: 120 }],
  }).days[9]!;
  expect([currentLabel(today, dayKey), shownHours(today, dayKey)]).toEqual(['Ore azi', 5]);
});

test('a day of leave is named as one, also where he has worked a part of it', () => {
  const describe = (localEntries: AttendanceHistoryRow[]) => {
    const leave = { dayKey: '2026-06-10', workedMinutes: 0, payableMinutes: 0, leaveType: 'CO' };
    const sources = {
      localEntries,
      localComplete: true,
      serverEntries: [],
      serverComplete: true,
      payrollDays: [leave],
    };
    const { days } = buildWorkerCalendar({ monthKey: '2026-06', now: 0, ...sources });
    return describeCalendarDay(days[9]!, '2026-06-15');
  };
  expect(describe([])).toMatch(/10 iunie.*Concediu · CO$/);
  expect(describe([row({})])).toMatch(/10 iunie.*Concediu · CO\. Încă neaprobate\. 0 min/);
});
