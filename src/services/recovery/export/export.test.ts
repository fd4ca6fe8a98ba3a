/*
 * These tests run the export against the phone's SQLite database, with the remote side and the
 * native core replaced by small stubs. They follow records from the baseline copy through the pack
 * pages to pruning, then check how projects are found through assignments and the native
 * inventory. The tests share one database, so each starts from an emptied store and feed. Exact
 * page counts and times are expected, and a change to a budget or a waiting time will show up
 * here.
 */
import { clock } from '#platform/clock';
import type { SqliteConnection } from '#platform/sqlite';
import { countDatabaseWrites } from '@/database/atomicTransaction';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { COMPANY, ION, SITE } from '@/services/offlineSync/testing/visits';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { MAX_PACK_BYTES, utf8Bytes } from '../formats';
import { discoverRecoveryAssignmentsPage } from '../projects/assignments';
import { exchangeRecoveryInventoryPage } from '../projects/inventory';
import { exportedRows, recordVisits } from '../testing/onPhone';
import { captureRecoveryBaselinePage } from './baseline';
import { readRecoveryExportPackPage } from './packPage';
import { pruneRecoveryExportPage } from './prune';
import { listStreamProjects } from './streams';

const owner = { companyId: COMPANY, workerId: ION, installKeyId: 'key' };
const scope = { ...owner, projectId: SITE, source: 'offline_v2', epoch: 'new' } as const;
const isCurrent = () => true;
let db: SqliteConnection;

/** As if the rows were older than the change feed. */
async function forgetFeed(): Promise<void> {
  // The recorded rows themselves stay, so only the baseline copy can bring them back into the
  // feed.
  for (const table of ['export_changes', 'export_streams', 'export_baselines', 'export_epochs', 'rebase_jobs']) {
    await db.run(`DELETE FROM recovery_${table}_v1`);
  }
}

beforeEach(async () => {
  db = await offlineV2SqliteClient.getDb();
  await offlineV2Store.clearAllData();
  await forgetFeed();
  await db.run(`DELETE FROM schema_meta WHERE key LIKE 'recovery_%'`);
});
afterAll(() => offlineV2SqliteClient.destroy());

test('rows that are older than the feed are copied once each, in pages within the budget, and closed by one barrier', async () => {
  await recordVisits(3);
  // Each 'ș' takes two bytes in UTF-8, so every outbox payload grows by 300,000 bytes and the byte
  // budget, not the row limit, decides the page.
  await db.run(`UPDATE outbox_v2 SET payload_json = json_set(payload_json, '$.notes', ?)`, ['ș'.repeat(150_000)]);
  await forgetFeed();
  const captured = [];
  for (let call = 0; call < 10; call += 1) captured.push(await captureRecoveryBaselinePage(db, owner, 3));
  // Two sources hold exactly 3 rows, so each needs an extra empty call to be seen as used up. The
  // six large outbox rows go two at a time. The last pair leaves nothing over, so that source ends
  // without an empty call.
  expect(captured.map((page) => page.captured)).toEqual([3, 0, 3, 0, 2, 2, 2, 0, 0, 0]);
  expect(captured.findIndex((page) => page.complete)).toBe(8);
  const writes = countDatabaseWrites();
  expect(await captureRecoveryBaselinePage(db, owner)).toEqual({ captured: 0, complete: true });
  // Asking again after the end must not cost a single write.
  expect(countDatabaseWrites()).toBe(writes);

  const pages = [];
  for (let page = await readRecoveryExportPackPage(db, scope, 0); page; ) {
    pages.push(page);
    page = await readRecoveryExportPackPage(db, scope, page.toSequence);
  }
  // Twelve records and the barrier make 13. The barrier's number is reported only by the page that
  // reaches it.
  expect(pages.map((page) => [page.toSequence, page.baselineCompleteSequence])).toEqual([
    [8, null],
    [10, null],
    [13, 13],
  ]);
  expect(Math.max(...pages.map((page) => utf8Bytes(JSON.stringify(page))))).toBeLessThan(MAX_PACK_BYTES);
  // The last record is the barrier, which has no counterpart among the exported rows.
  const records = pages.flatMap((page) => page.records).slice(0, -1);
  expect(Object.fromEntries(records.map((one) => [`${one.sourceTable}/${one.recordId}`, one.record]))).toEqual(
    await exportedRows(),
  );
  // Cursor 13 is the end and gave null, which ended the loop above; 14 is past anything the stream
  // has given out.
  await expect(readRecoveryExportPackPage(db, scope, 14)).rejects.toThrow('recovery_cursor_ahead');
});

