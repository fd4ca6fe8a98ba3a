/*
 * Checks payroll figures against one backend that runs in a temporary folder under a fixed clock.
 * Visits are written straight into its store through openEntry and closeEntry, its controls pass
 * the verdicts, and most results are read back through a Convex client with the worker's session
 * token. Backend, session and hours outlive each test: the second test adds to the 840 minutes
 * that the first leaves in March 2026, so these two depend on their order, while the later ones
 * work in other months or write nothing.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ConvexClient } from 'convex/browser';
import { anyApi } from 'convex/server';
import { WebSocket } from 'ws';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { type Backend, createBackend, DEMONSTRATION } from '../index';
import { closeEntry, openEntry } from './toldVisits';
import { payrollDaysOf } from './workedHours';

const { elena: workerId } = DEMONSTRATION.workers;
const NOW = romaniaWallTimeToInstant('2026-03-20', 12);
const folder = mkdtempSync(join(tmpdir(), 'payroll-'));
let backend: Backend;
let client: ConvexClient;
let sessionToken: string;

beforeAll(async () => {
  backend = await createBackend({ folder, clock: { now: () => NOW } });
  const quiet = { unsavedChangesWarning: false, logger: false };
  client = new ConvexClient(backend.address, { webSocketConstructor: WebSocket as never, ...quiet });
  const response = await fetch(`${backend.address}/auth/worker/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ token: backend.controls.createSignInLink({ workerId }) }),
  });
  ({ sessionToken } = await response.json());
});

// The folder goes last, once the backend that was created on it has closed.
afterAll(async () => {
  await client.close();
  await backend.close();
  rmSync(folder, { recursive: true });
});

/**
 * Hours count from midnight and may pass 24: 26 is two o'clock the next morning. Both operation
 * ids derive from the start, so visits need different starts to be told apart.
 */
function work(day: string, from: number, hours: number): string {
  const at = romaniaWallTimeToInstant(day, from);
  return backend.change((db) => {
    const place = { worker: db.get('workers', workerId)!, project: db.get('projects', DEMONSTRATION.sites.titan)! };
    const entry = openEntry(db, { ...place, at, source: 'manual', operationId: `in-${at}` });
    return closeEntry(db, entry, { at: at + hours * 3_600_000, operationId: `out-${at}` })._id;
  });
}

const { getMyMonthPayrollForSession: payroll, getMyMonthEntriesPageForSession: entries } = anyApi.secureTimeEntries;
const paginationOpts = { numItems: 50, cursor: null };

test('a month tells of the worker’s own days what the office has made of them', async () => {
  const { judgeEntry, withdrawEntry, giveLeaveDay, setPayrollDayUpdating } = backend.controls;
  work('2026-02-28', 16, 2);
  // These nine hours lie inside the ten of the next entry. Shadowed hours enter no sum, so the day
  // must come to 600 minutes and not to 1140.
  judgeEntry({ entryId: work('2026-03-01', 1, 9), verdict: 'shadowed_by_canonical' });
  judgeEntry({ entryId: work('2026-03-01', 0, 10), verdict: 'locked_paid' });
  judgeEntry({ entryId: work('2026-03-02', 20, 4), verdict: 'blocked_review' });
  withdrawEntry({ entryId: work('2026-03-03', 8, 8) });
  giveLeaveDay({ workerId, dayKey: '2026-03-04' });
  setPayrollDayUpdating({ workerId, dayKey: '2026-03-05', isUpdating: true });

  const month = { sessionToken, monthKey: '2026-03' };
  const days = await client.query(payroll, month);
  expect(days).toMatchObject([
    { dayKey: '2026-03-01', workedMinutes: 600, payableMinutes: 600, overtimeMinutes: 120, nightMinutes: 360 },
    { dayKey: '2026-03-02', workedMinutes: 240, nightMinutes: 120, status: 'needs_review' },
    { dayKey: '2026-03-04', workedMinutes: 0, leaveType: 'CO', leaveStatus: 'approved' },
    { dayKey: '2026-03-05', status: 'updating' },
  ]);
  // 0 would say that it has approved nothing, while a person has yet to look at the hours.
  expect(days[1]).not.toHaveProperty('payableMinutes');
  const { page } = await client.query(entries, { ...month, paginationOpts });
  // Newest first. The shadowed entry is still listed although it adds no minutes, while the
  // withdrawn one and the one from February are left out.
  expect(page.map(({ dayKey }: { dayKey: string }) => dayKey)).toEqual(['2026-03-02', '2026-03-01', '2026-03-01']);

  const limits = { recentEntryLimit: 5, projectLimit: 5 };
  const bootstrap = await client.query(anyApi.mobileSessionBootstrap.getMobileSessionBootstrapV2, {
    sessionToken,
    ...limits,
  });
  // Worked time is 600 + 240 and night time 360 + 120. The payable sum has only the 600, as 2
  // March has no approved figure yet.
  expect(bootstrap.payroll).toMatchObject({
    days,
    month: { workedMinutes: 840, payableMinutes: 600, nightMinutes: 480 },
  });
});

