/*
 * Runs the whole drain against a simulated backend and the phone's SQLite ledger. A typical test
 * signs a worker in, records visits, sets faults, and drains once or until nothing more moves. It
 * then compares the rows of the outbox and the entries on the server with what was recorded. The
 * backend and the clock come from `withDrain` and are shared by the helpers; adding to
 * `time.passed` makes waiting rows due. Sign-in has to come first, since rows go out under the
 * session of their own worker, and a second engine shows what survives without the first one's
 * memory.
 */
import '../testing/backendAddress';
import type { FaultRule } from '@simulator/backend/faults';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { convex } from '@/services/foundation/convex';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { useAuthStore } from '@/store/authStore';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { VERSION_TOO_OLD } from '../serverAnswers';
import {
  ANDREI,
  COMPANY,
  createEngine,
  HOUR,
  ION,
  OTHER_SITE,
  outboxRows,
  recordVisit,
  SITE,
  VASILE,
  type Visit,
} from '../testing';
import { MAX_RETRIES } from './failureRoutes';
import { INGEST, isOpen, replace, withDrain } from './testing';

const { backend, time, signIn, visitsOnServer, recordDay, drainUntilQuiet } = withDrain();
const LOOKUP = 'attendanceMobileIngest:lookupExactReceipts';

test('without anything to send the server is not asked', async () => {
  await signIn(ION);
  // The journal is measured after the sign-in, so that only requests of the drain itself could
  // lengthen it.
  const before = backend().controls.readJournal().length;
  expect(await createEngine().pushOfflineV2Outbox()).toEqual({ pushed: 0, errors: [], checkoutObserved: false });
  expect(backend().controls.readJournal()).toHaveLength(before);
});

/**
 * A rule that brings its own `times` keeps it, because it is spread after the default of one.
 */
const meetOnce = (...rules: FaultRule[]) => rules.map((rule) => ({ times: 1, ...rule }));

// Faults with `times` wear off by themselves. The last one stays for the whole test, so those rows
// have to arrive by the direct calls.
test.each<[string, FaultRule[]]>([
  ['every answer arrives', []],
  ['an answer is lost', meetOnce({ target: INGEST, fault: { do: 'drop' } })],
  ['a request is lost', meetOnce({ target: INGEST, fault: { do: 'drop', lost: 'request' } })],
  ['an answer comes after its time', meetOnce({ target: INGEST, fault: { do: 'delay', ms: 600 } })],
  [
    'an answer is lost, and its receipts cannot be looked up',
    [...meetOnce({ target: INGEST, fault: { do: 'drop' } }), { target: LOOKUP, fault: { do: 'fail' }, times: 2 }],
  ],
  ['the server fails without a reason', [{ target: INGEST, fault: { do: 'fail' }, times: 3 }]],
  ['the server takes no receipts', [{ target: INGEST, fault: { do: 'hide' } }]],
])('the server ends with exactly what was recorded, once, when %s', async (_, faults) => {
  await signIn(ION);
  const visits = await recordDay(3);
  for (const fault of faults) backend().controls.addFault(fault);
  const pushed = await drainUntilQuiet();
  // Three visits are six rows, a check-in and a check-out for each.
  expect((await outboxRows()).map(({ state }) => state)).toEqual(Array(6).fill('done'));
  expect(visitsOnServer(visits)).toEqual(visits);
  // The sum over the passes is six as well: a row whose answer was lost is not counted a second
  // time.
  expect(pushed).toBe(6);
});