test('only an exact and fresh order for an active copy prunes, and a cursor in what is gone is told so', async () => {
  await recordVisits(2);
  const packId = 'a'.repeat(64);
  const key = [COMPANY, ION, SITE, 'key'];
  await db.run(`INSERT INTO recovery_export_epochs_v1 VALUES (?, ?, ?, ?, 'new', 'draft', 5, 2, ?)`, [...key, packId]);
  await db.run(
    `INSERT INTO recovery_rebase_jobs_v1 VALUES (?, ?, ?, ?, 'draft', 'new', 5, 'activating', 4, '', 200, 2, ?, 'id', 9)`,
    [...key, packId],
  );
  const order = {
    ...scope,
    version: 1,
    oldEpoch: 'old',
    draftId: 'draft',
    throughSequence: 5,
    baselineSequence: 2,
    baselinePackId: packId,
  };
  // The core tells its times by the phone's clock, however wrong that is.
  jest.spyOn(serverTimeOffsetService, 'correctedNow').mockImplementation(() => clock.now() - 3_600_000);
  // The expiry is worked out anew for each call, 25 seconds ahead and so within the 30 allowed.
  // Measured by the corrected clock, an hour behind, it would lie 3,625 seconds ahead and be
  // refused.
  const prune = (changes = {}, limit = 200) =>
    pruneRecoveryExportPage(
      db,
      scope,
      'old',
      { ...order, expiresAt: clock.now() + 25_000, ...changes },
      isCurrent,
      limit,
    );
  // The order is right in itself, but the job is still 'activating', so nothing may go.
  expect(await prune()).toBe(0);

  await db.run(`UPDATE recovery_rebase_jobs_v1 SET phase = 'active'`);
  // Each entry spoils one thing in an otherwise valid order; the last two are long expired and too
  // far ahead.
  const wrong = [
    { throughSequence: 6 },
    { oldEpoch: 'other' },
    { workerId: 'other' },
    { expiresAt: 1 },
    { expiresAt: clock.now() + 600_000 },
  ];
  for (const changes of wrong) expect(await prune(changes)).toBe(0);
  // The cut is at 5: a limit of 2 takes records 1 and 2, the next call takes 3 to 5, and then none
  // are left.
  expect([await prune({}, 2), await prune(), await prune()]).toEqual([2, 3, 0]);
  // After cursor 4 record 5 is due, but the first one left is 6. Cursor 5 continues without a gap.
  await expect(readRecoveryExportPackPage(db, scope, 4)).rejects.toThrow('recovery_sequence_gap');
  expect(await readRecoveryExportPackPage(db, scope, 5)).toMatchObject({ fromSequence: 6 });
});

test('assignments are read page by page, and ever more slowly while their answers cannot be used', async () => {
  const ready = (projectId: string, rest: object) => ({
    kind: 'ready',
    coverage: 'complete',
    page: [{ project: { projectId } }],
    continueCursor: 'next',
    ...rest,
  });
  // A usable page is followed by a wait of 30 seconds, the first failure by 60 and the second by
  // 120. After the last page the next read is still deferred 299 seconds later.
  const steps: [second: number, answer: object, outcome: string][] = [
    [0, ready('a', { isDone: false }), 'discovered'],
    [29, {}, 'deferred'],
    [30, ready('repeats-the-cursor', { isDone: false }), 'failed'],
    [89, {}, 'deferred'],
    [90, ready('partial', { isDone: true, coverage: 'visible_only' }), 'failed'],
    [209, {}, 'deferred'],
    [210, ready('b', { isDone: true }), 'discovered'],
    [509, {}, 'deferred'],
    // The clock was set back.
    [100, { kind: 'forbidden' }, 'failed'],
  ];
  const cursors: unknown[] = [];
  for (const [second, answer, outcome] of steps) {
    const remote = {
      // push returns the new length, which is never 0 here, so the expression yields the answer.
      read: async ({ paginationOpts }: { paginationOpts: { cursor: unknown } }) =>
        cursors.push(paginationOpts.cursor) && answer,
    };
    const found = await discoverRecoveryAssignmentsPage({ db, owner, isCurrent, remote, now: () => second * 1000 });
    expect([second, found]).toEqual([second, outcome]);
  }
  // Deferred steps read nothing, so nine steps make five reads. Failures keep the cursor at
  // 'next', the finished round resets it to null, and projects from failed answers are not stored.
  expect([cursors, await listStreamProjects(db, owner, '', 50)]).toEqual([
    [null, 'next', 'next', 'next', null],
    ['a', 'b'],
  ]);
});

test('the native core’s projects are taken over only from a sound answer, for a worker who is still there', async () => {
  const exchange = (projectIds: string[], stays = isCurrent) =>
    exchangeRecoveryInventoryPage({
      db,
      owner,
      isCurrent: stays,
      native: { exchange: async () => ({ ...owner, afterProjectId: '', projectIds, nextAfterProjectId: null }) },
    });
  // The ids are out of order, which is enough to refuse the whole answer.
  await expect(exchange(['b', 'a'])).rejects.toThrow('recovery_inventory_receipt');
  // Leaves between the first write and the commit.
  const leaving = jest.fn(() => leaving.mock.calls.length < 5) as jest.Mock<boolean>;
  // Jest counts a call before running it, so the first four checks pass and the fifth fails.
  expect([await exchange(['c'], leaving), await exchange(['a', 'b'])]).toEqual(['owner_changed', 'exchanged']);
  // That 'c' is missing shows that the write made before the worker left was rolled back.
  expect(await listStreamProjects(db, owner, '', 50)).toEqual(['a', 'b']);
});
