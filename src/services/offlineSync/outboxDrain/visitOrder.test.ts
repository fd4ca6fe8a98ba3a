/*
 * Drains recorded visits through a backend that hides its ingest, loses requests or fails, and
 * checks that no later visit overtakes an earlier one without good cause. Each visit makes two
 * rows, a check-in and a check-out, so a fully sent pair of visits counts as 4 pushed. The clock
 * moves only when a test or drainUntilQuiet adds to time.passed, which decides whether a retry is
 * due. The helpers share one ledger and backend, and recordDay goes a day further back with each
 * call.
 */
import '../testing/backendAddress';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { COMPANY, createEngine, HOUR, ION, outboxRows } from '../testing';
import { INGEST, replace, withDrain } from './testing';

const { backend, time, signIn, visitsOnServer, recordDay, drainUntilQuiet } = withDrain();

test.each([
  [
    'the connection is lost',
    () => {
      throw new Error('Network request failed');
    },
  ],
  [
    'the server takes no receipts for a moment',
    () => backend().controls.addFault({ target: INGEST, fault: { do: 'hide' }, times: 1 }),
  ],
])('the next visit waits until the end of the one before has arrived, when %s', async (_, disturb) => {
  await signIn(ION);
  const visits = await recordDay(2, ION, 'attendance_core_native_commit');
  const engine = createEngine();
  // With nothing prepared, check-in and check-out travel in separate requests, so the first can
  // arrive while the second fails.
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  const send = engine.sendAttendanceReceiptOperations;
  let isLost = true;
  replace(engine, 'sendAttendanceReceiptOperations', async (request) => {
    if (isLost && request.operations[0]!.eventType === 'checkout_update') disturb();
    return send(request);
  });
  // The first check-in arrives, its check-out is disturbed, and the second visit is held back
  // behind it.
  expect((await engine.pushOfflineV2Outbox()).pushed).toBe(1);
  // The clock has not moved, so the check-out is not yet due and still keeps the second visit
  // waiting.
  expect((await engine.pushOfflineV2Outbox()).pushed).toBe(0);
  isLost = false;
  time.passed += HOUR;
  // The three are the first check-out and then both rows of the second visit.
  expect((await engine.pushOfflineV2Outbox()).pushed).toBe(3);
  expect(visitsOnServer(visits)).toEqual(visits);
});

describe('attendance that the server does not take, and that is never given up', () => {
  const NATIVE = 'attendance_core_native_commit';
  // Without a number of times, the fault stays until liftFault.
  const hideIngest = () => backend().controls.addFault({ target: INGEST, fault: { do: 'hide' } });

  beforeEach(() => signIn(ION));

  test('does not keep for ever what can take the direct road', async () => {
    await recordDay(1, ION, NATIVE);
    const later = await recordDay(1);
    hideIngest();
    // Only the later visit's two rows count. The native pair stays open, so the drain goes through
    // all twelve of its passes.
    expect(await drainUntilQuiet()).toBe(2);
    expect(visitsOnServer(later)).toEqual(later);
  });

  test('does not keep for ever, nor spoil the batch of, later visits when the server fails on it alone', async () => {
    const [refused] = await recordDay(1, ION, NATIVE);
    const engine = createEngine();
    // The refusal by a hidden ingest comes first, so that the row is already waiting for the
    // ingest when the server begins to fail on it.
    hideIngest();
    await engine.pushOfflineV2Outbox();
    backend().controls.liftFault();
    const send = engine.sendAttendanceReceiptOperations;
    replace(engine, 'sendAttendanceReceiptOperations', async (request) => {
      // One operation of the refused visit fails its whole request, so later visits arrive only in
      // requests without it.
      if (request.operations.every(({ payload }) => payload.check_in !== refused!.checkIn)) return send(request);
      throw new Error(`[CONVEX M(${INGEST})] Server Error`);
    });
    const later = await recordDay(2, ION, NATIVE);
    expect(await drainUntilQuiet(engine)).toBe(4);
    expect(visitsOnServer(later)).toEqual(later);

    await engine.pushOfflineV2Outbox();
    // Follows at the same moment as the pass before, so the refused visit is not due and adds no
    // error.
    expect(await engine.pushOfflineV2Outbox()).toMatchObject({ errors: [] });
    await recordDay(1, ION, NATIVE);
    expect((await engine.pushOfflineV2Outbox()).pushed).toBe(2);
  });

  test('still goes first when the server, after hours and a silence, takes it again', async () => {
    const visits = await recordDay(1, ION, NATIVE);
    const engine = createEngine();
    replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
    const send = engine.sendAttendanceReceiptOperations;
    // The first request gets through and the ingest is hidden right after it: the check-in
    // arrives, and the check-out then meets only refusals.
    replace(engine, 'sendAttendanceReceiptOperations', (request) => send(request).finally(hideIngest));
    // Twelve passes of 31 minutes each let 6 hours and 12 minutes go by, with the check-in as the
    // only row sent.
    expect(await drainUntilQuiet(engine)).toBe(1);
    await engine.pushOfflineV2Outbox();
    backend().controls.liftFault();
    // Recorded second but a day further back, this visit has the earlier check-in and therefore
    // stands first in the expected list.
    visits.unshift(...(await recordDay(1, ION, NATIVE)));
    backend().controls.addFault({ target: INGEST, fault: { do: 'drop', lost: 'request' }, times: 1 });
    expect((await createEngine().pushOfflineV2Outbox()).pushed).toBe(0);
    // The clock stands still between these two passes. The overdue check-out is tried again all
    // the same, because withOverdueRow puts it right before the rows that it holds back; the new
    // visit's two rows follow it.
    expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({ pushed: 3, errors: [] });
    expect(visitsOnServer(visits)).toEqual(visits);
  });
});

