/*
 * Runs the material functions against one real backend, through the client and connection that a
 * phone would use. Requests and consumption are reported straight to the field work rules, the
 * office's part is played through `backend.controls`, and the answers and refusals are then
 * checked over the connection. The backend is started once and its stock and requests carry over
 * from test to test, so the stock of lime is measured against what was there before.
 */
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { connectToBackend, createBackendClient } from '@/services/foundation/convex';
import { materialWork } from '../fieldWork/materials';
import { type Backend, createBackend, DEMONSTRATION } from '../index';
import { deliverySnapshotOf, sendDelivery } from '../rules/materials/deliveries';
import { startSession } from '../rules/sessions';

const { workers, sites } = DEMONSTRATION;
let backend: Backend;
let connection: ReturnType<typeof connectToBackend>;
/**
 * Takes a function, because the connection is only made in `beforeAll`, after this line has run.
 */
const client = createBackendClient(() => connection);
const tokens = new Map<string, string>();
/**
 * Gives each report its own operation id and key, so that two equal reports are not taken for one
 * sent twice.
 */
let operations = 0;

/**
 * Used with `toMatchObject`, so only the code has to agree and the wording of a refusal may
 * change.
 */
const refused = (code: string) => ({ data: { code } });
const as = (workerId: string, args: object) => ({ sessionToken: tokens.get(workerId)!, ...args });
/**
 * Relies on the newest request being listed first; `askFor` takes its result from here right after
 * reporting.
 */
const newest = () => backend.controls.readMaterials().requests[0]!;
/**
 * A material without a stock entry counts as 0. Thousandths become units, so 500 is read as 0.5.
 */
const stockOf = (name: string) =>
  (backend.controls.readMaterials().stock.find((one) => one.materialName === name)?.quantityMilli ?? 0) / 1000;

/**
 * Works on the database directly, without a session, so a refusal is thrown at the caller at once
 * instead of rejecting a promise. The report is made for one fixed site, whoever the worker is.
 */
function report(workerId: string, actionType: 'material_request' | 'material_consumption', payload: object) {
  const occurredAt = Date.now();
  const operationId = `field:${operations++}`;
  backend.change((db) =>
    materialWork.actions![actionType]!(
      { db, now: occurredAt, worker: db.get('workers', workerId)! },
      {
        ...{ operationId, idempotencyKey: operationId, occurredAt, payload: { ...payload } },
        subject: { subjectType: 'site', subjectId: sites.aviatiei },
      },
    ),
  );
}
const askFor = (workerId: string, materialName: string, quantity: number) => {
  report(workerId, 'material_request', { materialName, quantity, unit: 'sac', urgency: 'normal' });
  return newest();
};
/**
 * Takes thousandths, whereas `askFor` takes whole units.
 */
const use = (quantityMilli: number) =>
  report(workers.ion, 'material_consumption', {
    ...{ materialId: 'material_lime', materialName: 'Var hidratat', unit: 'sac', quantityMilli },
    occurredOnDayKey: '2026-06-15',
  });

beforeAll(async () => {
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  backend = await createBackend({ folder: newTemporaryPhoneFolder(), clock: { now: Date.now } });
  connection = connectToBackend(backend.address);
  // Each demonstration worker gets a session up front, since `as` reads the token without checking
  // that there is one.
  for (const id of Object.values(workers)) {
    backend.change((db) => tokens.set(id, startSession(db, db.get('workers', id)!, null, Date.now()).token));
  }
});
afterAll(async () => {
  // The connection is closed while the backend it talks to is still there.
  await connection.close();
  await backend.close();
});

