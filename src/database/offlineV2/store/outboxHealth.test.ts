/*
 * Checks the outbox reports on a test store whose rows are brought into the wanted condition by
 * plain SQL. Check-ins go in through the store, then updates set owner, state, error or review
 * columns directly, so that a test can have states side by side without playing through the moves
 * that lead there. Two of the tests add a row of another company, so a lost owner condition would
 * change the expected numbers.
 */
import { checkIn, NINE, OWNER, openTestStore } from './testing';

test('counts and health tell a worker’s rows from those of others', async () => {
  const { store, database } = await openTestStore();
  const states = ['pending', 'retrying', 'blocked_auth', 'processing', 'dead_letter', 'done', 'resolved_by_review'];
  for (const [index, state] of states.entries()) {
    // The check-in belongs to 'x' and just its outbox row is handed to 'worker', so entries and
    // outbox rows have different owners afterwards. The count of open entries at the end of this
    // test builds on that.
    const { outboxId } = await store.commitCheckIn(checkIn(`${index}`, { workerId: 'x' }));
    await database.run(`UPDATE outbox_v2 SET worker_id = 'worker', state = ?, retry_count = ? WHERE outbox_id = ?`, [
      state,
      index === 1 ? 10 : 2,
      outboxId,
    ]);
    // The check-ins follow each other for the same worker; without the session_interrupted rows
    // each state is held by exactly one row of 'worker'.
    await database.run(`DELETE FROM outbox_v2 WHERE event_type = 'session_interrupted'`);
  }
  await store.commitCheckIn(checkIn('foreign', { companyId: 'another' }));

  const none = { pending: 0, retrying: 0, blockedAuth: 0, processing: 0, deadLetter: 0 };
  const own = { pending: 1, retrying: 1, blockedAuth: 1, processing: 1, deadLetter: 1 };
  // The second pending row is that of company 'another'. Rows that are done or resolved_by_review
  // appear in no count.
  expect(await store.getOutboxCounts()).toEqual({ ...own, pending: 2 });
  expect(await store.getOutboxCountsForWorker('company', 'worker')).toEqual(own);
  expect(await store.getForeignWorkerOutboxCounts('company', 'worker')).toEqual({ ...none, pending: 1 });
  // A blank worker is answered with zeros before the company is looked at; a named worker without
  // a company is an error.
  expect(await store.getOutboxCountsForWorker('', ' ')).toEqual(none);
  await expect(store.getOutboxCountsForWorker('', 'worker')).rejects.toThrow(
    'offline_v2_outbox_worker_counts_company_scope_required',
  );
  // The seven entries of 'x' are his own here, which leaves the one of company 'another'.
  expect(await store.getForeignWorkerOpenEntryCount('company', 'x')).toBe(1);

  // Four rows are active, as the dead letter does not count: (2 + 10 + 2 + 2) / 4 = 4 on average,
  // and one row reaches 10.
  const health = { activeCount: 4, retryingCount: 1, avgRetryCount: 4, maxRetryCount: 10, highRetryCount: 1 };
  expect(await store.getOutboxHealthForWorker('company', 'worker')).toEqual({
    ...health,
    oldestActiveCreatedAt: NINE + 1,
  });
  expect(await store.getOutboxHealthForWorker('company', 'nobody')).toEqual({
    activeCount: 0,
    oldestActiveCreatedAt: null,
    retryingCount: 0,
    avgRetryCount: 0,
    maxRetryCount: 0,
    highRetryCount: 0,
  });
});

test('dead letters are listed with or without those that only support can settle', async () => {
  const { store, database, time } = await openTestStore();
  const parked: [string, Record<string, string>][] = [
    ['free', { last_error_code: 'worker_scope_stranded' }],
    ['login', { last_error_code: 'session_generation_mismatch' }],
    ['rejected', { server_receipt_status: 'rejected_permanent' }],
    ['support', { last_error_message: 'OTHER_PROJECT is active' }],
  ];
  for (const [id, columns] of parked) {
    const { outboxId } = await store.commitCheckIn(checkIn(id, { workerId: id }));
    // Gives each row a later updated_at, by which the list is sorted.
    time.now += 1;
    await store.moveOutboxToDeadLetter({ outboxId, reasonCode: 'refused' });
    for (const [column, value] of Object.entries({ ...columns, worker_id: 'worker' })) {
      await database.run(`UPDATE outbox_v2 SET ${column} = ? WHERE outbox_id = ?`, [value, outboxId]);
    }
  }
  const list = async (options: object, limit?: number) =>
    (await store.listDeadLetterOutbox(limit, { ...OWNER, ...options })).map((row) => row.operationId.slice(3));
  expect(await list({})).toEqual(['free', 'login', 'rejected', 'support']);
  // A limit of 0 is raised to 1 instead of returning nothing.
  expect(await list({}, 0)).toEqual(['free']);
  // 'support' drops out although its message is in capitals, because the error texts are lowered
  // before the search.
  expect(await list({ requeueSafeOnly: true })).toEqual(['free', 'login']);
  expect(await list({ ownerLoginOnly: true })).toEqual(['login']);
  expect(await list({ companyId: '' })).toEqual([]);
});

test('a session waits for support by itself only when its entry does not', async () => {
  const { store, database, time } = await openTestStore();
  const first = await store.commitCheckIn(checkIn('1'));
  time.now += 1;
  const second = await store.commitCheckIn(checkIn('2', { workerId: 'another', companyId: 'elsewhere' }));
  // Both sessions are flagged, but the second is left to its entry, which is flagged next, so it
  // must not appear twice.
  await database.run(`UPDATE sessions SET status = 'needs_review'`);
  await database.run('UPDATE time_entries_v2 SET needs_review = 1 WHERE entry_id = ?', [second.entryId]);
  expect(await store.listNeedsReviewRecords()).toMatchObject([
    { reviewId: `time_entry:${second.entryId}`, reasonCode: 'needs_review', companyId: 'elsewhere' },
    { reviewId: `session:${first.sessionId}`, entryId: null, operationId: null },
  ]);
  expect(await store.listNeedsReviewRecords(1, OWNER)).toMatchObject([{ sessionId: first.sessionId }]);
  expect(await store.getNeedsReviewEntryCountForWorker('elsewhere', 'another')).toBe(1);
});
