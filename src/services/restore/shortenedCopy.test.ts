/*
 * Cuts a copy short at many points and checks what a restore makes of the rest. The first test
 * walks each shortened copy through download, indexing, reconciling and validation in a fresh
 * staging file; the second runs a whole restore and compares the visits with those of the old
 * phone.
 */
import { HOUR } from '@/services/offlineSync/testing/visits';
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { downloadCopy, finish, openFreshStaging, withRestores } from './testing';
import { copyToShorten } from './testing/shortenedCopy';

const world = withRestores();

/**
 * Only rows with a date_key count as visits, each reduced to its two times.
 */
const visitsIn = (rows: Record<string, Record<string, unknown>>) =>
  Object.values(rows)
    .filter((row) => 'date_key' in row)
    .map((row) => [row.check_in_ts, row.check_out_ts]);

test('wherever a copy ends, nobody has to look at it, unless it lost an arrival of which the core knows nothing', async () => {
  await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 60, hours: 3, next: 'copy' },
    { by: 'core', hoursAgo: 50, hours: 3, next: 'take' },
    // He forgets to leave, which the next visit finds.
    { by: 'application', hoursAgo: 12 },
    { by: 'application', hoursAgo: 10, hours: 2 },
  ]);
  const copy = copyToShorten(world.backend());
  // Thirteen hours take in the visits of 12 and 10 hours ago and leave out those of 50 and 60.
  const isLostArrival = ({ record }: (typeof copy.changes)[number]) =>
    Number(record.check_in_ts) > Date.now() - 13 * HOUR &&
    record.check_out_ts === null &&
    record.operational_state !== 'interrupted' &&
    record.status !== 'interrupted_local';
  const ends = copy.changes.filter(({ sourceTable }) => sourceTable !== 'outbox_v2');
  // Guards the loop: with too few ends it would prove little.
  expect([ends.length > 10, ends.filter(isLostArrival).length]).toEqual([true, 4]);
  for (const end of ends) {
    copy.endWith(end);
    const db = await openFreshStaging();
    const restore = await world.openRestore(db, await world.approvedRestore());
    const { staging, scope, lookup } = restore;
    await downloadCopy(restore);
    await finish(() => staging.indexNext(scope));
    await finish(() => staging.reconcileNext(scope, (operations) => lookup({ operations }), Date.now));
    const { review } = await finish(() => staging.validateNext(scope));
    // The end stands on both sides so that a failure shows which one it was.
    expect([end, review > 0]).toEqual([end, isLostArrival(end)]);
    await db.close();
  }
}, 60_000);

test('a visit of which the copy has only a part is restored from what the core had recorded', async () => {
  const before = await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 60, hours: 3, next: 'copy' },
    { by: 'core', hoursAgo: 20, hours: 3, next: 'take' },
  ]);
  const copy = copyToShorten(world.backend());
  // Cuts the copy right at its last change to a time entry.
  copy.endWith(copy.changes.findLast(({ sourceTable }) => sourceTable === 'time_entries_v2')!);
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(await world.approvedRestore(), 'restore', options);
  // Two visits, each with an arrival and a departure, make four operations.
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 2, operations: 4, historicalInterruptions: 0 } });
  expect(visitsIn(await exportedRows())).toEqual(visitsIn(before));
});
