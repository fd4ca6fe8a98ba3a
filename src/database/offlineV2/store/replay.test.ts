/*
 * Exercises three parts of the store against a test database: releasing operations stuck in
 * processing, finding evidence of what became of check-ins and check-outs, and deleting data. Two
 * helpers build the starting points, a check-in claimed for sending and a visit whose check-in the
 * backend has received. The tests then often change rows by direct SQL to reach states and times
 * that the store's own calls would not give them.
 */
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

const TWO_MINUTES = 120_000;

/**
 * Sets the times of the outbox row and its journal back to NINE, so that a test's age is simply
 * its now minus NINE. The retry count of 3 lets a test see whether a release changes it.
 */
async function claimedRow() {
  const opened = await openTestStore();
  const visit = await opened.store.commitCheckIn(checkIn('in'));
  await opened.store.markOutboxProcessing(visit.outboxId, 'op-in', visit.entryId);
  await opened.database.run('UPDATE outbox_v2 SET created_at = ?, retry_count = 3', [NINE]);
  await opened.database.run('UPDATE operation_journal_v2 SET created_at = ?', [NINE]);
  return { ...opened, visit };
}

// One millisecond short of two minutes releases nothing when no age is given. At exactly two
// minutes with a least age of 5,000 ms the row goes free, while a least age of 300,000 ms still
// holds it at 299,999.
test.each([
  [TWO_MINUTES - 1, undefined, 0],
  [TWO_MINUTES, 5000, 1],
  [299_999, 300_000, 0],
])('after %i ms with a least age of %s, %i rows are released', async (age, minProcessingAgeMs, recovered) => {
  const { store, outbox, entries, journalStages } = await claimedRow();
  const options = { ...OWNER, now: NINE + age, minProcessingAgeMs };
  expect(await store.replayInterruptedOperations(undefined, options)).toMatchObject({ recovered });
  const state = recovered ? 'pending' : 'processing';
  // The retry count stays 3 in both cases, so a release does not count as another try.
  expect(await outbox()).toMatchObject([{ state, retry_count: 3 }]);
  expect(await entries()).toMatchObject([{ sync_state: state }]);
  expect((await journalStages()).includes('startup_replay_recovered')).toBe(recovered === 1);
});

test('a row that a live pass works on stays with it', async () => {
  const { store, database } = await claimedRow();
  // Moves the start of processing one millisecond after the creation of the row, to show that the
  // age runs from that later moment.
  await database.run(`UPDATE operation_journal_v2 SET created_at = ? WHERE stage = 'sync_processing_started'`, [
    NINE + 1,
  ]);
  const replay = (now: number) => store.replayInterruptedOperations(100, { ...OWNER, now });
  // By the row's own creation time two minutes have passed, by the journal only 119,999 ms, so the
  // row is not even scanned. One millisecond later it is released.
  expect(await replay(NINE + TWO_MINUTES)).toEqual({ scanned: 0, recovered: 0, recoveredOutboxIds: [] });
  expect(await replay(NINE + TWO_MINUTES + 1)).toMatchObject({ scanned: 1, recovered: 1 });
  // A blank worker id matches no rows.
  expect(await store.replayInterruptedOperations(100, { companyId: 'company', workerId: ' ' })).toMatchObject({
    scanned: 0,
  });
});

test('evidence finds what became of check-ins and native check-outs', async () => {
  const { store, database, visit } = await claimedRow();
  const claim = { ...OWNER, claimKey: 'c', nativeTransitionId: 't', projectId: 'site', claimOwner: 'o', now: 500 };
  // The claim is set at 500 and the entry at 1500, so the two kinds of evidence can be told apart
  // by their times.
  await store.acquireNativeCheckoutClaim(claim);
  await store.updateNativeCheckoutClaim({ ...claim, entryId: visit.entryId, updatedAt: 500 });
  await store.setServerEntryId(visit.entryId, 'server');
  await database.run('UPDATE time_entries_v2 SET updated_at = 1500');
  const checkout = { operationId: 't', kind: 'checkout', serverEntryId: 'server' };
  const checkin = { operationId: 'op-in', kind: 'checkin', serverEntryId: 'server', ts: 1500 };
  const list = (since: number, limit = 500) => store.listDecisionEvidenceCandidates('company', since, limit);
  expect(await list(0)).toEqual([{ ...checkout, ts: 500 }, checkin]);
  // The claim's 500 lies before the asked time of 1000, yet it is still listed, with its time
  // raised to 1001.
  expect(await list(1000)).toEqual([{ ...checkout, ts: 1001 }, checkin]);
  // The check-in at 1500 is no longer listed, because its time must be later than the one asked
  // for.
  expect(await list(1500)).toEqual([{ ...checkout, ts: 1501 }]);
  // Of more than it may read, the newest: theirs is the evidence that waits.
  expect([await list(0, 1), (await list(0, 0)).length]).toEqual([[checkin], 1]);
});