test('the departure of a worker whose visit the office has closed goes to review once, and is settled there', async () => {
  await signIn(ION);
  const { controls } = backend();
  const checkIn = clock.now() - 8 * HOUR;
  await recordVisit({ checkIn, checkOut: null });
  await drainUntilQuiet();
  const { _id: entryId } = controls.listEntries({ workerId: ION }).find((entry) => entry.checkIn === checkIn)!;
  // The correction is made on the server alone, an hour before now, while the phone still takes
  // the visit for open.
  controls.correctEntry({ entryId, checkOut: clock.now() - HOUR });

  // The ledger still offers the visit as open, which lets the worker check out at a time that
  // contradicts the office.
  const visit = (await offlineV2Store.getOpenEntryForWorker(COMPANY, ION))!;
  const operationId = 'left-after-all';
  const checkOutTs = clock.now();
  const payload = { source: 'mobile', check_in: checkIn, check_out: checkOutTs };
  await offlineV2Store.commitCheckOut({
    ...visit,
    ...{ operationId, idempotencyKey: operationId, checkOutTs, hoursWorked: 8, payload },
  });
  const reviewed = () => controls.listReviews().filter(({ workerId }) => workerId === ION);
  // The second round would reveal a second review if the same departure were sent again as
  // something new.
  for (let evening = 0; evening < 2; evening += 1) await drainUntilQuiet();
  expect(reviewed()).toMatchObject([{ operation: { operationId } }]);
  controls.resolveReview({ receiptId: reviewed()[0]!._id, decision: 'adopt_phone' });
  await drainUntilQuiet();
  expect(reviewed()).toEqual([]);
  // Adopting the phone's version replaces the office's time by the check-out from the phone, in
  // one entry and not in a second one.
  expect(controls.listEntries({ workerId: ION }).filter((entry) => entry.checkIn === checkIn)).toMatchObject([
    { checkOut: checkOutTs, operationalState: 'closed' },
  ]);
});

test('what is known of the sent rows is stored once a batch: the list is long, and storage slow', async () => {
  await signIn(ION);
  await recordDay(3);
  const setList = jest.spyOn(keyValue, 'setList');
  expect((await createEngine().pushOfflineV2Outbox()).pushed).toBe(6);
  // One write for six rows: the evidence is gathered and stored when the batch is through, not row
  // by row.
  expect(setList.mock.calls.filter(([key]) => key === '@transition_evidence_v1')).toHaveLength(1);
  const evidence: { metadata: object }[] = JSON.parse((await keyValue.getItem('@transition_evidence_v1'))!);
  // Each row still has evidence of its own, which names the row and the size of the batch it went
  // with.
  const sent = (await outboxRows()).map(({ outboxId }) => expect.objectContaining({ outboxId, batchSize: 6 }));
  expect(evidence.map(({ metadata }) => metadata)).toEqual(expect.arrayContaining(sent));
});

