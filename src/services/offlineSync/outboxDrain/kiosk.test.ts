import '../testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend/demonstration';
import { clock } from '#platform/clock';
import { offlineV2Store } from '@/database/offlineV2';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { listKioskBacklog } from '../kioskCustody';
import { ANDREI, COMPANY, createEngine, HOUR, outboxRows, recordVisit, SITE, VASILE } from '../testing';
import { INGEST, replace, withDrain } from './testing';

const { elena: MANAGER, ion: OFF_ROSTER } = DEMONSTRATION.workers;
const { backend, time, signIn, visitsOnServer, recordDay, drainUntilQuiet } = withDrain();

const statesOf = async (worker: string) =>
  (await outboxRows()).filter(({ workerId }) => workerId === worker).map(({ state }) => state);

test('a manager sends what the kiosk recorded, each visit as its worker’s, and no other foreign row', async () => {
  await signIn(MANAGER);
  const own = await recordDay(1, ANDREI);
  const atKiosk = [...(await recordDay(2, VASILE, 'kiosk')), ...(await recordDay(1, ANDREI, 'kiosk'))];
  const engine = createEngine();
  expect(await engine.pushOfflineV2Outbox()).toEqual({ pushed: 6, errors: [], checkoutObserved: false });
  expect(new Set(visitsOnServer([...own, ...atKiosk]))).toEqual(new Set(atKiosk));
  expect(
    backend()
      .controls.listEntries({ workerId: MANAGER })
      .filter(({ source }) => source === 'kiosk'),
  ).toEqual([]);
  expect(await statesOf(ANDREI)).toEqual(['pending', 'pending', 'done', 'done']);
  expect(await listKioskBacklog(engine)).toEqual([]);
});

test('whoever stands before the kiosk does not read that its manager’s session has expired', async () => {
  await signIn(MANAGER);
  await recordVisit({ workerId: ANDREI, checkIn: clock.now() - HOUR, checkOut: null }, { source: 'kiosk' });
  backend().controls.expireSession({ workerId: MANAGER });
  const engine = createEngine();
  const tell = jest.fn();
  engine.setOnSessionError(tell);
  await engine.pushOfflineV2Outbox();
  expect([await statesOf(ANDREI), tell.mock.calls]).toEqual([['blocked_auth'], []]);
});

test('a site chief sends none of it', async () => {
  await signIn(VASILE);
  await recordDay(1, ANDREI, 'kiosk');
  const engine = createEngine();
  expect(await engine.pushOfflineV2Outbox()).toMatchObject({ pushed: 0, errors: [] });
  expect(await statesOf(ANDREI)).toEqual(['pending', 'pending']);
  expect(await listKioskBacklog(engine)).toEqual([]);
});

test('what the backend refuses of the manager waits for its worker, however often, and holds up nobody', async () => {
  await signIn(MANAGER);
  const refused = await recordDay(1, OFF_ROSTER, 'kiosk');
  const accepted = await recordDay(1, ANDREI, 'kiosk');
  const engine = createEngine();
  await drainUntilQuiet(engine);
  expect(visitsOnServer([...refused, ...accepted])).toEqual(accepted);
  expect(await statesOf(OFF_ROSTER)).toEqual(['retrying', 'retrying']);
  expect(await listKioskBacklog(engine)).toEqual([{ workerId: OFF_ROSTER, count: 2 }]);
  expect(engine.notifyOfflineV2NeedsReview).not.toHaveBeenCalled();

  await signIn(OFF_ROSTER);
  await engine.pushOfflineV2Outbox();
  expect(visitsOnServer(refused)).toEqual(refused);
});

test('whoever came by the kiosk leaves by it, also when the office has taken him out of the firm meanwhile', async () => {
  await signIn(MANAGER);
  const checkIn = clock.now() - 8 * HOUR;
  await recordVisit({ workerId: ANDREI, checkIn, checkOut: null }, { source: 'kiosk' });
  await drainUntilQuiet();
  backend().controls.setWorkerActive({ workerId: ANDREI, isActive: false });
  const open = (await offlineV2Store.getOpenEntryForWorker(COMPANY, ANDREI))!;
  const operationId = generateOperationId('checkout');
  await offlineV2Store.commitCheckOut({
    ...open,
    operationId,
    idempotencyKey: operationId,
    checkOutTs: clock.now(),
    hoursWorked: 8,
    payload: { source: 'kiosk', check_out: clock.now() },
  });
  await drainUntilQuiet();
  backend().controls.setWorkerActive({ workerId: ANDREI, isActive: true });
  expect(await statesOf(ANDREI)).toEqual(['done', 'done']);
  expect(backend().controls.listEntries({ workerId: ANDREI })[0]).toMatchObject({
    checkIn,
    operationalState: 'closed',
  });
});

test('the manager’s tries do not use up the worker’s: his first failure gives nothing up', async () => {
  await signIn(MANAGER);
  const visits = await recordDay(1, OFF_ROSTER, 'kiosk');
  await drainUntilQuiet();

  await signIn(OFF_ROSTER);
  const unlucky = createEngine();
  replace(unlucky, 'sendAttendanceReceiptOperations', () => Promise.reject(new Error('Network request failed')));
  await unlucky.pushOfflineV2Outbox();
  expect(await statesOf(OFF_ROSTER)).toEqual(['retrying', 'retrying']);
  await drainUntilQuiet();
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('without receipts a kiosk row is not sent by a direct call, which would book it on the manager', async () => {
  await signIn(MANAGER);
  const visits = await recordDay(1, ANDREI, 'kiosk');
  const engine = createEngine();
  const missing = new Error(`Could not find public function for '${INGEST}'`);
  replace(engine, 'sendAttendanceReceiptOperations', () => Promise.reject(missing));
  await drainUntilQuiet(engine);
  expect(
    backend()
      .controls.readJournal()
      .filter(({ name }) => name === 'timeEntries:checkIn'),
  ).toEqual([]);

  time.passed += HOUR;
  await drainUntilQuiet();
  expect(visitsOnServer(visits)).toEqual(visits);
});

test('an operation that the backend holds for a person is parked, and the manager is not told that it is his', async () => {
  await signIn(MANAGER);
  await recordVisit({ workerId: VASILE, checkIn: clock.now() + 5 * HOUR, checkOut: null }, { source: 'kiosk' });
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  expect(backend().controls.listReviews()).toMatchObject([{ workerId: VASILE, operation: { projectId: SITE } }]);
  expect(await offlineV2Store.getOutboxCountsForWorker(COMPANY, VASILE)).toMatchObject({ deadLetter: 1, retrying: 0 });
  expect(engine.notifyOfflineV2NeedsReview).not.toHaveBeenCalled();
});