test('only the chief of the site decides a request, never his own, and none that has changed', async () => {
  const approve = (workerId: string, { _id, updatedAt }: ReturnType<typeof newest>) =>
    client.mutation(
      'materialPhone:approveRequestForSession',
      as(workerId, { requestId: _id, expectedUpdatedAt: updatedAt }),
    );
  // Vasile may decide for this site, as his approval further down shows, so this refusal is due
  // only to the request being his own.
  const own = askFor(workers.vasile, 'Var hidratat', 1);
  await expect(approve(workers.vasile, own)).rejects.toMatchObject(refused('own_request'));

  const request = askFor(workers.ion, 'Var hidratat', 1);
  await expect(approve(workers.ion, request)).rejects.toMatchObject(refused('cannot_approve'));
  // `request` still holds the `updatedAt` from before this change, which makes the next approval
  // stale; `newest()` reads the current one.
  backend.controls.changeMaterialQuantity({ id: request._id, quantity: 2 });
  await expect(approve(workers.vasile, request)).rejects.toMatchObject(refused('material_request_stale'));
  await approve(workers.vasile, newest());
  // The request is read anew, so its time is right and only the decision already made stands in
  // the way.
  await expect(approve(workers.vasile, newest())).rejects.toMatchObject(refused('already_decided'));
});

test.each([
  ['a task of somebody else', { taskId: true }],
  ['a material that the firm does not have', { materialId: 'material_of_another_firm' }],
  ["a unit that is not the material's", { materialId: 'material_lime', unit: 'kg' }],
])('a request for %s is refused', (_, fault) => {
  // The table of cases is built before the backend exists, so `taskId: true` is only a mark,
  // replaced here by a real task of another worker. In the other cases the task is undefined.
  const taskId = 'taskId' in fault ? backend.controls.listTasks({ workerId: workers.mihai })[0]!._id : undefined;
  // `taskId` comes last so that it overwrites the mark that `fault` brings along.
  const request = { materialName: 'Var', quantity: 1, unit: 'sac', urgency: 'normal', ...fault, taskId };
  expect(() => report(workers.ion, 'material_request', request)).toThrow('material_request_invalid');
});

test('a receipt is counted once for its key, and the stock grows by what is new in it', async () => {
  const requestId = askFor(workers.ion, 'Var hidratat', 20)._id;
  backend.controls.decideMaterialRequest({ requestId, status: 'delivered' });
  const read = () =>
    client.query<ReturnType<typeof recordOf>>('materialRequests:getRequestForSession', as(workers.ion, { requestId }));
  // Never called: it only gives `read` the type of its answer.
  const recordOf = () => ({ status: '', snapshotSemanticFingerprint: '', items: [{ itemId: '' }] });
  const confirm = async (key: string, quantityReceived: number, seen = read()) => {
    const { snapshotSemanticFingerprint, items } = await seen;
    return client.mutation('materialRequests:confirmReceiptForSession', {
      ...as(workers.ion, { requestId, intentId: key, idempotencyKey: key, snapshotSemanticFingerprint }),
      itemReceipts: [{ itemId: items[0]!.itemId, quantityReceived }],
    });
  };
  const before = stockOf('Var hidratat');
  // Kept as a promise and awaited at once, so it holds the fingerprint from before any receipt.
  // Passing it to `confirm` later plays a phone that has not refreshed.
  const first = read();
  await first;
  // 21 of 20 delivered is too many. The refusal does not use up the key, for the next call counts
  // 15 under the same one.
  await expect(confirm('one', 21)).rejects.toMatchObject(refused('receipt_quantity_invalid'));
  const answer = await confirm('one', 15);
  expect(await confirm('one', 15, first)).toEqual(answer);
  // The fingerprint is read afresh here, so it is the used key with another quantity that is
  // refused.
  await expect(confirm('one', 16)).rejects.toMatchObject(refused('stale_receipt'));
  // A new key does not help an old fingerprint, which the receipt of 15 has changed.
  await expect(confirm('two', 20, first)).rejects.toMatchObject(refused('stale_receipt'));
  expect(stockOf('Var hidratat')).toBe(before + 15);
  const isCommitted = async (ofRequest: string) => {
    const question = as(workers.ion, { requestId: ofRequest, idempotencyKey: 'one' });
    return (await client.query<{ committed: boolean }>('materialRequests:getReceiptForSession', question)).committed;
  };
  // The key counts only together with the request it was used for.
  expect([await isCommitted(requestId), await isCommitted('another')]).toEqual([true, false]);

  // 20 is the new total. As 15 were already counted, the stock grows by 5, and with all 20
  // received the request is completed.
  await confirm('two', 20);
  expect(stockOf('Var hidratat')).toBe(before + 20);
  expect((await read()).status).toBe('completed');
});