test('a day that awaits the office has no approved figure, refused hours count in no month, and the profile’s is payroll’s to the minute', async () => {
  // 8.02 hours are 481.2 minutes, which each day rounds to 481. The month must add the rounded
  // days, 1443, where rounding the sum of 1443.6 would give 1444.
  for (const day of ['2026-03-09', '2026-03-10', '2026-03-11']) work(day, 8, 8.02);
  backend.controls.judgeEntry({ entryId: work('2026-03-12', 8, 8), verdict: 'rejected' });
  const { payroll, dashboardStats } = await client.query(anyApi.mobileSessionBootstrap.getMobileSessionBootstrapV2, {
    sessionToken,
    recentEntryLimit: 1,
    projectLimit: 1,
  });
  const [awaiting, rejected] = ['2026-03-11', '2026-03-12'].map((wanted) =>
    payroll.days.find(({ dayKey }: { dayKey: string }) => dayKey === wanted),
  );
  expect([awaiting.workedMinutes, awaiting.payableMinutes, rejected.payableMinutes]).toEqual([481, undefined, 0]);
  expect([rejected.workedMinutes, payroll.month.workedMinutes]).toEqual([480, 840 + 3 * 481]);
  expect(dashboardStats.monthHours * 60).toBeCloseTo(payroll.month.workedMinutes);
});

// Each row gives visits in hours from midnight of 10 June, then the overtime minutes of 10 and 11
// June. The long night shows the rule: midnight splits it into 4 and 6 hours, but as one shift of
// 10 it has 120 minutes of overtime on its first day.
test.each<[string, [from: number, until: number][], number[]]>([
  [
    'a long day',
    [
      [7, 11],
      [12, 18],
    ],
    [120, 0],
  ],
  [
    'a day on which he came twice',
    [
      [6, 10],
      [17, 23],
    ],
    [120, 0],
  ],
  ['a long night', [[20, 30]], [120, 0]],
  [
    'one with an hour outside after midnight',
    [
      [20, 25],
      [26, 31],
    ],
    [120, 0],
  ],
  [
    'two ordinary nights with such an hour',
    [
      [22, 25],
      [26, 30],
      [46, 54],
    ],
    [0, 0],
  ],
  [
    'a late shift and the next early one',
    [
      [14, 22],
      [30, 38],
    ],
    [0, 0],
  ],
])('overtime goes by the shift: %s', (what, visits, expected) => {
  // The length of the title picks the year, so that no row meets the hours of another. A new row
  // needs a title of a different length.
  const year = 2000 + what.length;
  for (const [from, until] of visits) work(`${year}-06-10`, from, until - from);
  const days = backend.change((db) => payrollDaysOf(db, workerId, [`${year}-06-10`, `${year}-06-11`]));
  // The second day may have no row of its own, but where it has one, its overtime must match too.
  expect(days.map(({ overtimeMinutes }) => overtimeMinutes)).toEqual(expected.slice(0, days.length));
});

test('approved again, hours keep the time of their approval until the visit has ended anew', () => {
  const entryId = work('2026-02-10', 8, 4);
  const approvedAt = romaniaWallTimeToInstant('2026-02-10', 12);
  // Both calls first set the same old time, so only the verdict left by the first call can make
  // the second keep it.
  const approveAgain = () => {
    backend.change((db) => db.patch('timeEntries', entryId, { approvedAt }));
    return backend.controls.judgeEntry({ entryId, verdict: 'approved' }).approvedAt;
  };
  expect([approveAgain(), approveAgain()]).toEqual([NOW, approvedAt]);
});

test.each([
  ['a stranger', { sessionToken: 'made-up' }],
  ['a month that is none', { monthKey: '2026-13' }],
])('%s is refused, not told of an empty month', async (_, changes) => {
  // Each case spoils one argument and leaves the other valid, so the refusal can only come from
  // that one.
  const args = { sessionToken, monthKey: '2026-03', ...changes };
  const refusal = { data: { code: expect.any(String) } };
  await expect(client.query(payroll, args)).rejects.toMatchObject(refusal);
  await expect(client.query(entries, { ...args, paginationOpts })).rejects.toMatchObject(refusal);
});
