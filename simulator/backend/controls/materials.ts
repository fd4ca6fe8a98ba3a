/*
 * Moves material requests through their steps, sends deliveries, corrects quantities and sets
 * declarations of use aside, and reads all of these joined with the names of workers and sites.
 * Each change runs in one store transaction through `change`, which hands the rules the database
 * and the time. Changes that answer a request go through `decide`, which also wakes the phone of
 * the request's worker once the transaction is over. Quantities come in as plain numbers and are
 * kept as whole thousandths.
 */
import { type Delivery, isExpected, openDeliveryFor, sendDelivery } from '../rules/materials/deliveries';
import {
  approve,
  approvedOf,
  blockTaskFor,
  changeRequest,
  type MaterialRequest,
  markDelivered,
  type RequestStatus,
  reject,
} from '../rules/materials/requests';
import type { Changing } from '../rules/tasks/task';
import type { Document } from '../store';
import { wakePhoneOf } from './mobileAgent';
import type { ControlParts } from './parts';

type OfRequest = { requestId: string };
type Kind = Delivery['kind'];

const DAY = 86_400_000;
const FROM = { transfer: 'Depozit Chitila', order: 'Materiale Nord SRL' };
/** The office takes a request from left to right, and may leave steps out. */
const STEPS: readonly RequestStatus[] = ['pending', 'approved', 'preparing', 'ready', 'delivered'];

/**
 * Turns 2.5 into 2500. The test is a negation so that NaN fails along with zero and negative
 * numbers. Rounding removes what binary fractions leave behind: 1.005 * 1000 gives
 * 1004.9999999999999, which becomes 1005.
 */
function milliOf(quantity: number): number {
  if (!(quantity > 0)) throw new Error('Give a quantity');
  return Math.round(quantity * 1000);
}

