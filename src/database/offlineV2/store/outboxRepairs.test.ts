/*
 * Checks how stored operations are repaired when their project id is really a work-site key such
 * as p:worksite, and how a missing session generation is taken from the payload. It also covers
 * which rows a worker may send at a given time. Apart from the payload patch, the tests fill a
 * store through check-ins, sometimes alter rows by SQL, and compare the tables or the store's
 * answers.
 */
import { countDatabaseWrites } from '../../atomicTransaction';
import { patchWorksiteRuntimeProjectPayload } from './payloads';
import { checkIn, NINE, openTestStore } from './testing';

// The row's key, r:worksite, matters only in the last case, where the payload names no project. A
// targetProjectId that is already there is kept.
test.each([
  [
    'fills every name',
    { project_id: 'p:worksite' },
    { project_id: 'p', projectId: 'p', key: 'p:worksite', target: 'p' },
  ],
  [
    'keeps another project',
    { project_id: 'p:worksite', projectId: 'q' },
    { project_id: 'p', projectId: 'q', key: 'p:worksite', target: 'p' },
  ],
  [
    'takes the row’s key when the payload has none',
    { targetProjectId: 't' },
    { project_id: 'r', projectId: 'r', key: 'r:worksite', target: 't' },
  ],
])('the payload patch %s', (_, payload, { key, target, ...projects }) => {
  const patch = patchWorksiteRuntimeProjectPayload(JSON.stringify(payload), 'r:worksite');
  expect(JSON.parse(patch.payloadJson)).toEqual({ ...projects, runtimeCandidateKey: key, targetProjectId: target });
});

test('a clean payload, or one that is no object, stays byte for byte', () => {
  // The spaces inside the braces matter: parsing and writing the payload again would drop them.
  // The key k also differs from the row's and must survive.
  const clean = '{ "project_id": "p", "projectId": "p", "runtimeCandidateKey": "k", "targetProjectId": "t" }';
  expect(patchWorksiteRuntimeProjectPayload(clean, 'p:worksite')).toMatchObject({ payloadJson: clean, changed: false });
  expect(patchWorksiteRuntimeProjectPayload('[1]', 'p:worksite')).toMatchObject({ payloadJson: '[1]', projectId: 'p' });
});

test('an operation refused for a work-site key gets another try under its project', async () => {
  const { store, database, sessions, entries, outbox, journalStages } = await openTestStore();
  const projectId = 'p:worksite';
  const visit = await store.commitCheckIn(checkIn('1', { projectId, payload: { project_id: projectId } }));
  // A different worker, since a second check-in of the same one would interrupt the first visit
  // and queue a further row.
  const other = await store.commitCheckIn(checkIn('2', { workerId: 'w2', projectId, payload: {} }));
  await store.moveOutboxToDeadLetter({
    outboxId: visit.outboxId,
    reasonCode: 'invalid_project',
    reasonMessage: 'Project p:worksite not found',
  });
  await store.moveOutboxToDeadLetter({ outboxId: other.outboxId, reasonCode: 'payload_hash_mismatch' });

  // Both rows get their project repaired, but only the one refused for its project is queued
  // again. A hash mismatch is not cured by the new project id.
  expect(await store.repairWorksiteRuntimeProjectIdentity(100)).toEqual({
    scannedOutboxRows: 2,
    outboxRowsUpdated: 2,
    outboxRowsRequeued: 1,
    deadLetterRowsUpdated: 2,
    sessionRowsUpdated: 2,
    timeEntryRowsUpdated: 2,
    sampleRowsUpdated: 0,
    nativeClaimRowsUpdated: 0,
  });
  expect(await sessions()).toMatchObject([{ project_id: 'p', runtime_candidate_key: 'p:worksite' }, {}]);
  // Being queued again also takes the first entry out of review; the second stays there.
  expect(await entries()).toMatchObject([
    { project_id: 'p', needs_review: 0, status: 'pending', sync_state: 'pending' },
    { needs_review: 1 },
  ]);
  expect(await outbox()).toMatchObject([
    { project_id: 'p', state: 'pending', retry_count: 0, last_error_code: null },
    { project_id: 'p', state: 'dead_letter', last_error_code: 'payload_hash_mismatch' },
  ]);
  expect(await database.all('SELECT replay_count AS n FROM dead_letter_v2')).toEqual([{ n: 1 }, { n: 0 }]);
  expect((await journalStages()).slice(-2)).toEqual(Array(2).fill('runtime_project_identity_repaired'));
  // The repaired rows no longer match, so a second run finds nothing to do.
  expect(await store.repairWorksiteRuntimeProjectIdentity()).toMatchObject({ scannedOutboxRows: 0 });
});

