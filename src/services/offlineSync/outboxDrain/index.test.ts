import '../testing/backendAddress';
import { clock } from '#platform/clock';
import type { FaultRule } from '../../../../simulator/backend/faults';
import { useAuthStore } from '../../../store/authStore';
import { createEngine, HOUR, ION, outboxRows, recordVisit, type Visit, withSyncEngine } from '../testing';

const { backend, time } = withSyncEngine();
const INGEST = 'attendanceMobileIngest:ingestBatch';
const LOOKUP = 'attendanceMobileIngest:lookupExactReceipts';

async function signIn(workerId: string): Promise<void> {
  const link = backend().controls.createSignInLink({ workerId });
  expect(await useAuthStore.getState().loginWithToken(link)).toMatchObject({ success: true });
}

/** What the server holds of the visits that were recorded here. */
function visitsOnServer(recorded: Visit[]): Visit[] {
  const times = new Set(recorded.map(({ checkIn }) => checkIn));
  return backend()
    .controls.listEntries()
    .filter(({ checkIn }) => times.has(checkIn))
    .map(({ workerId, checkIn, checkOut }) => ({ workerId, checkIn, checkOut: checkOut ?? null }))
    .reverse();
}

let days = 0;
/** Closed visits of an hour each, two hours apart, at times that no other test uses. */
async function recordDay(count: number, workerId = ION, source?: string): Promise<Visit[]> {
  days += 1;
  const start = clock.now() - days * 24 * HOUR;
  const visits: Visit[] = [];
  for (let n = 0; n < count; n += 1) {
    const checkIn = start + 2 * n * HOUR + days;
    visits.push(await recordVisit({ workerId, checkIn, checkOut: checkIn + HOUR }, { source }));
  }
  return visits;
}

const isOpen = ({ state }: { state: string }) => state !== 'done' && state !== 'dead_letter';

/** Passes one after the other, each when the next retry is due, until nothing is left to send. */
async function drainUntilQuiet(engine = createEngine()): Promise<number> {
  let pushed = 0;
  for (let pass = 0; pass < 12 && (await outboxRows()).some(isOpen); pass += 1) {
    pushed += (await engine.pushOfflineV2Outbox()).pushed;
    time.passed += 31 * 60_000;
  }
  return pushed;
}

test('without anything to send the server is not asked', async () => {
  await signIn(ION);
  const before = backend().controls.readJournal().length;
  expect(await createEngine().pushOfflineV2Outbox()).toEqual({ pushed: 0, errors: [], checkoutObserved: false });
  expect(backend().controls.readJournal()).toHaveLength(before);
});

const meetOnce = (...rules: FaultRule[]) => rules.map((rule) => ({ times: 1, ...rule }));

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
  expect((await outboxRows()).map(({ state }) => state)).toEqual(Array(6).fill('done'));
  expect(visitsOnServer(visits)).toEqual(visits);
  expect(pushed).toBe(6);
});
