/*
 * Checks whether a moment belongs to the present shift or to an earlier one, by giving readShifts
 * a faked clock and a faked ledger. Visits, the moment and the time now are hours counted from the
 * midnight that opens one day: 24.2 is 00:12 on the next day, and 46 is 22:00 that evening.
 */
import { clock } from '#platform/clock';
import { findOfflineV2Store } from '@/database/findLedger';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { readShifts } from './knownShifts';
import { phoneRow } from './testing';

jest.mock('@/database/findLedger', () => ({
  ...jest.requireActual('@/database/findLedger'),
  findOfflineV2Store: jest.fn(() => null),
}));

const DAY = '2026-06-10';
const at = (hours: number) => romaniaWallTimeToInstant(DAY, hours);

type Visit = [from: number, hours: number | null];

test.each<[string, visits: Visit[], begunAt: number, now: number, isPresent: boolean]>([
  ['before midnight, in the same night', [[22, null]], 23.8, 24.2, true],
  ['before midnight, by whoever came in the afternoon and is still there', [[15, null]], 23.8, 24.2, true],
  ['before midnight, by whoever forgot to leave', [[15, null]], 23.8, 40, false],
  ['in the evening after a day’s work', [[7, 9]], 23.8, 24.2, false],
  [
    'after midnight, before another night began on the same date',
    [
      [22, 8],
      [46, null],
    ],
    29,
    47,
    false,
  ],
])('an entry is of the present shift or of an earlier one: begun %s', async (_, visits, begunAt, now, isPresent) => {
  jest.spyOn(clock, 'now').mockReturnValue(at(now));
  // Without a signed-in worker readShifts asks for empty ids. Rows of any other owner would fail
  // the ownership check, and since that error is caught there, the case would run with no visits
  // at all.
  const owner = { companyId: '', workerId: '' };
  const rows = visits.map(([from, hours]) => phoneRow(DAY, from, hours, owner));
  jest.mocked(findOfflineV2Store).mockReturnValue({
    listAttendanceHistory: async () => ({ rows, nextCursor: null }),
    getLatestAttendanceHistoryEntry: async () => null,
    getOpenEntryForWorker: async () => null,
  } as never);
  expect((await readShifts()).isPresent(at(begunAt))).toBe(isPresent);
});
