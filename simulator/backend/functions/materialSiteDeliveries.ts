/*
 * Shows a worker the transfers, purchase orders and delivered requests that can be received on the
 * worker's sites, and counts transfers and orders as they arrive. Each receipt carries what the
 * phone last saw, a revision for a transfer or a fingerprint for an order, and is refused if that
 * is out of date. Both receiving mutations check the delivery inside the callback of `receiveOnce`
 * and then hand the lines to `takeDelivery`, so that a repeated key is answered without counting
 * again. A photo of a delivery note is uploaded first, through a URL bound to the worker and the
 * order, and then named in the order's receipt.
 */
import { v } from 'convex/values';
import { type MutationContext, mutation, query, refusal } from '../define';
import { isOnSite, projectsOf } from '../rules/access';
import { ownerOf } from '../rules/agent/access';
import {
  type Delivery,
  deliverySnapshotOf,
  isExpected,
  leftOf,
  receiveOnce,
  takeDelivery,
} from '../rules/materials/deliveries';
import { mayReceive, snapshotOf } from '../rules/materials/requests';
import { milliOf } from '../rules/materials/stock';
import { requireSession } from '../rules/sessions';
import type { Document, Reader } from '../store';

/**
 * Applies to each of the three lists by itself: 31 orders give 30 of them and set `partial`,
 * however few transfers there are.
 */
const MOST_LISTED = 30;
const RECEIPT = { sessionToken: v.string(), intentId: v.string(), idempotencyKey: v.string() };

const nameOfSite = (db: Reader, projectId: string) => db.get('projects', projectId)?.name;

export const listSiteDeliveriesForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const sites = projectsOf(db, worker).map(({ _id }) => _id);
    const expected = db.all('materialDeliveries', (one) => sites.includes(one.projectId) && isExpected(one));
    const transfers = expected.filter(({ kind }) => kind === 'transfer');
    const orders = expected.filter(({ kind }) => kind === 'order');
    // These include requests made by others, as far as the worker may receive them; `mine` tells
    // them apart.
    const requests = db.all('materialRequests', (one) => one.status === 'delivered' && mayReceive(db, worker, one));
    // Transfers state what remains in thousandths, because their receipt is sent in thousandths.
    // Orders and requests state units, as their receipts do. A transfer counts as partially
    // received as soon as one line has anything received.
    return {
      transfers: transfers.slice(0, MOST_LISTED).map((transfer) => ({
        transferId: transfer._id,
        revision: transfer.revision,
        projectName: nameOfSite(db, transfer.projectId),
        sourceName: transfer.fromName,
        state: transfer.lines.some(({ receivedMilli }) => receivedMilli > 0) ? 'partially_received' : 'in_transit',
        sentByMe: transfer.senderId === worker._id,
        lines: transfer.lines.map((line) => ({
          lineId: line.lineId,
          materialName: line.materialName,
          unit: line.unit,
          quantityRemainingMilli: leftOf(line),
        })),
      })),
      orders: orders.slice(0, MOST_LISTED).map((order) => ({
        orderId: order._id,
        orderNumber: order.number,
        supplier: order.fromName,
        requestNumber: db.get('materialRequests', order.requestId)?.requestNumber,
        projectName: nameOfSite(db, order.projectId),
        expectedAt: order.expectedAt,
        snapshotSemanticFingerprint: deliverySnapshotOf(order),
        lines: order.lines.map((line) => ({
          itemId: line.lineId,
          materialName: line.materialName,
          unit: line.unit,
          quantityOrdered: line.quantityMilli / 1000,
          quantityReceived: line.receivedMilli / 1000,
        })),
      })),
      requests: requests.slice(0, MOST_LISTED).map((request) => ({
        requestId: request._id,
        requestNumber: request.requestNumber,
        mine: request.workerId === worker._id,
        requestedByName: db.get('workers', request.workerId)?.name,
        projectName: nameOfSite(db, request.projectId),
        deliveredAt: request.deliveredAt,
        snapshotSemanticFingerprint: snapshotOf(request),
        items: request.items.map((item) => ({
          itemId: item.itemId,
          materialName: item.materialName,
          unit: item.unit,
          quantity: item.quantityMilli / 1000,
          quantityDelivered: item.deliveredMilli === undefined ? undefined : item.deliveredMilli / 1000,
          quantityReceived: item.receivedMilli / 1000,
        })),
      })),
      partial: [transfers, orders, requests].some(({ length }) => length > MOST_LISTED),
    };
  },
});

/**
 * A missing delivery has no kind, so it fails the first check together with one of the wrong kind,
 * and an order's id cannot be used to receive a transfer. The site is checked only once the
 * delivery is known to exist.
 */
function deliveryOnSite(db: Reader, worker: Document<'workers'>, id: string, kind: Delivery['kind']): Delivery {
  const delivery = db.get('materialDeliveries', id);
  if (delivery?.kind !== kind) throw refusal('delivery_not_found', 'There is no such delivery');
  if (!isOnSite(db, worker, delivery.projectId)) throw refusal('Forbidden', 'The worker is not assigned to the site');
  return delivery;
}