// With this source the drain does not turn to the direct calls when the ingest is hidden, so
// nothing reaches the server until receipts are taken again.
test('attendance that the native core decided waits for receipts, however long that takes', async () => {
  await signIn(ION);
  const visits = await recordDay(2, ION, 'attendance_core_native_commit');
  backend().controls.addFault({ target: INGEST, fault: { do: 'hide' } });
  await drainUntilQuiet();
  const [first, ...others] = await outboxRows();
  expect(first).toMatchObject({ state: 'retrying', errorCode: 'receipt_ingest_missing' });
  // More than ten tries would give up a row after an ordinary failure. A missing ingest is no such
  // failure, so the row is still retrying.
  expect(first!.retryCount).toBeGreaterThan(10);
  expect(others.filter(isOpen)).toHaveLength(3);
  expect(visitsOnServer(visits)).toEqual([]);
  backend().controls.liftFault();
  expect(await drainUntilQuiet()).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('hours that only a newer version can send wait for it, and can be told from others', async () => {
  await signIn(ION);
  const visits = await recordDay(1, ION, 'attendance_core_native_commit');
  // Counts only the rows that wait under this error code, which is what sets them apart from rows
  // delayed for other reasons.
  const waiting = () => offlineV2Store.countRetryingForWorker(COMPANY, ION, VERSION_TOO_OLD);
  backend().controls.addFault({ target: INGEST, fault: { do: 'fail', data: { code: VERSION_TOO_OLD } } });
  await drainUntilQuiet();
  expect(await waiting()).toBe(2);
  backend().controls.liftFault();
  await drainUntilQuiet();
  // The count falls back to zero once the rows are through, so a hint based on it would go away
  // without further help.
  expect([await waiting(), visitsOnServer(visits)]).toEqual([0, visits]);
});

test('the interruption of a visit that the office opened names its entry', async () => {
  await signIn(ANDREI);
  const checkInTs = clock.now() - 2 * HOUR;
  // The entry is born on the server. The phone only mirrors it below, so there is no check-in row
  // of its own that could supply the id.
  const { _id } = backend().controls.openEntry({ workerId: ANDREI, projectId: SITE, checkIn: checkInTs });
  const visit = { companyId: COMPANY, workerId: ANDREI, projectId: SITE, checkInTs };
  const mirror = { ...visit, serverEntryId: _id, projectName: 'Titan', dateKey: toRomaniaDateKey(checkInTs) };
  await offlineV2Store.commitSessionInterruption({
    ...visit,
    ...(await offlineV2Store.mirrorServerCheckIn(mirror)),
    interruptedAt: checkInTs + HOUR,
    interruptionReason: 'max_shift_timeout',
    operationId: 'cut',
    idempotencyKey: 'cut',
    expectedLocalRevision: 0,
  });
  // One row is pushed, the interruption. It takes effect on the office's entry because the
  // mirrored id goes with it.
  expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({ pushed: 1, errors: [] });
  expect(
    backend()
      .controls.listEntries()
      .find((entry) => entry._id === _id)?.operationalState,
  ).toBe('interrupted');
});

test('a renewed token is used at once', async () => {
  await signIn(ION);
  const visits = await recordDay(2);
  backend().controls.rotateToken({ workerId: ION });
  const refusal = { code: 'invalid_worker_session', message: 'Worker session is invalid' };
  // The refusal comes once. All four rows must still get through in the same pass, without an
  // error being told.
  backend().controls.addFault({ target: INGEST, fault: { do: 'fail', data: refusal }, times: 1 });
  expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({ pushed: 4, errors: [] });
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('an arrival goes out at once where the server hides that it refused the old token', async () => {
  await signIn(ION);
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  backend().controls.rotateToken({ workerId: ION });
  // Here the failure carries no code, so nothing in it says that the session was the reason. The
  // arrival must go out in this very pass all the same.
  backend().controls.addFault({ target: INGEST, fault: { do: 'fail' }, times: 1 });
  expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({ pushed: 1, errors: [] });
});

test('when the session has ended, everything waits for the next sign-in, and nobody reads the token', async () => {
  await signIn(ION);
  // Remembered now, to search the stored rows for it later.
  const token = useAuthStore.getState().sessionToken!;
  const visits = await recordDay(2);
  backend().controls.revokeSession({ workerId: ION });
  const engine = createEngine();
  // With no receipt item prepared, the rows go one at a time instead of as a batch.
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  const { pushed, errors } = await engine.pushOfflineV2Outbox();
  expect({ pushed, errors }).toEqual({
    pushed: 0,
    errors: [expect.stringMatching('OfflineV2 blocked auth for outbox_')],
  });
  expect(await drainUntilQuiet(engine)).toBe(0);
  // Only the first row met the refusal. The drain stopped there, so the other three were not tried
  // and keep their state.
  expect((await outboxRows()).map(({ state }) => state)).toEqual(['blocked_auth', ...Array(3).fill('pending')]);
  // The error is stored with the row, and an error may quote the arguments of its call. The token
  // must not get into the ledger that way.
  expect(JSON.stringify(await outboxRows())).not.toContain(token);
  await signIn(ION);
  // The new sign-in also frees the blocked row: four go out, not three.
  expect(await drainUntilQuiet(engine)).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});

const expire = () => backend().controls.expireSession({ workerId: ION });
/**
 * The ingest refuses the session here whatever the token is, and goes on doing so until the fault
 * is lifted.
 */
const refuseHours = () =>
  backend().controls.addFault({ target: INGEST, fault: { do: 'fail', data: { code: 'invalid_worker_session' } } });
/**
 * An answer of 503 leaves open whether the session can be renewed, which is not the same as a
 * refusal to renew it.
 */
const breakRefresh = () =>
  backend().controls.addFault({ target: '/auth/worker/refresh', fault: { do: 'answer', status: 503, body: {} } });

test('a night of tries under a refused session gives nothing up when the server hesitates after the next sign-in', async () => {
  await signIn(ION);
  const visits = [];
  for (const hours of [4, 2]) {
    const checkIn = clock.now() - hours * HOUR;
    visits.push(await recordVisit({ checkIn, checkOut: checkIn + HOUR }));
  }
  refuseHours();
  const engine = createEngine();
  // The loop runs from 0 to `MAX_RETRIES` inclusive, so there are eleven passes. If they counted
  // as tries, the first hesitation after the sign-in would give the rows up.
  for (let wake = 0; wake <= MAX_RETRIES; wake += 1) await engine.pushOfflineV2Outbox({ forceReplay: true });
  backend().controls.liftFault();
  await signIn(ION);
  // Twice the answer lacks one result, an ordinary reason to try again later.
  backend().controls.addFault({ target: INGEST, fault: { do: 'omit', result: 0 }, times: 2 });
  expect(await drainUntilQuiet(engine)).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test.each([
  ['he is', ION, [expire], 1],
  ['but nobody who signs in after him', ANDREI, [expire], 0],
  ['but not while the server cannot say whether he may renew it', ION, [expire, breakRefresh], 0],
  ['but not while the server renews it', ION, [refuseHours], 0],
])('a worker whose session has expired is told so: %s', async (_, next, faults, times) => {
  await signIn(ION);
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  for (const set of faults) set();
  const engine = createEngine();
  expect((await engine.pushOfflineV2Outbox()).errors).toHaveLength(1);
  // The other worker signs in before anybody listens, so the pending message would find the wrong
  // person.
  if (next !== ION) await signIn(next);
  const onSessionError = jest.fn();
  // The listener is set only after the failed pass and the count is read at once: an error noted
  // earlier has to be delivered on registration, after checking whom it concerns.
  engine.setOnSessionError(onSessionError);
  expect(onSessionError).toHaveBeenCalledTimes(times);
  backend().controls.liftFault();
  // Where the worker is not told, the row must not be stuck either. It goes out once the server
  // accepts the session.
  if (faults.includes(refuseHours)) expect(await drainUntilQuiet(engine)).toBe(1);
});

test('another sign-in during the sending takes no row along, and each worker later sends their own', async () => {
  await signIn(ION);
  const ofIon = await recordDay(3);
  const engine = createEngine();
  const sendAlone = engine.pushOfflineV2Item;
  const tokens: (string | null)[] = [];
  // Sending the rows singly gives the test a point between two rows at which the worker can
  // change.
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  replace(engine, 'pushOfflineV2Item', async (item) => {
    tokens.push(useAuthStore.getState().sessionToken);
    // The change comes after the second row was chosen and before it is sent, the moment at which
    // it could go out in the wrong name.
    if (tokens.length === 2) await signIn(ANDREI);
    return sendAlone(item);
  });
  expect((await engine.pushOfflineV2Outbox()).pushed).toBe(1);
  // The third row was not even begun, since the drain asks before going on whether its worker is
  // still there.
  expect(tokens).toHaveLength(2);
  expect(engine.notifyOfflineV2NeedsReview).not.toHaveBeenCalled();

  const ofAndrei = await recordDay(2, ANDREI);
  const later = createEngine();
  // After an hour the waiting row of the first worker is due. That it still stays behind is owed
  // to its owner being away, not to its delay.
  time.passed += HOUR;
  expect((await later.pushOfflineV2Outbox()).pushed).toBe(4);
  expect(visitsOnServer(ofAndrei)).toEqual(ofAndrei);
  expect((await outboxRows()).filter(({ workerId }) => workerId === ION).map(({ state }) => state)).toEqual([
    'done',
    'retrying',
    ...Array(4).fill('pending'),
  ]);
  await signIn(ION);
  // Five of six rows were left: the one caught by the change and the four that had not been tried.
  expect(await drainUntilQuiet(later)).toBe(5);
  expect(visitsOnServer(ofIon)).toEqual(ofIon);
});

test('a phone that fills up while it sends loses nothing', async () => {
  await signIn(ION);
  const visits = await recordDay(2);
  const ledger = await offlineV2SqliteClient.getDb();
  const engine = createEngine();
  const send = engine.sendAttendanceReceiptOperations;
  replace(engine, 'sendAttendanceReceiptOperations', async (request) => {
    const reply = await send(request);
    // SQLite does not go below the present size, so a limit of one page means that the file cannot
    // grow. It is set after the server has replied: the server has the rows, and the phone cannot
    // note it.
    await ledger.exec('PRAGMA max_page_count = 1');
    return reply;
  });
  // Whether room is left to note the failure depends on the pages.
  const { errors } = await engine.pushOfflineV2Outbox().catch((error) => ({ errors: [String(error)] }));
  expect(errors.join()).toContain('disk is full');
  // Room is given back before the new engine starts, or it could not write either.
  await ledger.exec('PRAGMA max_page_count = 1073741823');

  time.passed += HOUR;
  const next = createEngine();
  // Rows may have been left in the middle of sending. The new engine takes these up first, and the
  // drain then brings all four to an end without booking a visit twice.
  await next.replayInterruptedOfflineV2Operations('sync');
  expect(await drainUntilQuiet(next)).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('a ledger that fails when the receipts of a batch have come gives up none of its rows, however tired', async () => {
  await signIn(ION);
  const visits = await recordDay(12);
  const ledger = await offlineV2SqliteClient.getDb();
  // Every row starts at the limit of ten tries, where an ordinary failure would give it up. A
  // locked ledger is a failure of the phone and must not.
  await ledger.run('UPDATE outbox_v2 SET retry_count = 10');
  // Both ways of noting success fail, the one for a batch and the one for a single row, so none of
  // the rows can be marked as done.
  const settling = (['settleOutboxBatch', 'markOutboxDone'] as const).map((name) =>
    jest.spyOn(offlineV2Store, name).mockRejectedValue(new Error('database is locked')),
  );
  expect((await createEngine().pushOfflineV2Outbox()).pushed).toBe(0);
  for (const one of settling) one.mockRestore();
  time.passed += HOUR;
  // The server had taken all 24 rows before. Sending them again settles them in the ledger and
  // leaves each visit there once.
  expect(await drainUntilQuiet()).toBe(24);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('of 25 rows that the server has taken, one that cannot be noted as done keeps only itself from it', async () => {
  await signIn(ION);
  const visits = await recordDay(12);
  const ledger = await offlineV2SqliteClient.getDb();
  const [, , odd] = await outboxRows();
  // The trigger blocks only the step to "done" of the third row. Any other change of that row
  // passes, so its failure can still be noted.
  await ledger.exec(`CREATE TEMP TRIGGER odd_row BEFORE UPDATE ON outbox_v2
    WHEN NEW.outbox_id = '${odd!.outboxId}' AND NEW.state = 'done' BEGIN SELECT RAISE(ABORT, 'odd row'); END`);
  // Twelve visits make 24 rows. One refused update must not undo the other 23, although they were
  // settled together.
  expect((await createEngine().pushOfflineV2Outbox()).pushed).toBe(23);
  expect((await outboxRows()).filter(isOpen)).toMatchObject([{ outboxId: odd!.outboxId, state: 'retrying' }]);

  await ledger.exec('DROP TRIGGER odd_row');
  time.passed += HOUR;
  expect(await drainUntilQuiet()).toBe(1);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('an operation that the server knows with another content is left to people, and not booked twice', async () => {
  await signIn(ION);
  const [visit] = await recordDay(1);
  const engine = createEngine();
  const send = engine.sendAttendanceReceiptOperations;
  replace(engine, 'sendAttendanceReceiptOperations', async (request) => {
    // The server gets the operations under a different hash and keeps them, while the phone hears
    // only of a lost network. The next pass sends the same operations with their true hash.
    await send({ ...request, operations: request.operations.map((one) => ({ ...one, payloadHash: 'earlier' })) });
    throw new Error('network lost');
  });
  await engine.pushOfflineV2Outbox();
  const next = createEngine();
  time.passed += HOUR;
  expect(await next.pushOfflineV2Outbox()).toMatchObject({
    pushed: 0,
    errors: Array(2).fill(expect.stringMatching(/^OfflineV2 needs_review outbox_\S+: /)),
  });
  // Both rows are parked under the reason from the receipt. A further try would meet the same
  // contradiction.
  expect((await outboxRows()).map(({ state, errorCode }) => `${state} ${errorCode}`)).toEqual(
    Array(2).fill('dead_letter payload_hash_mismatch'),
  );
  expect(next.notifyOfflineV2NeedsReview).toHaveBeenCalledTimes(2);
  // The first sending had already booked the visit, so it stands there once in spite of the
  // dispute.
  expect(visitsOnServer([visit!])).toEqual([visit]);
});

test('a review ends once the server takes what it was about, unless the worker’s own report asked for it', async () => {
  await signIn(VASILE);
  await recordDay(2, VASILE);
  const ledger = await offlineV2SqliteClient.getDb();
  // The first row belongs to the first visit and the fourth to the second, so each visit gets one
  // row that went through a review.
  const [ordinary, , , reported] = await outboxRows();
  // `json('true')` stores a real JSON true; a plain 'true' would be stored as text.
  await ledger.run(
    "UPDATE outbox_v2 SET payload_json = json_set(payload_json, '$.requiresReview', json('true')) WHERE outbox_id = ?",
    [reported!.outboxId],
  );
  for (const { outboxId } of [ordinary!, reported!]) {
    await offlineV2Store.moveOutboxToDeadLetter({ outboxId, reasonCode: 'max_retries_exceeded' });
    const owner = { companyId: COMPANY, workerId: VASILE };
    expect(await offlineV2Store.requeueDeadLetterOutbox(outboxId, owner)).toEqual({ requeued: true });
  }
  expect(await drainUntilQuiet()).toBe(4);
  // All four rows were sent, yet only the first visit loses its mark. The second keeps it because
  // its payload asks for a review itself.
  expect(await ledger.all('SELECT needs_review AS flag FROM time_entries_v2 ORDER BY check_in_ts')).toEqual([
    { flag: 0 },
    { flag: 1 },
  ]);
});

test('a check-out never closes an entry that the ledger cannot prove to be its own', async () => {
  await signIn(VASILE);
  const visits = await recordDay(1, VASILE);
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  await recordDay(1, VASILE);
  const ledger = await offlineV2SqliteClient.getDb();
  // This has to run before the next statement: both pick the second visit by its missing server
  // id, which is filled in there.
  await ledger.run("UPDATE time_entries_v2 SET project_id = 'elsewhere' WHERE server_entry_id IS NULL");
  // The first visit holds the only id, so the second now claims that entry too. Its project does
  // not match, and the check-out must not rely on the id alone.
  await ledger.run(
    `UPDATE time_entries_v2 SET server_entry_id = (SELECT MAX(server_entry_id) FROM time_entries_v2)
      WHERE server_entry_id IS NULL`,
  );
  const { errors } = await engine.pushOfflineV2Outbox();
  expect(errors).toEqual([expect.stringContaining('checkout_anchor_local_missing')]);
  // The first visit keeps its own check-out time; the second did not overwrite it.
  expect(visitsOnServer(visits)).toEqual(visits);
});

describe('on a server that takes no receipts', () => {
  const alert = { type: 'ssm_helmet', severity: 'warning', title: 'Cască', message: 'Poartă casca' };

  beforeEach(async () => {
    await signIn(VASILE);
    // The fault has no `times`, so the ingest stays hidden throughout each test and attendance has
    // to take the direct calls.
    backend().controls.addFault({ target: INGEST, fault: { do: 'hide' } });
  });

  test.each([
    [OTHER_SITE, 'SYNC_CONFLICT:checkin_other_project_active', 1],
    [SITE, 'SYNC_CONFLICT:duplicate_checkin_without_resolvable_server_entry', 0],
  ])('a worker who is still checked in at %s: %s', async (activeProjectId, reason, notices) => {
    // The code is the same in both cases. Only the active project decides: another site needs a
    // notice, while the site of the check-in itself is a duplicate without one.
    const data = { code: 'checkin_already_active_other_project', message: 'Still there', activeProjectId };
    backend().controls.addFault({ target: 'timeEntries:checkIn', fault: { do: 'fail', data } });
    await recordVisit({ workerId: VASILE, checkIn: clock.now() - HOUR, checkOut: null });
    const engine = createEngine();
    const { errors } = await engine.pushOfflineV2Outbox();
    expect(errors).toEqual([expect.stringMatching(`^OfflineV2 DLQ outbox_.*: ${reason}$`)]);
    expect(engine.notifyOfflineV2NeedsReview).toHaveBeenCalledTimes(notices);
  });

  test('a check-in that it takes by no other way either waits, and the evidence says so', async () => {
    const data = { code: 'unified_cutover_active', message: 'Receipts only' };
    backend().controls.addFault({ target: 'timeEntries:checkIn', fault: { do: 'fail', data } });
    await recordVisit({ workerId: VASILE, checkIn: clock.now() - HOUR, checkOut: null });
    const engine = createEngine();
    const capture = jest.spyOn(engine, 'captureServerVisibleTransitionEvidence');
    await engine.pushOfflineV2Outbox();
    // Exactly one record is expected, so the refused check-in leaves no evidence of success beside
    // that of the refusal.
    expect(capture.mock.calls).toMatchObject([
      [
        {
          outcome: 'ineligible',
          failureMode: 'unified_cutover_active_without_exact_receipt',
          syncTruthState: 'local_only',
        },
      ],
    ]);
  });

  test.each([
    ['shown to its worker', VASILE, [[[alert]]]],
    ['not shown to the next worker', ANDREI, []],
  ])('what the server warns of at a check-in is kept, and %s', async (_, signedInAfterwards, shown) => {
    // The answer is made up and opens no entry. Its id only has to be usable, or the check-in
    // would count as failed before the alerts are passed on.
    const body = { entryId: 'entry9x', success: true, complianceAlerts: [alert], complianceMode: 'flag_only' };
    backend().controls.addFault({ target: 'timeEntries:checkIn', fault: { do: 'answer', body } });
    await recordVisit({ workerId: VASILE, checkIn: clock.now() - HOUR, checkOut: null });
    const engine = createEngine();
    const emitComplianceAlertsForUi = jest.fn();
    // The alerts pass through unchanged, and the two outlets are replaced, so that the test can
    // see what is shown and what is stored.
    Object.assign(engine, {
      normalizeComplianceAlerts: (alerts: unknown) => alerts,
      emitComplianceAlertsForUi,
      persistPolicyViolations: jest.fn(async () => 1),
    });
    const mutate = convex.mutation;
    jest.spyOn(convex, 'mutation').mockImplementation(async (name, args) => {
      const answer = await mutate(name, args);
      // The worker changes after the server has answered and before the engine handles the answer,
      // just where showing and storing part ways.
      if (name === 'timeEntries:checkIn') useAuthStore.setState({ workerId: signedInAfterwards });
      return answer;
    });
    expect(await engine.pushOfflineV2Outbox()).toMatchObject({ pushed: 1, errors: [] });
    expect(emitComplianceAlertsForUi.mock.calls).toEqual(shown);
    // In both cases the record belongs to the worker who checked in, whoever is signed in by then.
    expect(engine.persistPolicyViolations).toHaveBeenCalledWith(
      expect.objectContaining({
        companyId: COMPANY,
        workerId: VASILE,
        source: 'server_checkin_alert',
        alerts: [alert],
        complianceMode: 'flag_only',
      }),
    );
  });
});

test('whatever is lost, repeated or late, in whatever order, every hour arrives once', async () => {
  const faults: FaultRule['fault'][] = [
    { do: 'drop' },
    { do: 'drop', lost: 'request' },
    { do: 'delay', ms: 450 },
    { do: 'fail' },
    { do: 'hide' },
    { do: 'fail', data: { code: 'invalid_worker_session', message: 'Worker session is invalid' } },
  ];
  // A fixed seed makes every run draw the same numbers. The first draw is 7 × 48,271 = 337,897,
  // which is odd, so ANDREI has the first round. Adding or moving a draw changes all rounds after
  // it.
  let seed = 7;
  const next = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  const { callLimitMs: patience } = time;
  time.callLimitMs = 200;
  const recorded: Visit[] = [];
  for (let round = 0; round < 8; round += 1) {
    const workerId = [ION, ANDREI][next(2)]!;
    await signIn(workerId);
    recorded.push(...(await recordDay(1 + next(3), workerId, ['mobile', 'native_transition'][next(2)])));
    for (const target of [INGEST, LOOKUP]) {
      // Two draws out of three set a fault, for one or two calls. Ingest and lookup are drawn
      // separately, so both may fail in one round.
      if (next(3) > 0) backend().controls.addFault({ target, fault: faults[next(faults.length)]!, times: 1 + next(2) });
    }
    const pass = createEngine().pushOfflineV2Outbox();
    // The pass has been started but not awaited, so the connection breaks while it is under way.
    if (next(4) === 0) backend().controls.disconnect();
    await pass;
    // Either no time passes or 31 minutes, just over the longest delay of 30, so rows are met both
    // before and after they are due.
    time.passed += next(2) * 31 * 60_000;
  }
  time.callLimitMs = patience;
  backend().controls.liftFault();
  // Rows go out only for their own worker, so each of the two has to sign in and drain in turn.
  for (const workerId of [ION, ANDREI]) {
    await signIn(workerId);
    for (let pass = 0; pass < 8; pass += 1) {
      await createEngine().pushOfflineV2Outbox({ forceReplay: true });
      time.passed += 31 * 60_000;
    }
  }
  const byTime = (a: Visit, b: Visit) => a.checkIn - b.checkIn;
  expect((await outboxRows()).filter(({ state }) => state !== 'done')).toEqual([]);
  // The rounds mix the two workers, so both lists are sorted by check-in before they are compared.
  // A visit booked twice would show as an extra element.
  expect(visitsOnServer(recorded).sort(byTime)).toEqual(recorded.sort(byTime));
});

test('a session that is refused once the next worker is here is noted as that of its own', async () => {
  await signIn(ION);
  await recordDay(1);
  const engine = createEngine();
  const note = jest.spyOn(authTransitionTelemetryService, 'captureEvent');
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  replace(engine, 'pushOfflineV2Item', async () => {
    // The next worker is signed in before the refusal is thrown, so whoever handles the error
    // finds the wrong worker in the store.
    await signIn(ANDREI);
    throw new Error('Invalid session token');
  });
  await engine.pushOfflineV2Outbox();
  const noted = note.mock.calls.filter(([{ eventCode }]) => eventCode === 'session_error_offline_v2');
  // The event must name the worker captured when the drain began, and it must be noted once.
  expect(noted).toMatchObject([[{ companyId: COMPANY, workerId: ION }]]);
});
