/*
 * Checks the month's account of worked days and what is built on it: the pay summary, the payslip
 * preview and the days on which the phone saw the worker but the hours do not fit. Entries and
 * payroll days become a ledger, location samples are grouped by day, and the search for suspect
 * days compares the two, optionally with the phone's own visits. Time stands still at noon on 15
 * June 2026, so an open visit of that day is still running while one of 10 June was left open.
 */
import type { AttendanceHistoryRow } from '@/database/offlineV2';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { shiftsOf } from '@/utils/shifts';
import { buildMonthLedger, type LedgerEntry } from './monthLedger';
import { derivePayrollSummary, derivePayslipPreview } from './payrollSummary';
import { findSuspectDays, groupSampleRowsByDay } from './suspectDays';
import { phoneRow, serverEntry } from './testing';

const [DAY, TODAY] = ['2026-06-10', '2026-06-15'];
const approved = { payrollStatus: 'approved' };

const NOW = romaniaWallTimeToInstant(TODAY, 12);
const ledgerOf = (entries: LedgerEntry[], payrollDays: PayrollDay[] = []) =>
  buildMonthLedger({ entries, payrollDays, monthKey: '2026-06', now: NOW });

describe('a day of the ledger', () => {
  const two = [serverEntry(DAY, 7, 3, approved), serverEntry(DAY, 12, 4, approved)];
  // Each case gives the entries, the payroll of that day and the fields expected. Payroll minutes
  // replace the 3 + 4 hours of the entries only when there are some: 480 give 8 hours, 0 leaves 7.
  // One entry in review or not judged decides the state of the whole day, although the other two
  // are approved.
  test.each<[string, LedgerEntry[], Omit<PayrollDay, 'dayKey'> | null, object]>([
    ['without payroll', two, null, { state: 'approved', hours: 7, payableHours: 7 }],
    ['with payroll minutes', two, { workedMinutes: 480, payableMinutes: null }, { hours: 8, payableHours: 0 }],
    ['with no payroll minutes', two, { workedMinutes: 0 }, { hours: 7, payableHours: 7 }],
    [
      'one entry in review',
      [...two, serverEntry(DAY, 17, 1, { approvalStatus: 'needs_review' })],
      null,
      { state: 'pending_review' },
    ],
    ['one entry not judged', [...two, serverEntry(DAY, 17, 1)], null, { state: 'worked_unverified' }],
    ['left open since then', [serverEntry(DAY, 7, null)], null, { state: 'worked_unverified' }],
    [
      'a replaced entry',
      [serverEntry(DAY, 7, 3, { payrollStatus: 'shadowed_by_canonical' })],
      null,
      { state: 'free', hours: 0, entryIds: [] },
    ],
    ['leave', two, { leaveType: 'CO', leaveStatus: 'approved' }, { state: 'leave', leaveType: 'CO' }],
    [
      'refused leave',
      [],
      { leaveType: 'CO', leaveStatus: 'rejected' },
      { state: 'free', leaveType: null, leaveStatus: null },
    ],
  ])('%s', (_, entries, payroll, expected) => {
    // The days start at 1 June, so index 9 is 10 June.
    expect(ledgerOf(entries, payroll ? [{ dayKey: DAY, ...payroll }] : []).days[9]).toMatchObject(expected);
  });
});

test('a month holds its own Romania days, and leave is no day worked', () => {
  // Midnight on 1 June in Romania is still 31 May in UTC, so days cut by UTC would put these 2
  // hours into the wrong month.
  const entries = [serverEntry('2026-05-31', 23, 1), serverEntry('2026-06-01', 0, 2), serverEntry(TODAY, 8, null)];
  // 2 hours of entries and 480 minutes of payroll make 10 worked hours, but the leave day adds
  // none to the days worked. The July row must stay out, or overtime would be 1.5 instead of 0.5.
  const payroll = [
    { dayKey: DAY, workedMinutes: 480, overtimeMinutes: 30, leaveType: 'CO' },
    { dayKey: '2026-07-01', workedMinutes: 60, overtimeMinutes: 60 },
  ];
  const { days, totals } = ledgerOf(entries, payroll);
  expect([days.length, days[0]!.hours, days[14]!.state, days[15]!.state]).toEqual([30, 2, 'open', 'future']);
  expect(totals).toEqual({ worked: 10, payable: 10, overtime: 0.5, daysWorked: 1, leaveDays: 1 });
});

