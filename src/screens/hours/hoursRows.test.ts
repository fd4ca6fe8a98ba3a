/*
 * Checks how phone visits, office entries and payroll days become the rows of the hours list, and
 * which badge, hours and sync text an entry then gets. Entries mostly go through the real merge
 * and buildHoursRows before they are judged, so a change in the merge can fail these tests too.
 * The days are fixed, with noon of TODAY as the present, and the expected texts are the Romanian
 * ones.
 */
import { describeRecentEntry } from '@/services/hours/entryWording';
import { phoneRow, serverEntry } from '@/services/hours/testing';
import { type DisplayTimeEntry, mergeLocalEntries } from '@/services/hours/timeEntryDisplay';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { describeEntryDetails } from './entryDetails';
import { buildHoursRows, entryBadge, hoursToSend } from './hoursRows';

const [DAY, TODAY] = ['2026-06-10', '2026-06-15'];
const NOW = romaniaWallTimeToInstant(TODAY, 12);

interface Sources {
  serverEntries?: object[];
  localRows?: object[];
  payrollDays?: PayrollDay[];
}

/**
 * Merges first, as buildHoursRows expects visits in which phone and server are already joined.
 */
const rowsOf = ({ serverEntries, localRows, payrollDays }: Sources) =>
  buildHoursRows({ visits: mergeLocalEntries(serverEntries, localRows), payrollDays, todayKey: TODAY });

// DAY is known to server, phone and payroll, yet yields one row. The shadowed entry is gone, and
// the one without a date becomes "unknown", which sorts above the dates. Of the payroll days,
// 2026-06-11 stays for its leave; 2026-06-12 has neither minutes nor leave, and 2026-06-16 lies
// after TODAY.
test('each visit is listed once, and payroll only fills the days without one', () => {
  const running = phoneRow(TODAY, 8, null, { syncState: 'pending' });
  const rows = rowsOf({
    serverEntries: [
      serverEntry(DAY, 8, 8),
      serverEntry('2026-06-09', 8, 8, { payrollStatus: 'shadowed_by_canonical' }),
      serverEntry('2026-06-01', 8, 8, { date: undefined }),
    ],
    localRows: [running, phoneRow(DAY, 8, 8)],
    payrollDays: [
      { dayKey: DAY, workedMinutes: 480, leaveType: 'CO' },
      { dayKey: '2026-06-11', workedMinutes: 0, leaveType: 'CO' },
      { dayKey: '2026-06-12', workedMinutes: 0 },
      { dayKey: '2026-06-16', workedMinutes: 0, leaveType: 'CO' },
    ],
  });
  expect(rows.map(({ dateKey, entry }) => `${dateKey} ${entry ? 'entry' : 'payroll'}`)).toEqual([
    'unknown entry',
    `${TODAY} entry`,
    '2026-06-11 payroll',
    `${DAY} entry`,
  ]);
});

// Both office parts carry the ids of one phone visit, so they compete for the same key. The first
// in the list keeps the phone's id; the second gets its own _id appended. Equal keys would make
// React mix up the two rows.
test('each part of a visit that the office has divided is opened by itself', () => {
  const visit = phoneRow(DAY, 8, 9);
  const part = { checkInOperationId: visit.checkInOperationId, mobileSegmentId: visit.localEntryId };
  const [afternoon, morning] = rowsOf({
    serverEntries: [serverEntry(DAY, 13, 4, part), serverEntry(DAY, 8, 3, part)],
    localRows: [{ ...visit, _id: `server-${DAY}-13` }],
  });
  expect(afternoon!.key).toBe(visit.localEntryId);
  expect(morning!.key).not.toBe(afternoon!.key);
});

// Counted are the 7 hours of 2026-06-11, which the office lacks, and the 5 of 2026-06-12, where it
// has the arrival but no departure. Not counted are the 9 hours that both have, the visit still
// running today, and the 3 hours of May, which belong to another month.
test('what the phone has yet to send is told beside the company’s totals, which lack it', () => {
  const rows = rowsOf({
    serverEntries: [serverEntry(DAY, 8, 9), serverEntry('2026-06-12', 8, null)],
    localRows: [
      phoneRow(DAY, 8, 9),
      phoneRow('2026-06-11', 8, 7, { syncState: 'pending' }),
      phoneRow('2026-06-12', 8, 5, { syncState: 'pending', serverEntryId: 'server-2026-06-12-8' }),
      phoneRow(TODAY, 8, null, { syncState: 'pending' }),
      phoneRow('2026-05-29', 8, 3, { syncState: 'pending' }),
    ],
  });
  expect(hoursToSend(rows, '2026-06')).toBe(7 + 5);
});

/**
 * Sends a lone phone row through the merge and the list, so the entry has the marks that the badge
 * depends on.
 */
const local = (row: object) => rowsOf({ localRows: [row] })[0]!.entry!;
const [WAITING, CONFIRMED, SERVED] = [
  'salvat pe telefon · confirmare în așteptare',
  'confirmarea operației a fost primită',
  'date primite de la server',
];

/** A visit from eight to seven, as the phone has it, that the office has approved. */
const approved = (from: number, hours: number, official: object, onPhone: object = {}) =>
  rowsOf({
    serverEntries: [
      serverEntry(DAY, from, hours, {
        payrollStatus: 'approved',
        approvedAt: NOW,
        checkInOperationId: `in-${DAY}-8`,
        ...official,
      }),
    ],
    localRows: [phoneRow(DAY, 8, 11, onPhone)],
  })[0]!.entry!;