export const receiveMaterialTransferForSession = mutation({
  args: {
    ...RECEIPT,
    transferId: v.string(),
    expectedTransferRevision: v.number(),
    lines: v.array(v.object({ lineId: v.string(), quantityReceivedMilli: v.number() })),
    note: v.optional(v.string()),
  },
  run: (context, { sessionToken, transferId, expectedTransferRevision, idempotencyKey: key, ...receipt }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const call = { functionName: 'receiveMaterialTransfer', key, workerId: worker._id };
    // The same list is compared for a repeated key and then counted, so the two cannot differ.
    const lines = receipt.lines.map(({ lineId, quantityReceivedMilli: quantityMilli }) => ({ lineId, quantityMilli }));
    // The checks sit in the callback because the first receipt makes them outdated: once 3000 of
    // 3000 have been taken nothing is left, and repeating the same call would otherwise end in
    // `exceeds_remaining`.
    receiveOnce(db, call, { of: transferId, quantities: lines }, () => {
      const transfer = deliveryOnSite(db, worker, transferId, 'transfer');
      if (transfer.senderId === worker._id) throw refusal('receiver_is_sender', 'Its sender does not receive it');
      if (transfer.revision !== expectedTransferRevision) throw refusal('transfer_stale', 'The transfer has changed');
      for (const { lineId, quantityMilli } of lines) {
        // The phone sends thousandths directly, so `milliOf` is not involved and fractions must be
        // refused here. Zero is allowed, for a line of which nothing came.
        if (!Number.isSafeInteger(quantityMilli) || quantityMilli < 0) {
          throw refusal('receipt_quantity_invalid', 'Whole thousandths, and never less than none');
        }
        const line = transfer.lines.find((one) => one.lineId === lineId);
        // With 3000 left, 3000 passes and 3001 is refused. A line id that the transfer does not
        // have passes this check and goes on to `takeDelivery`.
        if (line && quantityMilli > leftOf(line)) throw refusal('exceeds_remaining', 'More than is on its way');
      }
      takeDelivery(context, transfer, { ...ownerOf(worker), deliveryId: transferId, lines, notes: receipt.note });
      return null;
    });
    return null;
  },
});

/**
 * Consent to an over-delivery is given for each item, so agreeing to one surplus does not cover
 * another.
 */
const ITEM = { itemId: v.string(), quantityReceived: v.number(), acceptOverDelivery: v.optional(v.boolean()) };

/** The photo of another order, or of another worker, proves nothing here. */
function requireOwnPhoto({ db }: MutationContext, workerId: string, orderId: string, storageId: string | undefined) {
  const file = db.get('storedFiles', storageId);
  const isOwn = file?.workerId === workerId && file.purpose === `order:${orderId}`;
  // A receipt may come without a photo, but an id that is given must lead to an image that this
  // worker uploaded for this order. An id without a file leaves `isOwn` false and is refused; that
  // also keeps `contentType` from being read off a missing file.
  if (storageId !== undefined && !(isOwn && file.contentType.startsWith('image/'))) {
    throw refusal('delivery_note_photo_invalid', 'That is no photo of this delivery');
  }
}

export const receivePurchaseOrderForSession = mutation({
  args: {
    ...RECEIPT,
    orderId: v.string(),
    snapshotSemanticFingerprint: v.string(),
    itemReceipts: v.array(v.object(ITEM)),
    notes: v.optional(v.string()),
    deliveryNoteNumber: v.optional(v.string()),
    invoicePhotoStorageId: v.optional(v.string()),
  },
  run: (context, { sessionToken, orderId, idempotencyKey: key, snapshotSemanticFingerprint, ...receipt }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const { notes, deliveryNoteNumber, invoicePhotoStorageId: photoStorageId, itemReceipts } = receipt;
    // Keeps the order of `itemReceipts`, since the over-delivery check below finds the quantity of
    // a receipt by its position. Units become thousandths here: 12 is counted as 12000.
    const lines = itemReceipts.map(({ itemId, quantityReceived }) => ({
      lineId: itemId,
      quantityMilli: milliOf(quantityReceived, 'receipt_quantity_invalid'),
    }));
    const call = { functionName: 'receivePurchaseOrder', key, workerId: worker._id };
    const { answer, isReplay } = receiveOnce(db, call, { of: orderId, quantities: lines }, () => {
      const order = deliveryOnSite(db, worker, orderId, 'order');
      if (deliverySnapshotOf(order) !== snapshotSemanticFingerprint) {
        throw refusal('order_snapshot_stale', 'The order has changed');
      }
      // With 10 left on a line, 12 needs `acceptOverDelivery`, because 12000 is more than 10000.
      // An item that is not on the order is not judged here and reaches `takeDelivery`.
      const isOver = itemReceipts.some(({ itemId, acceptOverDelivery }, at) => {
        const line = order.lines.find(({ lineId }) => lineId === itemId);
        return line && !acceptOverDelivery && lines[at]!.quantityMilli > leftOf(line);
      });
      if (isOver) throw refusal('over_delivery_unconfirmed', 'More came than was ordered: say so');
      // Comes before `takeDelivery`, so a refused photo ends the call before anything is counted.
      requireOwnPhoto(context, worker._id, orderId, photoStorageId);
      const told = { notes, deliveryNoteNumber, photoStorageId };
      const left = takeDelivery(context, order, { ...ownerOf(worker), deliveryId: orderId, lines, ...told });
      // Judged by the delivery as it stands after this receipt: if something is still expected,
      // the receipt was partial.
      return { receiptStatus: isExpected(left) ? 'partial' : 'success', committed: 1 };
    });
    // A replay returns the answer of the first call and differs only in this flag.
    return { receipt: answer, idempotentReplay: isReplay };
  },
});

export const generateGateReceiptPhotoUploadUrlForSession = mutation({
  args: { sessionToken: v.string(), orderId: v.string() },
  run: (context, { sessionToken, orderId }) => {
    const { worker } = requireSession(context, sessionToken);
    // Called for its refusals alone: no upload URL is given for something that is not an order, or
    // for a site the worker is not on.
    deliveryOnSite(context.db, worker, orderId, 'order');
    // The purpose must be spelled as in `requireOwnPhoto`, or no uploaded photo would be accepted
    // with its order.
    return context.storage.uploadUrl({ workerId: worker._id, purpose: `order:${orderId}` });
  },
});
