/*
 * Checks that confirming a delivery counts the material once, even when an answer is lost, a call
 * never arrives or the office changes the quantity in between. Calls go to a simulated server, and
 * single ones are made to fail. The first test is one long story whose steps build on each other:
 * the stock at its start is the measure for the figures that follow, so its steps cannot be
 * reordered.
 */
import { phone } from '@simulator/testing/phone';
import { callNow, singleCalls } from '@/services/foundation/callNow';
import type { CompleteSession } from '@/store/signedIn';
import { COMPANY, ION, signIn, startApplication, withBackend } from '@/store/testing';
import {
  canBeReceived,
  confirmReceipt,
  type EnteredQuantities,
  quantitiesToStartWith,
  readReceiptIntent,
} from './receipts';
import type { MaterialRequestRecord } from './requestRecord';

const backend = withBackend();
/**
 * Copied before the spies are put in place, so this object keeps the real functions. A replaced
 * call can then still reach the server.
 */
const server = { ...singleCalls };
/**
 * The spies let calls through; just the ones given a "once" behaviour below act differently.
 */
const [query, mutation] = [jest.spyOn(singleCalls, 'query'), jest.spyOn(singleCalls, 'mutation')];
let sessionToken: string;
const owner = { companyId: COMPANY, workerId: ION };
/**
 * The token is read at the moment of a call, because sessionToken is not set until beforeAll has
 * signed in.
 */
const session = { ...owner, token: () => sessionToken } as CompleteSession;

const stock = () =>
  backend()
    .controls.readMaterials()
    .stock.find(({ materialId }) => materialId === 'material_cement')!.quantityMilli / 1000;

/** The request as the worker sees it at this moment. */
const read = (requestId: string) =>
  callNow<MaterialRequestRecord>(session, 'materialRequests:getRequestForSession', { requestId }, 'query');

async function deliverCement(): Promise<MaterialRequestRecord> {
  const { controls } = backend();
  // Relies on the simulated office having an approved request of this worker.
  const { _id: requestId } = controls
    .readMaterials()
    .requests.find(({ workerId, status }) => workerId === ION && status === 'approved')!;
  controls.decideMaterialRequest({ requestId, status: 'delivered' });
  return read(requestId);
}

/**
 * Fills in the first item alone.
 */
const entries = ({ items }: MaterialRequestRecord, text: string): EnteredQuantities => ({ [items[0]!.itemId]: text });
const confirm = (request: MaterialRequestRecord, text: string) =>
  confirmReceipt({ session, request }, entries(request, text), () => undefined);

beforeAll(async () => {
  sessionToken = await signIn(await startApplication(), ION);
});

test('a receipt is counted once, whatever was lost on its way, and a changed delivery can be confirmed anew', async () => {
  const before = stock();
  const delivered = await deliverCement();
  const atOffice = () =>
    backend()
      .controls.readMaterials()
      .requests.find(({ _id }) => _id === delivered._id)!;

  // The server takes it, and its answer is lost.
  mutation.mockImplementationOnce(async (...call) => {
    // The real call runs before the error is thrown: the office has counted the 15, but the phone
    // sees a failure and must keep its intent.
    await server.mutation(...call);
    throw new Error('lost');
  });
  await expect(confirm(delivered, '15')).rejects.toThrow('lost');
  expect(quantitiesToStartWith(delivered, await readReceiptIntent(owner, delivered._id))).toEqual(
    entries(delivered, '15'),
  );
  // The worker now enters 20, but the stored intent for 15 is settled first. The stock rises by 15
  // in total, neither by 30 nor by 20, and the intent is gone.
  expect(await confirm(delivered, '20')).toBe('counted');
  expect([stock() - before, await readReceiptIntent(owner, delivered._id)]).toEqual([15, null]);

  // It never reaches the server, and the office changes the delivery meanwhile.
  mutation.mockRejectedValueOnce(new Error('never sent'));
  const partial = await read(delivered._id);
  // This time the server has nothing, so the stock stays at 15 above the start while the phone
  // still holds an intent for 20.
  await expect(confirm(partial, '20')).rejects.toThrow('never sent');
  backend().controls.changeMaterialQuantity({ id: delivered._id, quantity: 18 });
  const changed = await read(delivered._id);
  // While the lookup fails, the phone cannot tell what became of the pending intent, so the
  // confirmation fails rather than guessing.
  query.mockRejectedValueOnce(new Error('no lookup'));
  await expect(confirm(changed, '18')).rejects.toThrow('no lookup');
  // With the lookup back, the old intent turns out not to fit the changed delivery. The worker is
  // told so, and the 18 is not counted yet.
  expect(await confirm(changed, '18')).toBe('changed');

  // Seen before the change: the server refuses it, and the phone lets it go.
  expect(await confirm(partial, '20')).toBe('changed');
  // A refused intent must not linger, or it would stand in the way of the next confirmation.
  expect(await readReceiptIntent(owner, delivered._id)).toBeNull();
  phone.network.disconnect();
  // Being offline is an error for the caller, and the same entry goes through once the connection
  // is back.
  await expect(confirm(changed, '18')).rejects.toThrow('offline');
  phone.network.connect();
  expect(await confirm(changed, '18')).toBe('counted');
  // The entry is the total received so far, not an addition: after the 15 counted earlier, 18 adds
  // 3 and closes the request.
  expect([stock() - before, atOffice().status]).toEqual([18, 'completed']);
});

// The entry may lie from what is already confirmed up to what was delivered, both ends included,
// with a comma or a point. 4,999 would take back part of the 5, and 20.001 is more than arrived.
test.each([
  ['20', true],
  ['5', true],
  ['4,999', false],
  ['20.001', false],
  ['0', false],
  ['0,0', false],
  ['', false],
])('of 20 delivered and 5 confirmed, "%s" can be received: %s', (text, isPossible) => {
  // 30 were asked for, but the 20 delivered set the limit.
  const item = { itemId: 'i', materialName: 'Var', quantity: 30, quantityDelivered: 20, quantityReceived: 5 };
  const request = { items: [item] } as unknown as MaterialRequestRecord;
  expect(canBeReceived(request, { i: text })).toBe(isPossible);
  // An entry for an item that the request does not have makes nothing receivable.
  expect(canBeReceived({ ...request, items: [] }, { i: text })).toBe(false);
});
