/*
 * Runs a whole restore, from an old phone's copy to the finished ledger, and compares the visits
 * before and after.
 */
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { type OldVisit, withRestores } from './testing';

const world = withRestores();

/**
 * Drops the keys but keeps the order, so the comparison also needs both exports to list the visits
 * alike.
 */
const visitsIn = (rows: Record<string, object>) =>
  Object.entries(rows)
    .filter(([key]) => key.startsWith('time_entries_v2/'))
    .map(([, row]) => row);

test('visits whose operations were sent a month ago, and of which no trace is left in the copy, come back as they were', async () => {
  // The visits lie 4 hours apart and the longest lasts 3 + 29/77, about 3.38 hours, so none
  // overlap. Most lengths are fractions that rounding would change.
  const lastMonth = Array.from(
    { length: 30 },
    (_, index): OldVisit => ({ by: 'application', hoursAgo: 150 - index * 4, hours: 3 + index / 7 / 11 }),
  );
  const before = await world.liveOnOldPhone([
    ...lastMonth,
    { by: 'core', hoursAgo: 28, hours: 3.7, next: 'retire' },
    { by: 'core', hoursAgo: 20, hours: 5.3, next: 'send' },
  ]);
  const { rows, nativeRows } = world.copy();
  expect(Object.keys(rows).filter((key) => key.startsWith('outbox_v2/'))).toHaveLength(2);
  expect(Object.keys(nativeRows)).toHaveLength(4);

  const receipt = await world.approvedRestore();
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(receipt, 'restore', options);
  // 30 visits of the application and 2 of the core make 32 entries.
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 32, operations: 2 } });
  expect(visitsIn(await exportedRows())).toEqual(visitsIn(before));
});
