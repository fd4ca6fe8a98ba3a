/*
 * Runs the phone's visit list against the offline database itself, with visits written by SQL, and
 * follows it through paging, a change of worker, failures and bursts of news. Each test opens a
 * list of its own, waits until it has stopped loading, and ends its subscription so that later
 * news does not reach it. The database is shared, hence emptied before each test and closed after
 * the last. Spies go on the store or the database where the number or the kind of readings
 * matters.
 */
import { until } from '@simulator/testing/until';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { romaniaToday } from '@/utils/dayChange';
import { addDaysToKey, getRomaniaDayStart } from '@/utils/romaniaDay';
import { createLocalAttendanceHistory } from './localAttendanceHistory';

const HOUR = 3_600_000;
const ana = { companyId: 'firma', workerId: 'ana' };
/** Longer than a change waits for the next one. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 150));

/** Closed visits of one hour, so many a day, back from today. */
async function recordVisits(count: number, { workerId = 'ana', aDay = 4 } = {}): Promise<void> {
  const db = await offlineV2SqliteClient.getDb();
  // 120 visits at 4 a day fill 30 days, today and the 29 before it, so all of them fall within the
  // list's default range.
  const days = Array.from({ length: Math.ceil(count / aDay) }, (_, back) => {
    const dateKey = addDaysToKey(romaniaToday(), -back);
    return { dateKey, start: getRomaniaDayStart(dateKey) };
  });
  // Integer division gives each number its day: at 4 a day, visit 5 falls on yesterday and starts
  // 5 minutes after midnight. The added minutes keep the starts of one day apart. Both inserts
  // below use this same text and list, so a session and its entry agree in id and times.
  const visits = `WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n + 1 < ${count}),
    visits AS (
      SELECT '${workerId}-' || n AS id, day.value ->> 'dateKey' AS day, (day.value ->> 'start') + n * 60000 AS start
      FROM numbers JOIN json_each(?) AS day ON day.key = n / ${aDay}
    )`;
  const list = [JSON.stringify(days)];
  await db.run(
    `${visits} INSERT INTO sessions (session_id, company_id, worker_id, project_id, project_name, check_in_ts,
        check_out_ts, status, created_at, updated_at)
      SELECT id, 'firma', '${workerId}', 'bloc', 'Bloc', start, start + ${HOUR}, 'closed_local', 1, 1 FROM visits`,
    list,
  );
  await db.run(
    `${visits} INSERT INTO time_entries_v2 (entry_id, session_id, company_id, worker_id, project_id, project_name,
        date_key, check_in_ts, check_out_ts, hours_worked, operational_state, status, operation_id, idempotency_key,
        fallback_step, needs_review, sync_state, created_at, updated_at)
      SELECT id, id, 'firma', '${workerId}', 'bloc', 'Bloc', day, start, start + ${HOUR}, 1, 'closed', 'pending', id, id,
        'A', 0, 'synced', 1, 1 FROM visits`,
    list,
  );
}

/**
 * The scope is spread over Ana's ids, so a test can name other days or another worker, while the
 * key only tells the list whose state is meant.
 */
function open(scope: object = {}, key = 'ana') {
  const list = createLocalAttendanceHistory();
  const stop = list.follow(key, { ...ana, ...scope });
  const loaded = async (of = key) => {
    // Waiting for setImmediate gives up a turn of the event loop between two looks, so the
    // database's answers can arrive.
    while (list.stateOf(of).loading) await new Promise((resolve) => setImmediate(resolve));
    return list.stateOf(of);
  };
  return { list, stop, loaded };
}

beforeEach(() => offlineV2Store.clearAllData());
afterEach(() => jest.restoreAllMocks());
afterAll(() => offlineV2SqliteClient.destroy());

test('the list grows page by page, holds each visit once, and falls back to its first page when it is read anew', async () => {
  await recordVisits(120);
  const { list, stop, loaded } = open();
  expect((await loaded()).page.rows).toHaveLength(50);
  await list.loadMore();
  await list.loadMore();
  // Pages of 50, 50 and 20 rows make 120; the cursor is null because nothing is left to fetch.
  const all = list.stateOf('ana').page;
  expect(new Set(all.rows.map(({ localEntryId }) => localEntryId)).size).toBe(120);
  expect(all).toMatchObject({ nextCursor: null, latestEntry: all.rows[0] });
  await list.loadMore();
  await list.refresh();
  expect(list.stateOf('ana').page.rows).toHaveLength(50);
  stop();
});