describe('pay', () => {
  test('overtime alone is nothing to show, and a month that is none has no name', () => {
    const payroll = { periodMonthKey: '2026-13', month: { overtimeMinutes: 60 } };
    expect(derivePayrollSummary(payroll)).toMatchObject({ hasData: false, monthLabel: null });
    expect(derivePayslipPreview(payroll)).toBeNull();
  });

  test('minutes may come as texts, and leave is counted by its type', () => {
    const leave = (leaveType: string, leaveStatus = 'approved') => ({ dayKey: DAY, leaveType, leaveStatus });
    // Three leaves share one day and are still counted one by one, as two CO and one CM; the
    // refused one is left out.
    const payroll = {
      periodMonthKey: '2025-03',
      month: { workedMinutes: '480', payableMinutes: null, nightMinutes: 90 },
      days: [leave('CO'), leave('CO'), leave('CM'), leave('CO', 'rejected')],
    };
    expect(derivePayrollSummary(payroll).monthLabel).toBe('martie 2025');
    expect(derivePayslipPreview(payroll)).toMatchObject({
      workedHours: 8,
      payableHours: 0,
      nightHours: 1.5,
      leaveBreakdown: [
        { type: 'CO', days: 2 },
        { type: 'CM', days: 1 },
      ],
    });
  });
});