/**
 * Marks the office's hours as a correction. Spread into an official entry, it makes differing
 * hours read as the company's decision.
 */
const corrected = { sourceCorrectionRevision: 1 };
/** The office pays only the hours until he was last seen. */
const REFUSED = approved(8, 2, corrected);

// Columns are the entry, its badge, its hours and its sync text. With NOW at noon on 2026-06-15,
// an arrival at 22 the evening before is 14 hours old and still a running shift; one at 8 on
// 2026-06-10 is five days old and counts as left open. In the kiosk case 7.9 + 11.1 and 8 + 11
// both end at 19, and 11.1 hours read as 11h 6m.
test.each<[DisplayTimeEntry, string | undefined, string, string]>([
  [local(phoneRow(TODAY, 8, null)), 'ÎN TURĂ', 'În tură', CONFIRMED],
  [serverEntry('2026-06-14', 22, null), 'ÎN TURĂ', 'În tură', SERVED],
  [serverEntry(DAY, 8, null), 'fără ieșire', 'Neînchis', SERVED],
  [serverEntry(DAY, 8, 2, { operationalState: 'interrupted' }), 'plecare neclarificată', 'Neclarificat', SERVED],
  [local(phoneRow(DAY, 8, 2, { syncState: 'pending' })), 'de trimis', '2h 0m', WAITING],
  [
    local(phoneRow(DAY, 8, 2, { syncState: 'resolved_by_review', needsReview: true })),
    'de clarificat',
    '2h 0m',
    WAITING,
  ],
  [
    local(phoneRow(DAY, 8, 2, { syncState: 'resolved_by_review', serverEntryId: 'taken-over' })),
    undefined,
    '2h 0m',
    CONFIRMED,
  ],
  [local(phoneRow(DAY, 8, 2, { syncState: 'resolved_by_review' })), 'Respins', '—', CONFIRMED],
  [local(phoneRow(DAY, 8, null, { isWithdrawn: true })), 'Respins', '—', CONFIRMED],
  [local(phoneRow(DAY, 8, null, { isWithdrawn: true, operationalState: 'interrupted' })), 'Respins', '—', CONFIRMED],
  [serverEntry(DAY, 8, 0, { payrollStatus: 'locked_paid', approvalStatus: 'rejected' }), 'Plătit', '0 min', SERVED],
  [serverEntry(DAY, 8, 2, { approvalStatus: 'confirmed', hoursWorked: -1 }), 'Aprobat', '—', SERVED],
  [
    serverEntry(DAY, 8, 2, { approvalStatus: 'approved', hasConflict: true, _isLocal: true }),
    undefined,
    '2h 0m',
    'diferență între telefon și server · în verificare',
  ],
  [REFUSED, 'Aprobat', '2h 0m', 'firma are alte ore decât telefonul'],
  // His phone tells of a later departure, on which nobody has decided yet.
  [
    approved(8, 2, corrected, { syncState: 'pending', needsReview: true }),
    'Aprobat',
    '2h 0m',
    'diferență între telefon și server · în verificare',
  ],
  // The kiosk saw him come before his phone did.
  [approved(7.9, 11.1, {}), 'Aprobat', '11h 6m', SERVED],
  [approved(8, 11, { ...corrected, breakMinutes: 30, hoursWorked: 10.5 }), 'Aprobat', '10h 30m', SERVED],
])('badge, hours and way to the server, case %#', (entry, badge, hours, transport) => {
  // NOW is passed in, so whether a visit is open or stale does not depend on the day the tests
  // run.
  const { isOpen, isStaleOpen, hoursLabel } = describeRecentEntry(entry, NOW);
  const found = [entryBadge(entry, isOpen, isStaleOpen)?.label, hoursLabel, describeEntryDetails(entry).at(-1)!.value];
  expect(found).toEqual([badge, hours, transport]);
});

test('who is paid other hours than his phone has recorded sees both', () => {
  // The phone saw him from 8 for 11 hours, hence 19:00, while the office pays 2.
  expect(describeEntryDetails(REFUSED)).toContainEqual({ label: 'Telefon', value: '08:00 → 19:00 · 11h 0m' });
});

test('the details name the day in Romania, and only what the entry records', () => {
  // Keyed by label, so a test can name the lines it cares about and ignore the others.
  const detailsOf = (changes: object) =>
    Object.fromEntries(describeEntryDetails(serverEntry(DAY, 8, 8, changes)).map(({ label, value }) => [label, value]));
  // The break arrives as text with a fraction and is still told as 30 whole minutes.
  expect(
    detailsOf({ breakMinutes: '29.6', source: 'kiosk', payrollStatus: 'rejected', rejectedAt: NOW }),
  ).toMatchObject({
    Ziua: 'miercuri, 10 iunie',
    Pauză: 'pauză dedusă: 30 min (regula firmei)',
    Cum: 'pontat la chioșc',
    Aprobare: 'Respins · 15 iun. 2026',
  });
  // A break of 0 and a source without a label leave no line behind. The exact list of keys would
  // also reveal a line added by mistake.
  expect(Object.keys(detailsOf({ breakMinutes: 0, source: 'app' }))).toEqual([
    'Ziua',
    'Interval',
    'Durată',
    'Aprobare',
    'Sincronizare',
  ]);
});