test('what was declared as used leaves the stock once there is enough of it, and a sender receives nothing', async () => {
  const before = stockOf('Var hidratat');
  // Declares 2.5 sacks more than there are, whatever earlier tests have left. With 20 in stock
  // that is 22500 thousandths, 2500 of them short, and the consumption waits.
  use(before * 1000 + 2500);
  const declared = () => client.query('materialPhone:listMyConsumptionForSession', as(workers.ion, {}));
  expect(await declared()).toMatchObject({ rows: [{ state: 'pending_reconciliation', shortfallMilli: 2500 }] });

  const transferId = backend.controls.sendMaterial({
    ...{ kind: 'transfer', projectId: sites.aviatiei, materialId: 'material_lime', quantity: 3 },
    senderId: workers.vasile,
  });
  const { lineId } = backend.controls.readMaterials().deliveries.find(({ _id }) => _id === transferId)!.lines[0]!;
  // Every call uses the key `a`, so the refused attempts also show that they leave it free for the
  // receipt that succeeds.
  const receive = (workerId: string, quantityReceivedMilli: number, expectedTransferRevision = 1) =>
    client.mutation('materialSiteDeliveries:receiveMaterialTransferForSession', {
      ...as(workerId, { transferId, expectedTransferRevision, intentId: 'a', idempotencyKey: 'a' }),
      lines: [{ lineId, quantityReceivedMilli }],
    });
  await expect(receive(workers.vasile, 3000)).rejects.toMatchObject(refused('receiver_is_sender'));
  await expect(receive(workers.andrei, 3000)).rejects.toMatchObject(refused('Forbidden'));
  await expect(receive(workers.ion, 3001)).rejects.toMatchObject(refused('exceeds_remaining'));
  await expect(receive(workers.ion, 3000, 2)).rejects.toMatchObject(refused('transfer_stale'));
  await receive(workers.ion, 3000);
  // The same call once more, still with revision 1: it is answered as a repeat and adds nothing.
  await receive(workers.ion, 3000);
  // Starting from 20, the transfer makes 23, and the waiting 22.5 are then taken off, which leaves
  // 0.5.
  expect(stockOf('Var hidratat')).toBe(0.5);
  expect(await declared()).toMatchObject({ rows: [{ state: 'applied' }] });
});

test('a transfer is received with all its lines, an order only with those of which something came', async () => {
  const goods = ['Cuie', 'Sfoară'].map((materialName) => ({ materialName, unit: 'buc', quantityMilli: 2000 }));
  const [transfer, order] = (['transfer', 'order'] as const).map((kind) =>
    backend.change((db) =>
      sendDelivery(
        { db, now: Date.now() },
        { companyId: DEMONSTRATION.company, projectId: sites.aviatiei, kind, fromName: 'Depozit', lines: goods },
      ),
    ),
  );
  // The transfer and the order share one key without disturbing each other, because a key is
  // counted per function.
  const ids = { intentId: 'lines', idempotencyKey: 'lines' };
  const lineIds = (delivery: typeof transfer) => delivery!.lines.map(({ lineId }) => lineId);
  const receiveTransfer = (lines: object[]) =>
    client.mutation('materialSiteDeliveries:receiveMaterialTransferForSession', {
      ...as(workers.ion, { ...ids, transferId: transfer!._id, expectedTransferRevision: 1, lines }),
    });
  // The quantities are 0 and 1000. Leaving out the first line is refused although nothing came of
  // it: a transfer's receipt has to name it with its zero.
  const ofTransfer = lineIds(transfer).map((lineId, at) => ({ lineId, quantityReceivedMilli: at * 1000 }));
  await expect(receiveTransfer(ofTransfer.slice(1))).rejects.toMatchObject(refused('receipt_lines_invalid'));
  await receiveTransfer(ofTransfer);

  // Here the quantities are 0 and 1, and the rule is the reverse: the zero line makes the receipt
  // invalid, and without it the receipt is accepted.
  const itemReceipts = lineIds(order).map((itemId, at) => ({ itemId, quantityReceived: at }));
  const snapshotSemanticFingerprint = deliverySnapshotOf(order!);
  const receiveOrder = (items: object[]) =>
    client.mutation('materialSiteDeliveries:receivePurchaseOrderForSession', {
      ...as(workers.ion, { ...ids, orderId: order!._id, snapshotSemanticFingerprint, itemReceipts: items }),
    });
  await expect(receiveOrder(itemReceipts)).rejects.toMatchObject(refused('receipt_lines_invalid'));
  await receiveOrder(itemReceipts.slice(1));
});