describe('suspect days', () => {
  // Spreads the samples evenly from 07:00, the first and the last exactly the given minutes apart;
  // dividing by count - 1 needs at least two samples. A null project stands for a sample outside
  // any site.
  const seen = (day: string, count: number, minutes: number, projectId: string | null = 'bloc') =>
    Array.from({ length: count }, (_, index) => ({
      timestamp: romaniaWallTimeToInstant(day, 7) + (index * minutes * 60_000) / (count - 1),
      projectId,
    }));
  const find = (stamps: ReturnType<typeof seen>, entries: LedgerEntry[] = []) =>
    findSuspectDays(ledgerOf(entries), groupSampleRowsByDay(stamps));

  // The limits are tried from both sides: 20 samples over 60 minutes are enough, while 19 at the
  // site or a stay of 59 minutes are not. Samples outside do not add to the number but can
  // lengthen the stay, here from 30 to 90 minutes. Of 7 hours seen, 3 recorded are too few and
  // 3.5, the half, are accepted.
  test.each<[string, ReturnType<typeof seen>, LedgerEntry[], string | undefined]>([
    ['presence without hours', seen(DAY, 20, 60), [], 'no_entry_with_presence'],
    ['too few samples in the zone', [...seen(DAY, 19, 400), ...seen(DAY, 9, 400, null)], [], undefined],
    ['too short a stay', seen(DAY, 25, 59), [], undefined],
    ['a stay widened from outside', [...seen(DAY, 25, 30), ...seen(DAY, 2, 90, null)], [], 'no_entry_with_presence'],
    ['3 of 7 hours', seen(DAY, 25, 420), [serverEntry(DAY, 7, 3)], 'short_entry_vs_presence'],
    ['3.5 of 7 hours', seen(DAY, 25, 420), [serverEntry(DAY, 7, 3.5)], undefined],
    ['a running shift', seen(TODAY, 25, 240), [serverEntry(TODAY, 7, null)], undefined],
  ])('%s', (_, stamps, entries, reason) => {
    expect(find(stamps, entries)[0]?.reason).toBe(reason);
  });

  describe('with what the phone has recorded', () => {
    // Hides the outer helper of the same name: here the samples are grouped by the shifts that
    // entries and visits form, and the search also gets the visits and the present time.
    const find = (stamps: ReturnType<typeof seen>, entries: LedgerEntry[], visits: AttendanceHistoryRow[]) =>
      findSuspectDays(ledgerOf(entries), groupSampleRowsByDay(stamps, shiftsOf([...entries, ...visits])), {
        visits,
        now: NOW,
      });
    // The samples start at 07:00, and 15 hours more move them to 22:00.
    const night = (day: string, hours: number) =>
      seen(day, 60, hours * 60).map((stamp) => ({ ...stamp, timestamp: stamp.timestamp + 15 * 3_600_000 }));
    const days = (suspects: ReturnType<typeof find>) => suspects.map(({ dayKey }) => dayKey);

    test('who lives where he is seen away from any site was not at work yesterday until noon', () => {
      const evening = seen(DAY, 25, 480);
      // Seen at no site from 15:00 until 07:00 the next morning. The samples after midnight must
      // open a day of their own instead of lengthening the day of work.
      const atHome = seen(DAY, 90, 16 * 60, null).map((one) => ({ ...one, timestamp: one.timestamp + 8 * 3_600_000 }));
      const [day, next] = groupSampleRowsByDay([...evening, ...atHome]);
      expect([day!.dayKey, next?.dayKey]).toEqual([DAY, '2026-06-11']);
    });

    test('a night counts for the day on which it began, also while it lasts', () => {
      const nights = ['2026-06-11', '2026-06-12', '2026-06-13'];
      const visits = nights.map((day) => phoneRow(day, 22, 8));
      const entries = nights.map((day) => serverEntry(day, 22, 8));
      // He is still seen on his way out.
      const stamps = nights.flatMap((day) => night(day, 8.25));
      // Each shift ends at 06:00 and the samples at 06:15; the last quarter of an hour must still
      // count for the evening before.
      expect(days(find(stamps, entries, visits))).toEqual([]);

      // 14 hours from 22:00 on 14 June reach exactly the present noon. The running shift has to be
      // recognised from the phone's visit alone and, below, from the server's entry alone.
      const running = [phoneRow('2026-06-14', 22, null)];
      expect(days(find(night('2026-06-14', 14), [], running))).toEqual([]);
      expect(days(find(night('2026-06-14', 14), [serverEntry('2026-06-14', 22, null)], []))).toEqual([]);

      // Without its entry and its visit, the first night is the only one left to ask about.
      const [missing] = find(stamps, entries.slice(1), visits.slice(1));
      expect(missing!.suggestedDispute.prefillMessage).toMatch(/^Pe 11 iunie .* între 22:00–06:15, dar ziua nu apare/);
    });

    test('nor do its hours seem to be missing where he was outside after midnight', () => {
      // 22:00 to 00:30 and 01:00 to 06:00 are one night of 7.5 hours. Measured by the first visit
      // alone, 2.5 of 8 hours would look too short.
      const visits = [phoneRow('2026-06-11', 22, 2.5), phoneRow('2026-06-12', 1, 5)];
      expect(days(find(night('2026-06-11', 8), [], visits))).toEqual([]);
    });

    // Each case changes one visit from 07:00 on a day with 8 hours of samples and names the days
    // that become suspect. In review even 2 of 8 hours raise no question, and an interrupted visit
    // raises one only while it still needs review.
    test.each<[string, Partial<AttendanceHistoryRow>, number | null, string[]]>([
      ['unsent', { syncState: 'pending' }, 8, []],
      ['in review', { needsReview: true, syncState: 'failed' }, 2, []],
      ['left open since then', {}, null, [DAY]],
      ['left at an unknown time', { operationalState: 'interrupted', needsReview: true }, null, [DAY]],
      ['whose unknown end the office has decided', { operationalState: 'interrupted' }, null, []],
      ['sent, and not yet in the list of the server', {}, 8, []],
      ['refused by the office', { isWithdrawn: true }, 8, [DAY]],
    ])('a visit %s', (_, changes, hours, suspects) => {
      expect(days(find(seen(DAY, 25, 480), [], [phoneRow(DAY, 7, hours, changes)]))).toEqual(suspects);
    });
  });

  test('who left without a word is asked about it the next morning, also by a phone that never saw him', () => {
    // 31 May lies outside the June ledger and there are no samples, so the suspect day can come
    // only from the open visit. The one begun today at 07:00 is still running and is not asked
    // about.
    const lastOfMonth = phoneRow('2026-05-31', 8, null);
    const [suspect, ...others] = findSuspectDays(ledgerOf([]), [], {
      visits: [lastOfMonth, phoneRow(TODAY, 7, null)],
      now: NOW,
    });
    expect(others).toEqual([]);
    expect(suspect).toMatchObject({
      dayKey: '2026-05-31',
      suggestedDispute: { prefillMessage: 'Pe 31 mai am venit la muncă la 08:00, dar pontajul nu are ora plecării.' },
    });
  });

  test('the three newest are offered, each with its message', () => {
    const stamps = ['01', '02', '03', '04', '05'].flatMap((day) => seen(`2026-06-${day}`, 25, 480));
    // The sample without a valid time must neither break the grouping nor form a day. On 5 June 3
    // of 8 hours are recorded, which gives the message about short hours; the other days have no
    // entry.
    const suspects = find([...stamps, { timestamp: Number.NaN, projectId: 'bloc' }], [serverEntry('2026-06-05', 7, 3)]);
    expect(suspects.map(({ dayKey }) => dayKey)).toEqual(['2026-06-05', '2026-06-04', '2026-06-03']);
    expect(suspects.slice(0, 2).map(({ suggestedDispute }) => suggestedDispute.prefillMessage)).toEqual([
      expect.stringMatching(/^Pe 5 iunie am fost .* între \d\d:\d\d–\d\d:\d\d, dar pontajul arată doar 3h\.$/),
      expect.stringMatching(/^Pe 4 iunie .*, dar ziua nu apare pontată\.$/),
    ]);
  });
});