/** The office's side of materials. */
export function materialControls(parts: ControlParts) {
  const { store, storage, now } = parts;
  // The clock is read once for a change, so that all that the rules date by `context.now` has the
  // same time.
  const change = <T>(run: (context: Changing) => T) => store.transact((db) => run({ db, now: now() }));

  // Loads the request, lets `run` work on it in the same transaction and keeps only the worker's
  // id. What `run` answers is dropped, so callers learn of a refusal only by its error.
  function decide(requestId: string, run: (context: Changing, request: MaterialRequest) => unknown): void {
    const workerId = change((context) => {
      const request = context.db.get('materialRequests', requestId);
      if (!request) throw new Error('There is no such request');
      run(context, request);
      return request.workerId;
    });
    // Stands after the transaction: an error there sends no push, and a phone that pulls at once
    // finds the change.
    wakePhoneOf(parts, workerId);
  }

  return {
    /** Of the whole firm, newest first. */
    readMaterials: () =>
      store.read((db) => {
        // Serves requests and uses alike, since both rows hold the two ids. A name stays undefined
        // when its row is not found.
        const named = <T extends { workerId: string; projectId: string }>(one: T) => ({
          ...one,
          workerName: db.get('workers', one.workerId)?.name,
          siteName: db.get('projects', one.projectId)?.name,
        });
        // Receipts are separate rows that point to their delivery, so they are gathered by
        // `deliveryId`.
        const withReceipts = (delivery: Document<'materialDeliveries'>) => ({
          ...delivery,
          siteName: db.get('projects', delivery.projectId)?.name,
          isExpected: isExpected(delivery),
          receipts: db
            .all('materialReceipts', ({ deliveryId }) => deliveryId === delivery._id)
            .map((receipt) => ({
              ...receipt,
              workerName: db.get('workers', receipt.workerId)?.name,
              photoUrl: receipt.photoStorageId && storage.fileUrl(receipt.photoStorageId),
            })),
        });
        // `map` comes before `reverse` because `reverse` works in place: it turns the new array,
        // not the one the store gave. Catalogue and stock keep the store's order.
        return {
          catalog: db.all('materials'),
          stock: db.all('siteStock').map((one) => ({ ...one, siteName: db.get('projects', one.projectId)?.name })),
          requests: db.all('materialRequests').map(named).reverse(),
          deliveries: db.all('materialDeliveries').map(withReceipts).reverse(),
          uses: db.all('materialUse').map(named).reverse(),
        };
      }).value,

    decideMaterialRequest: ({
      requestId,
      status,
      reason = '',
    }: OfRequest & {
      status: 'approved' | 'rejected' | 'preparing' | 'ready' | 'delivered';
      reason?: string;
    }) =>
      decide(requestId, (context, request) => {
        // Gives -1 for a status outside STEPS, such as 'rejected', and then any decision is
        // refused below.
        const place = STEPS.indexOf(request.status);
        // 'rejected' has no place in STEPS, so it has its own test and is open to pending requests
        // alone. Otherwise the place must rise: from 'approved' (1) to 'ready' (3) passes, to
        // 'approved' again does not.
        const isForward = status === 'rejected' ? request.status === 'pending' : STEPS.indexOf(status) > place;
        if (place < 0 || !isForward) throw new Error(`The request is ${request.status}`);
        if (status === 'rejected') return reject(context, request, reason);
        // A pending request is approved first even when a later step is asked for: pending to
        // 'ready' runs `approve`, then `changeRequest`. The later steps must work on the answer of
        // `approve`, as `request` is still the pending one.
        const approved = request.status === 'pending' ? approve(context, request) : request;
        if (status === 'approved') return approved;
        if (status !== 'delivered') return changeRequest(context, approved, { status });
        // Counted at the gate, and again as delivered, it would stand in the stock twice.
        if (openDeliveryFor(context.db, requestId)) throw new Error('It is on its way, and is received at the gate');
        return markDelivered(context, approved);
      }),
    /** The worker's task waits until the material arrives. */
    blockTaskForMaterial: ({ requestId }: OfRequest) =>
      decide(requestId, (context, request) => {
        if (!request.taskId) throw new Error('The request is for no task');
        blockTaskFor(context, request);
      }),
    /** Sends from the warehouse, or orders from the supplier, what the request still lacks. */
    sendForRequest: ({ requestId, kind }: OfRequest & { kind: Kind }) =>
      decide(requestId, (context, request) => {
        // One open delivery at a time: the lines below subtract only what was received, so a
        // second would send again what is already on its way.
        if (!['approved', 'preparing', 'ready'].includes(request.status) || openDeliveryFor(context.db, requestId)) {
          throw new Error('The request is not approved, or its material is on its way');
        }
        const { companyId, projectId, items } = request;
        // With 5000 approved and 2000 received, the line carries 3000. `requestItemId` ties it to
        // the item that it fills.
        const lines = items.map((item) => ({
          materialId: item.materialId,
          materialName: item.materialName,
          unit: item.unit,
          quantityMilli: approvedOf(item) - item.receivedMilli,
          requestItemId: item.itemId,
        }));
        // An order is expected a day from now; a transfer gets no expected time.
        const expectedAt = kind === 'order' ? context.now + DAY : undefined;
        sendDelivery(context, { companyId, projectId, requestId, kind, fromName: FROM[kind], expectedAt, lines });
      }),
    /** Answers its id. A worker who sends a transfer does not receive it. */
    sendMaterial: ({
      kind,
      projectId,
      materialId,
      quantity,
      senderId,
    }: {
      kind: Kind;
      projectId: string;
      materialId: string;
      quantity: number;
      senderId?: string;
    }): string =>
      change((context) => {
        // Both ids are looked up before anything is sent, and the company, name and unit are taken
        // from the material.
        const material = context.db.get('materials', materialId);
        if (!material || !context.db.get('projects', projectId)) throw new Error('There is no such material or site');
        const { companyId, name: materialName, unit } = material;
        const lines = [{ materialId, materialName, unit, quantityMilli: milliOf(quantity) }];
        return sendDelivery(context, { companyId, projectId, kind, fromName: FROM[kind], senderId, lines })._id;
      }),
    /** Of the first line of a request, a transfer or an order, which a phone may have open just then. */
    changeMaterialQuantity: ({ id, quantity }: { id: string; quantity: number }) =>
      change((context) => {
        const { db } = context;
        const milli = milliOf(quantity);
        // The id may belong to either table, so both are tried, and a delivery goes before a
        // request.
        const delivery = db.get('materialDeliveries', id);
        const request = db.get('materialRequests', id);
        const [first] = delivery?.lines ?? request?.items ?? [];
        // An unknown id or an empty list ends here too. With 2000 received, a quantity of 1.5
        // (1500) is refused and 2 is accepted.
        if (!first || milli < first.receivedMilli) throw new Error('More than that has been received');
        if (delivery) {
          const lines = delivery.lines.map((line, at) => (at === 0 ? { ...line, quantityMilli: milli } : line));
          // A delivery is patched directly, so its revision is raised here; a request is left to
          // `changeRequest`.
          db.patch('materialDeliveries', id, { lines, revision: delivery.revision + 1 });
        } else if (request) {
          // Once delivered, a request is corrected in what was delivered; before that, in what was
          // approved.
          const changed = request.status === 'delivered' ? { deliveredMilli: milli } : { approvedMilli: milli };
          const items = request.items.map((item, at) => (at === 0 ? { ...item, ...changed } : item));
          changeRequest(context, request, { items });
        }
      }),
    setMaterialUseAside: ({ declarationId, reason }: { declarationId: string; reason: string }) =>
      change(({ db }) => {
        // An unknown id yields undefined, which differs from the awaited state and so is refused
        // as well.
        if (db.get('materialUse', declarationId)?.state !== 'pending_reconciliation') {
          throw new Error('There is no such waiting declaration');
        }
        // A blank reason is stored as undefined, not as an empty text.
        db.patch('materialUse', declarationId, { state: 'set_aside', resolutionReason: reason.trim() || undefined });
      }),
  };
}