test('a missing generation is taken from the payload', async () => {
  const { store, outbox } = await openTestStore();
  // '7' is read as 7 and 2.9 is cut to 2. The other four leave the stored 0 as it is, hence six
  // rows scanned and two updated.
  const generations = ['7', 2.9, 0, -1, 'x', undefined];
  for (const [index, session_generation] of generations.entries()) {
    const worker = { workerId: `w${index}`, sessionGeneration: 0, payload: { session_generation } };
    await store.commitCheckIn(checkIn(`${index}`, worker));
  }
  expect(await store.backfillOutboxScopeFromPayload(100)).toEqual({
    scanned: 6,
    updatedRows: 2,
    companyRowsUpdated: 0,
    sessionGenerationRowsUpdated: 2,
  });
  expect((await outbox()).map((row) => row.session_generation)).toEqual([7, 2, 0, 0, 0, 0]);
});

test('a worker’s ready rows are those whose time has come, in the order they happened', async () => {
  const { store, database, time } = await openTestStore();
  const first = await store.commitCheckIn(checkIn('1'));
  // The same worker checks in again, which also queues a session_interrupted row for the first
  // visit.
  await store.commitCheckIn(checkIn('2', { checkInTs: NINE + 5 }));
  // Makes op-1 the oldest row but not due before NINE + 10, so order and due time are tested
  // apart.
  await database.run(`UPDATE outbox_v2 SET created_at = 1, next_retry_at = ? WHERE outbox_id = ?`, [
    NINE + 10,
    first.outboxId,
  ]);
  await database.run(`UPDATE outbox_v2 SET state = 'blocked_auth' WHERE event_type = 'session_interrupted'`);
  // The limit is 24.5, to show that a fraction is accepted.
  const ready = async (now: number, options?: { includeBlockedAuth?: boolean }) =>
    (await store.listReadyOutboxForWorker('company', 'worker', 0.5 + 24, now, options)).map((row) => row.operationId);
  const interruption = `interruption:${first.entryId}:0`;
  expect(await ready(NINE + 9)).toEqual(['op-2']);
  // A row is due at the very moment of its next try, not one later.
  expect(await ready(NINE + 10)).toEqual(['op-1', 'op-2']);
  expect(await ready(NINE + 10, { includeBlockedAuth: true })).toEqual(['op-1', interruption, 'op-2']);
  // The blank worker is answered before the company is checked, so the empty company raises no
  // error.
  expect(await store.listReadyOutboxForWorker('', ' ')).toEqual([]);
  // listReadyOutbox gets no time here and takes it from the store's clock.
  time.now = NINE + 10;
  expect(await store.listReadyOutbox(1)).toMatchObject([{ operationId: 'op-1' }]);

  const original = await store.getCheckInOutboxForEntry('company', 'worker', first.entryId, first.sessionId);
  expect(original).toMatchObject({ outboxId: first.outboxId, sessionGeneration: 4 });
  // The ids still match; only the event type now keeps the row from being taken for the check-in.
  await database.run(`UPDATE outbox_v2 SET event_type = 'checkout_update'`);
  expect(await store.getCheckInOutboxForEntry('company', 'worker', first.entryId, first.sessionId)).toBeNull();
});

test('a ledger without such a key is only read', async () => {
  const { store } = await openTestStore({ retention: undefined });
  await store.commitCheckIn(checkIn('in'));
  // Counted after the check-in, so its own writes do not blur the comparison.
  const writes = countDatabaseWrites();
  expect(await store.repairWorksiteRuntimeProjectIdentity()).toMatchObject({ timeEntryRowsUpdated: 0 });
  expect(countDatabaseWrites()).toBe(writes);
});