test('no visit goes past an earlier one in an outage, however long it lasts', async () => {
  await signIn(ION);
  const visits = await recordDay(2);
  const engine = createEngine();
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  const { addFault, liftFault } = backend().controls;
  addFault({ target: 'attendanceMobileIngest:lookupExactReceipts', fault: { do: 'fail' } });
  // It would take the later visit at any time.
  addFault({ target: INGEST, fault: { do: 'drop', lost: 'request' }, mentioning: `${visits[0]!.checkIn}` });
  // Two drains of twelve passes cover 12 hours and 24 minutes. A lost request is no ingest
  // refusal, so noteRetry keeps even an overdue row in the way of the later visit.
  expect((await drainUntilQuiet(engine)) + (await drainUntilQuiet(engine))).toBe(0);
  liftFault();
  expect(await drainUntilQuiet(engine)).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('a batch of later visits does not overtake a check-out that has to go alone', async () => {
  await signIn(ION);
  const visits = await recordDay(2);
  const busy = new Error('database is locked');
  // Both rejections are used up within the one pass; from the third call on, the real method
  // answers.
  jest.spyOn(offlineV2Store, 'getServerEntryId').mockRejectedValueOnce(busy).mockRejectedValueOnce(busy);
  // The first check-out fails to be prepared twice: behind its check-in, and at the head of a run of its own.
  expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({ pushed: 4, errors: [] });
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('a visit whose record is spoilt keeps no later visit waiting', async () => {
  await signIn(ION);
  await recordDay(1);
  const ledger = await offlineV2SqliteClient.getDb();
  // The update touches every check-in in the ledger, so the later visit must be recorded after it
  // to keep a readable payload.
  await ledger.exec(`UPDATE outbox_v2 SET payload_json = '{' WHERE event_type = 'checkin_create'`);
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  expect(await outboxRows()).toMatchObject([
    { state: 'retrying', errorCode: 'dependency_payload_unreadable' },
    { state: 'retrying', errorCode: 'dependency_cycle_or_blocked' },
  ]);
  const later = await recordDay(1);
  // The spoilt rows are still open, but the replay order leaves them out of what listRowsToWaitFor
  // answers.
  expect(await engine.pushOfflineV2Outbox()).toMatchObject({ pushed: 2, errors: [] });
  expect(visitsOnServer(later)).toEqual(later);
});

test.each(['retrying', 'processing'])(
  'a row left %s under a clock that was a year ahead keeps nothing waiting',
  async (state) => {
    await signIn(ION);
    const visits = await recordDay(2);
    const [cameIn] = await offlineV2Store.listReadyOutboxForWorker(COMPANY, ION, 1);
    const { outboxId, operationId, entryId } = cameIn!;
    // A year is 31,536,000,000 ms, far beyond the 120,000 ms by which isLostInTime lets a row's
    // time lie ahead of the clock. Without that rule the row would hold back the second visit for
    // the whole year.
    const year = 365 * 24 * HOUR;
    time.passed += year;
    await offlineV2Store.markOutboxProcessing(outboxId, operationId, entryId);
    if (state === 'retrying') {
      const failure = { errorCode: 'mutation_timeout', errorMessage: null, nextRetryAt: clock.now() + 2000 };
      await offlineV2Store.markOutboxRetry({ outboxId, operationId, entryId, ...failure });
    }
    time.passed -= year;
    expect(await drainUntilQuiet()).toBe(4);
    expect(visitsOnServer(visits)).toEqual(visits);
  },
);

test('a visit that a killed process had in its hands goes before the next one, and without a new start', async () => {
  await signIn(ION);
  const visits = await recordDay(2);
  const [cameIn] = await offlineV2Store.listReadyOutboxForWorker(COMPANY, ION, 1);
  await offlineV2Store.markOutboxProcessing(cameIn!.outboxId, cameIn!.operationId, cameIn!.entryId);
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  // The claim is still fresh, so it counts as a pass at work and the second visit waits for it.
  expect(visitsOnServer(visits)).toEqual([]);
  // After the first step of 31 minutes the claim is 1,860,000 ms old, past the 120,000 ms limit,
  // and the same engine takes the row up again.
  expect(await drainUntilQuiet(engine)).toBe(4);
  expect(visitsOnServer(visits)).toEqual(visits);
});