test('an open visit is known whatever days are shown', async () => {
  const month = { fromDateKey: '2024-05-01', throughDateKey: '2024-05-31' };
  const operation = { operationId: 'op-open', idempotencyKey: 'key-open', payload: {} };
  const visit = { ...ana, projectId: 'bloc', projectName: 'Bloc', checkInTs: Date.now(), dateKey: romaniaToday() };
  await offlineV2Store.commitCheckIn({ ...visit, ...operation });
  const { stop, loaded } = open(month);
  // May 2024 has no visits, yet the open one is found, since it is asked for without a range of
  // days.
  expect((await loaded()).page).toMatchObject({ rows: [], activeEntry: { projectName: 'Bloc' } });
  stop();
  // 1 May to 1 June is 32 days, one more than the 31 just accepted.
  const tooLong = open({ ...month, throughDateKey: '2024-06-01' });
  expect(await tooLong.loaded()).toMatchObject({ loaded: false, error: 'offline_v2_history_range_invalid' });
  tooLong.stop();
});

test('a worker who signs in next sees nothing of the last one, however late an answer comes', async () => {
  await recordVisits(3);
  const { list, stop, loaded } = open();
  // Not awaited on purpose: the reading for Ana must still be under way when Ion is followed, or
  // there would be no late answer to ignore.
  const late = list.refresh();
  stop();
  const stopNext = list.follow('ion', { ...ana, workerId: 'ion' });
  await late;
  await loaded('ion');
  expect(list.stateOf('ion')).toMatchObject({ loaded: true, page: { rows: [], latestEntry: null } });
  expect(list.stateOf('ana').page.rows).toEqual([]);
  stopNext();
});

test('a failure keeps what was shown, and the next reading goes on', async () => {
  await recordVisits(3);
  const { list, stop, loaded } = open();
  await loaded();
  // Only one of the three parallel reads fails, and only once. That is enough to reject the whole
  // page, so the three rows shown before stay, and the refresh after it succeeds.
  jest.spyOn(offlineV2Store, 'getLatestAttendanceHistoryEntry').mockRejectedValueOnce(new Error('database is locked'));
  await list.refresh();
  expect(list.stateOf('ana')).toMatchObject({
    error: 'database is locked',
    loaded: true,
    page: { rows: [{}, {}, {}] },
  });
  await list.refresh();
  expect(list.stateOf('ana').error).toBeNull();
  stop();
});

test('a burst of news leads to one reading, and news that changes nothing to none', async () => {
  const read = jest.spyOn(offlineV2Store, 'listAttendanceHistory');
  const { stop, loaded } = open();
  await loaded();
  await settle();
  expect(read).toHaveBeenCalledTimes(1);
  // The pending count is not among the facts that the list compares, so these three notices must
  // not lead to a reading.
  for (const pendingCount of [1, 2, 3]) {
    Object.assign(offlineSyncService.status, { pendingCount });
    offlineSyncService.notifyListeners();
  }
  await settle();
  expect(read).toHaveBeenCalledTimes(1);
  // This count is compared. All three changes come before the delay of 100 ms has passed, so they
  // share one timer and one reading.
  for (const criticalPendingCount of [1, 2, 3]) {
    Object.assign(offlineSyncService.status, { criticalPendingCount });
    offlineSyncService.notifyListeners();
  }
  await until(() => expect(read).toHaveBeenCalledTimes(2));
  // The first wait ends as soon as the second reading is seen; this one leaves time for a third to
  // show itself.
  await settle();
  expect(read).toHaveBeenCalledTimes(2);
  stop();
  Object.assign(offlineSyncService.status, { criticalPendingCount: 0 });
  offlineSyncService.notifyListeners();
  await settle();
  expect(read).toHaveBeenCalledTimes(2);
});

test('the list opens without reading every visit that the phone holds', async () => {
  await recordVisits(100);
  const db = await offlineV2SqliteClient.getDb();
  const read = jest.spyOn(db, 'all');
  const { stop, loaded } = open();
  expect((await loaded()).page.rows).toHaveLength(50);
  stop();
  // Filtering makes a separate array, so the EXPLAIN queries below, which pass through the same
  // spy, are not added to it. The three questions are the page, the latest entry and the open one.
  const questions = read.mock.calls.filter(([sql]) => sql.includes('time_entries_v2'));
  expect(questions).toHaveLength(3);
  for (const [sql, values] of questions) {
    // In SQLite's plan a step that goes through a whole table or index begins with SCAN, and one
    // that looks rows up begins with SEARCH.
    const steps = (await db.all(`EXPLAIN QUERY PLAN ${sql}`, values)) as { detail: string }[];
    expect(steps.map(({ detail }) => detail).filter((step) => /^SCAN/.test(step))).toEqual([]);
  }
});
