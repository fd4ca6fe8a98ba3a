/*
 * Tests the attendance history through a real test store: paging, cursors, accepted ranges and the
 * values derived for a row. Paging tests fill the store with openHistory, which commits check-ins
 * and then closes them by SQL. Tests of clock offset and last sighting go through the store's own
 * check-in and check-out instead, because those values come from the payloads.
 */
import { commitCheckInTx } from './commits';
import type { AttendanceHistoryQuery } from './history';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

/**
 * From the first to the last day are 30 days, the widest range that the history accepts.
 */
const JULY: AttendanceHistoryQuery = { ...OWNER, fromDateKey: '2024-07-01', throughDateKey: '2024-07-31' };

/** Closed entries, `perDay` of them on each day with one and the same check-in time. */
async function openHistory(days: number, perDay: number) {
  const opened = await openTestStore();
  for (let day = 0; day < days; day += 1) {
    for (let nth = 0; nth < perDay; nth += 1) {
      // Both numbers count from 0: "3-2" is the third entry of 4 July.
      const id = `${day}-${nth}`;
      const dateKey = `2024-07-${String(day + 1).padStart(2, '0')}`;
      const ids = { sessionId: `session-${id}`, entryId: `entry-${id}`, outboxId: `outbox-${id}` };
      await commitCheckInTx(opened.database, checkIn(id, { dateKey, checkInTs: NINE + day * 24 * HOUR }), ids, NINE);
      // This and the next update have no WHERE and touch all earlier rows too, which then merely
      // get the same values again.
      await opened.database.run(`UPDATE sessions SET status = 'closed_local'`);
      await opened.database.run(
        `UPDATE time_entries_v2 SET check_out_ts = check_in_ts + ${HOUR}, hours_worked = 1, operational_state = 'closed'`,
      );
    }
  }
  return opened;
}

test('pages show every entry once, newest first', async () => {
  const { store } = await openHistory(4, 3);
  const seen: string[] = [];
  let cursor: string | null | undefined;
  do {
    // The fractional size has to become a whole number before it reaches LIMIT. Entries of one day
    // share their check-in time, so where a page ends within a day only the entry id tells what
    // comes next.
    const page = await store.listAttendanceHistory({ ...JULY, pageSize: 5.9, cursor });
    seen.push(...page.rows.map((row) => row.localEntryId));
    cursor = page.nextCursor;
  } while (cursor);
  expect(seen).toEqual(
    ['3-2', '3-1', '3-0', '2-2', '2-1', '2-0', '1-2', '1-1', '1-0', '0-2', '0-1', '0-0'].map((id) => `entry-${id}`),
  );
  // Twelve entries fill a page of twelve exactly, and a full page alone must not promise another
  // one.
  expect((await store.listAttendanceHistory({ ...JULY, pageSize: 12 })).nextCursor).toBeNull();
  expect((await store.listAttendanceHistory({ ...JULY, workerId: 'another' })).rows).toEqual([]);
});

test('a visit that has ended tells by which clock it is', async () => {
  const { store } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in', { payload: { device_clock_offset_ms: -HOUR } }));
  await store.commitCheckOut(checkOut(visit, 'out'));
  expect((await store.listAttendanceHistory(JULY)).rows).toMatchObject([{ clockOffsetMs: -HOUR }]);
});

test('a departure that nothing proves tells until when he was seen', async () => {
  const { store } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in'));
  // Both parts are needed: the last sighting is read only for an entry that needs review.
  const payload = { requiresReview: true, health_counters: { lastSeenAt: NINE + HOUR } };
  await store.commitCheckOut(checkOut(visit, 'out', { payload }));
  expect((await store.listAttendanceHistory(JULY)).rows).toMatchObject([
    { needsReview: true, lastSeenAt: NINE + HOUR },
  ]);
});

test('a cursor continues only its own query', async () => {
  const { store } = await openHistory(2, 1);
  // A size of 0 is raised to 1, so that two entries leave a next page and thus a cursor.
  const { nextCursor } = await store.listAttendanceHistory({ ...JULY, pageSize: 0 });
  // Changes one field and keeps the others sound, so that each case is refused for that field
  // alone.
  const tampered = (change: object) => JSON.stringify({ ...JSON.parse(nextCursor!), ...change });
  // The padded cursor is still valid JSON and fails only by its length. The text 'null' parses to
  // null and has to give the same error instead of a crash.
  const refused: AttendanceHistoryQuery[] = [
    { ...JULY, cursor: nextCursor, workerId: 'another' },
    { ...JULY, cursor: nextCursor, fromDateKey: '2024-07-02' },
    { ...JULY, cursor: tampered({ version: 2 }) },
    { ...JULY, cursor: tampered({ date: '2024-08-01' }) },
    { ...JULY, cursor: tampered({ checkIn: '1' }) },
    { ...JULY, cursor: `${nextCursor}${' '.repeat(4096)}` },
    { ...JULY, cursor: 'null' },
  ];
  for (const query of refused) {
    await expect(store.listAttendanceHistory(query)).rejects.toThrow('offline_v2_history_cursor_invalid');
  }
});

// 1 June to 1 July is 30 days and passes, to 2 July is 31 and does not. 2024 is a leap year, so 29
// February exists and the 30th does not.
test.each([
  ['2024-06-01', '2024-07-01', true],
  ['2024-06-01', '2024-07-02', false],
  ['2024-07-02', '2024-07-01', false],
  ['2024-02-29', '2024-03-01', true],
  ['2024-02-30', '2024-03-01', false],
  ['2024-2-03', '2024-03-01', false],
])('the range %s to %s is accepted: %s', async (fromDateKey, throughDateKey, accepted) => {
  const { store } = await openTestStore();
  const page = store.listAttendanceHistory({ ...JULY, fromDateKey, throughDateKey });
  if (accepted) await expect(page).resolves.toEqual({ rows: [], nextCursor: null });
  else await expect(page).rejects.toThrow('offline_v2_history_range_invalid');
});

test('hours show only for a visit that ended', async () => {
  const { store, database } = await openHistory(1, 1);
  const newest = () => store.getLatestAttendanceHistoryEntry(OWNER);
  expect(await newest()).toMatchObject({ _id: 'entry-0-0', hoursWorked: 1, _isLocal: true, needsReview: false });
  // Check-out time and hours are still in the row here; the interrupted state alone hides the
  // hours.
  await database.run(`UPDATE time_entries_v2 SET operational_state = 'interrupted', server_entry_id = 'server'`);
  expect(await newest()).toMatchObject({ _id: 'server', hoursWorked: null });
  // Without a stored state the row counts as active, because it has no check-out.
  await database.run(`UPDATE time_entries_v2 SET operational_state = NULL, check_out_ts = NULL, sync_state = 'synced'`);
  expect(await newest()).toMatchObject({ hoursWorked: null, operationalState: 'active', _isLocal: false });
});