test("an order that serves a request is counted at the gate alone, and takes no other order's photo", async () => {
  const requestId = askFor(workers.ion, 'Glet', 10)._id;
  backend.controls.decideMaterialRequest({ requestId, status: 'approved' });
  backend.controls.sendForRequest({ requestId, kind: 'order' });
  // Once an order is on its way for the request, the office can no longer mark the request as
  // delivered.
  expect(() => backend.controls.decideMaterialRequest({ requestId, status: 'delivered' })).toThrow('at the gate');
  type Orders = { orders: { orderId: string; snapshotSemanticFingerprint: string; lines: { itemId: string }[] }[] };
  const { orders } = await client.query<Orders>(
    'materialSiteDeliveries:listSiteDeliveriesForSession',
    as(workers.vasile, {}),
  );
  // The order of the test before is still expected, as not all of it came, so the list may hold
  // more than one; the last is the one just sent.
  const { orderId, snapshotSemanticFingerprint, lines } = orders.at(-1)!;
  // Reports 12 where 10 were ordered, so each call without `acceptOverDelivery` is an unconfirmed
  // over-delivery.
  const receive = (item: object, photo?: string) =>
    client.mutation('materialSiteDeliveries:receivePurchaseOrderForSession', {
      ...as(workers.vasile, { orderId, snapshotSemanticFingerprint, intentId: 'b', idempotencyKey: 'b' }),
      itemReceipts: [{ itemId: lines[0]!.itemId, quantityReceived: 12, ...item }],
      ...(photo && { invoicePhotoStorageId: photo }),
    });
  // The right worker and an image type, so that only the purpose, which names another order, can
  // be the reason for the refusal.
  const other = backend.change(
    (db) =>
      backend.storage.keepFile(db, {
        ...{ workerId: workers.vasile, purpose: 'order:another' },
        ...{ bytes: new Uint8Array(1), contentType: 'image/png' },
      })._id,
  );
  await expect(receive({})).rejects.toMatchObject(refused('over_delivery_unconfirmed'));
  await expect(receive({ acceptOverDelivery: true }, other)).rejects.toMatchObject(
    refused('delivery_note_photo_invalid'),
  );
  const committed = { receipt: { receiptStatus: 'success', committed: 1 } };
  expect(await receive({ acceptOverDelivery: true })).toEqual({ ...committed, idempotentReplay: false });
  expect(await receive({ acceptOverDelivery: true })).toEqual({ ...committed, idempotentReplay: true });
  expect(stockOf('Glet')).toBe(12);
  // All 12 go into the stock, but the request is credited with no more than the 10 it asked for.
  expect(newest()).toMatchObject({ status: 'completed', items: [{ receivedMilli: 10_000 }] });
});

test('a task that waits for its material can go on once that has arrived', () => {
  // Read anew at each call, since the task changes between the checks.
  const task = () => backend.controls.listTasks({ workerId: workers.ion })[0]!;
  const request = { materialName: 'Var', quantity: 1, unit: 'sac', urgency: 'urgent', taskId: task()._id };
  report(workers.ion, 'material_request', request);
  const requestId = newest()._id;
  backend.controls.blockTaskForMaterial({ requestId });
  expect(task()).toMatchObject({ status: 'blocked', blockedByMaterialArrived: false });
  backend.controls.decideMaterialRequest({ requestId, status: 'delivered' });
  // The arrival is only marked: the task stays blocked and does not go on by itself.
  expect(task()).toMatchObject({ status: 'blocked', blockedByMaterialArrived: true });
});
