/*
 * Tests the paging through operations that wait for a review, against a ledger from the test
 * store. A case fills the ledger with openLedgerWithReviews, reads a page through outboxIds and
 * hands that page to the commit, mostly with an empty list of decisions. What a commit left behind
 * is checked by reading again, since a page carries the stored checkpoint.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { countDatabaseWrites } from '../atomicTransaction';
import { commitAttendanceReviewRecoveryPage, readAttendanceReviewRecoveryPage } from './attendanceReviewRecovery';
import type { ReviewResolutionInput } from './store/reviewSettlement';
import { checkIn, checkOut, OWNER, openTestStore } from './store/testing';

const scope = { ...OWNER, authorityKey: 'session' };
const always = () => true;

/** A ledger in which this many operations wait for a person. */
async function openLedgerWithReviews(count: number): Promise<SqliteConnection> {
  const { database, store } = await openTestStore();
  // One turn records a check-in and its check-out, which makes two operations. A count of 6 takes
  // three turns; an odd count would give one operation more than asked.
  for (let n = 0; n < count / 2; n += 1) {
    await store.commitCheckOut(checkOut(await store.commitCheckIn(checkIn(`in${n}`)), `out${n}`));
  }
  // The integer division gives neighbours the same created_at: rowids 1 to 6 get 1000, 1000, 1001,
  // 1001, 1001 and 1002. A page of four then ends amid the rows of 1001, so the order has to fall
  // back on outbox_id.
  await database.run(
    `UPDATE outbox_v2 SET state = 'dead_letter', server_receipt_status = 'needs_review', created_at = 1000 + rowid / 3`,
  );
  return database;
}

const outboxIds = async (db: SqliteConnection, limit?: number) => {
  const page = await readAttendanceReviewRecoveryPage(db, scope, limit);
  return { page, ids: page.rows.map((row) => row.outbox_id) };
};

test('each pass asks about the next operations, and after the last it begins again', async () => {
  const db = await openLedgerWithReviews(6);
  // A limit of 0 counts as no limit given and reads a full page.
  const all = (await outboxIds(db, 0)).ids;
  expect(all).toHaveLength(6);
  const seen: unknown[] = [];
  // Revision 0 reads four operations, revision 1 the last two, and revision 2 an empty page, whose
  // commit sets the place back to the start.
  for (const revision of [0, 1, 2]) {
    const { page, ids } = await outboxIds(db, 4);
    expect(page.revision).toBe(revision);
    seen.push(...ids);
    expect(await commitAttendanceReviewRecoveryPage(db, scope, page, [], always, 5)).toBe(0);
  }
  expect(seen).toEqual(all);
  expect((await outboxIds(db)).ids).toEqual(all);
  expect((await readAttendanceReviewRecoveryPage(db, { ...scope, workerId: 'another' })).rows).toEqual([]);
});

test('once everything is decided, a pass writes nothing more', async () => {
  const db = await openLedgerWithReviews(2);
  const pass = async () => commitAttendanceReviewRecoveryPage(db, scope, (await outboxIds(db)).page, [], always, 5);
  await pass();
  await db.run("UPDATE outbox_v2 SET state = 'resolved_by_review'");
  // This pass finds nothing behind the cursor and still writes once, to go back to the start. The
  // pass after it has neither rows nor a cursor and must leave the write count alone.
  await pass();
  const writes = countDatabaseWrites();
  expect([await pass(), countDatabaseWrites()]).toEqual([0, writes]);
});

test.each<[string, (row: Record<string, unknown>) => object[], () => boolean]>([
  ['result_identity', (row) => [{ outboxId: row.outbox_id, expectedUpdatedAt: 1 }], always],
  ['result_identity', ({ updated_at }) => [{ outboxId: 'unknown', expectedUpdatedAt: updated_at }], always],
  [
    'result_identity',
    (row) => [{ workerId: 'another', outboxId: row.outbox_id, expectedUpdatedAt: row.updated_at }],
    always,
  ],
  ['authority_changed', () => [], () => false],
  ['scope_invalid', () => [{}, {}, {}], always],
])('attendance_review_recovery_%s: a page that does not fit leaves its place (%#)', async (code, answer, isCurrent) => {
  const db = await openLedgerWithReviews(2);
  const { page } = await outboxIds(db);
  // The owner comes first in the spread, so that a workerId in the answer replaces it.
  const resolutions = answer(page.rows[0]!).map((one) => ({ ...OWNER, ...one })) as ReviewResolutionInput[];
  const committed = commitAttendanceReviewRecoveryPage(db, scope, page, resolutions, isCurrent, 5);
  await expect(committed).rejects.toThrow(`attendance_review_recovery_${code}`);
  expect((await outboxIds(db)).page.checkpoint).toBeNull();
});

test('of two passes that read the same page, only the first moves on', async () => {
  const db = await openLedgerWithReviews(2);
  const { page } = await outboxIds(db, 1);
  await commitAttendanceReviewRecoveryPage(db, scope, page, [], always, 5);
  const stored = (await outboxIds(db)).page.checkpoint;
  // Without its rows being refused as outdated, this page would store a null cursor, and the
  // checkpoint below would differ.
  expect(await commitAttendanceReviewRecoveryPage(db, scope, { ...page, next: null }, [], always, 6)).toBe(0);
  expect((await outboxIds(db)).page.checkpoint).toBe(stored);
});

test('a place that cannot be read, and a scope that cannot be named, are refused', async () => {
  const db = await openLedgerWithReviews(2);
  const tooLong = { ...scope, authorityKey: 'x'.repeat(257) };
  await expect(readAttendanceReviewRecoveryPage(db, tooLong)).rejects.toThrow('scope_invalid');
  const { page } = await outboxIds(db);
  // A stored revision starts at 1, so 0 marks a text that no commit has written.
  await db.run('INSERT INTO schema_meta (key, value, updated_at) VALUES (?, ?, 1)', [page.key, '{"revision":0}']);
  await expect(readAttendanceReviewRecoveryPage(db, scope)).rejects.toThrow('checkpoint_invalid');
});