describe('purge', () => {
  // The check-in is always marked as received with receipt and hash; the parameter sets what the
  // check-out got. An empty object leaves the check-out without either.
  async function finishedVisit(done: object = { serverReceiptStatus: 'applied', payloadHash: 'hash' }) {
    const opened = await openTestStore();
    const { store } = opened;
    const visit = await store.commitCheckIn(checkIn('in'));
    const out = await store.commitCheckOut(checkOut(visit, 'out', { serverEntryId: 'server' }));
    const { entryId } = visit;
    const received = { serverReceiptStatus: 'applied', payloadHash: 'hash' };
    await store.markOutboxDone({ outboxId: visit.outboxId, operationId: 'op-in', entryId, ...received });
    await store.markOutboxDone({ outboxId: out.outboxId, operationId: 'op-out', entryId, ...done });
    return { ...opened, visit };
  }

  test('deletes what the backend has received of the named workers', async () => {
    const { store } = await finishedVisit();
    await store.commitCheckIn(checkIn('other', { workerId: 'another', checkInTs: NINE + HOUR }));
    // The padded name and its repeat shrink to one worker, and the number and the empty text drop
    // out.
    const named = [' worker ', 'worker', 7 as never, ''];
    // The right worker under the wrong company loses nothing.
    expect(await store.purgeWorkers('another company', named)).toMatchObject({ outboxRowsDeleted: 0 });
    expect(await store.purgeWorkers('company', named)).toMatchObject({
      workerIds: ['worker'],
      outboxRowsDeleted: 2,
      timeEntryRowsDeleted: 1,
      sessionRowsDeleted: 1,
    });
    // The other worker's check-in is what remains pending.
    expect(await store.getOutboxCounts()).toMatchObject({ pending: 1 });
  });

  test('keeps a visit of which anything is unsettled', async () => {
    const { store, sessions, entries, outbox, database } = await finishedVisit({});
    await database.run(`UPDATE outbox_v2 SET state = 'resolved_by_review' WHERE operation_id = 'op-out'`);
    // The check-in goes, as it has receipt and hash. The check-out is not 'done', so its entry
    // stays, and the session stays because of both.
    expect(await store.purgeWorkers('company', ['worker'])).toMatchObject({
      outboxRowsDeleted: 1,
      timeEntryRowsDeleted: 0,
      sessionRowsDeleted: 0,
    });
    expect([await sessions(), await entries(), await outbox()].map((rows) => rows.length)).toEqual([1, 1, 1]);
  });

  // Each row names what is left over, the SQL that brings it about, and whether the ledger may
  // then be cleared.
  test.each([
    ['nothing', undefined, true],
    ['a visit that was resolved by review', `UPDATE outbox_v2 SET state = 'resolved_by_review'`, true],
    ['an unsent operation', `UPDATE outbox_v2 SET state = 'retrying' WHERE operation_id = 'op-out'`, false],
    ['a dead letter', `UPDATE outbox_v2 SET state = 'dead_letter' WHERE operation_id = 'op-out'`, false],
    ['an open visit', 'UPDATE time_entries_v2 SET check_out_ts = NULL', false],
    [
      'a forgotten visit on which the office has yet to decide',
      `UPDATE time_entries_v2 SET check_out_ts = NULL, operational_state = 'interrupted', needs_review = 1`,
      false,
    ],
    [
      'one that it has settled',
      `UPDATE time_entries_v2 SET check_out_ts = NULL, operational_state = 'interrupted', needs_review = 0`,
      true,
    ],
    ['a visit of which the outbox knows nothing', `UPDATE time_entries_v2 SET sync_state = 'pending'`, false],
  ])('the ledger goes only when everything was sent: %s', async (_left, change, cleared) => {
    const { store, database, snapshot } = await finishedVisit();
    if (change) await database.run(change);
    // Taken after the change, so that a refusal can be shown to write nothing at all.
    const before = await snapshot();
    expect(await store.clearAllDataWhenSent()).toBe(cleared);
    if (cleared) expect(await database.all('SELECT * FROM time_entries_v2')).toEqual([]);
    else expect(await snapshot()).toBe(before);
  });

  test('clearing everything empties the ledger and keeps the rest', async () => {
    const { store, sessions, entries, outbox, journalStages, database } = await finishedVisit();
    await database.run(`INSERT INTO schema_meta (key, value, updated_at) VALUES ('kept', '1', 1)`);
    await store.clearAllData();
    // The journal is empty as well, so clearing leaves no entry about itself.
    for (const read of [sessions, entries, outbox, journalStages]) expect(await read()).toEqual([]);
    expect(await database.all('SELECT key FROM schema_meta')).toEqual([{ key: 'kept' }]);
    // The finished visit left one close request, and its table is not among those that are
    // cleared.
    expect(await database.all('SELECT * FROM gps_archive_close_requests_v1')).toHaveLength(1);
  });
});
