/*
 * Lists materials and a worker's own requests for them, and counts what the worker says has
 * arrived of a delivered request. Stored quantities are whole thousandths; `asRecord` turns them
 * into units and adds a fingerprint of the request. The phone sends that fingerprint back with its
 * receipt, and the receipt is refused if the request has changed in between. Receipts go through
 * `receiveOnce` under a key, so a phone that lost the answer can repeat the call, or ask by the
 * same key whether it was counted.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { mutation, type QueryContext, query, refusal } from '../define';
import { isOnSite } from '../rules/access';
import { type CountedReceipt, receiveOnce } from '../rules/materials/deliveries';
import { isOver, type MaterialRequest, mayReceive, receiveRequest, snapshotOf } from '../rules/materials/requests';
import { milliOf } from '../rules/materials/stock';
import { isStillTold } from '../rules/news';
import { requireSession, signedInOrNull } from '../rules/sessions';

const LONGEST_CATALOG_ANSWER = 25;
const MOST_ITEMS = 100;
/**
 * The name under which receipts are counted and later looked up. If the two uses differed,
 * `getReceiptForSession` would find none of them.
 */
const RECEIPTS = 'confirmMaterialReceipt';
const OF_REQUEST = { sessionToken: v.string(), requestId: v.string() };

/**
 * An undefined quantity stays undefined, so that "nothing stated" is not read as zero: 2500 gives
 * 2.5, and 0 gives 0.
 */
const units = (milli: number | undefined) => (milli === undefined ? undefined : milli / 1000);

/**
 * Of 101 items the first 100 are returned and `itemsComplete` is false. The fingerprint is taken
 * from the whole request and not from the shortened list, because a receipt is compared with the
 * whole request too.
 */
function asRecord(request: MaterialRequest) {
  const { _id, requestNumber, status, urgency, createdAt, deliveredAt, items } = request;
  return {
    ...{ _id, requestNumber, status, urgency, createdAt, deliveredAt },
    items: items.slice(0, MOST_ITEMS).map(({ itemId, materialName, unit, ...item }) => ({
      ...{ itemId, materialName, unit },
      quantity: item.quantityMilli / 1000,
      quantityDelivered: units(item.deliveredMilli),
      quantityReceived: units(item.receivedMilli),
    })),
    itemsComplete: items.length <= MOST_ITEMS,
    snapshotSemanticFingerprint: snapshotOf(request),
  };
}

/** The history speaks of a session's end in words of its own. */
function historyOf(context: QueryContext, sessionToken: string) {
  const signedIn = signedInOrNull(context, sessionToken);
  if (!signedIn) throw refusal('material_history_session_required', 'Worker session is invalid');
  return signedIn.worker;
}

export const listMaterialCatalogForSession = query({
  args: { sessionToken: v.string(), search: v.optional(v.string()) },
  run: (context, { sessionToken, search = '' }) => {
    const { worker } = requireSession(context, sessionToken);
    // The cut comes after the sort, so a search with many hits gives the first 25 names in
    // Romanian alphabetical order and not 25 arbitrary ones.
    return context.db
      .all('materials', ({ companyId }) => companyId === worker.companyId)
      .filter(({ name }) => matchesWorkerSearch(search, [name]))
      .sort((a, b) => a.name.localeCompare(b.name, 'ro'))
      .slice(0, LONGEST_CATALOG_ANSWER)
      .map(({ _id, name, unit }) => ({ materialId: _id, name, unit }));
  },
});

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    // Open requests are listed whatever their age, while one that is over stays only as long as
    // its last change still counts as news.
    return context.db
      .all('materialRequests', (request) => request.workerId === worker._id)
      .filter((request) => !isOver(request) || isStillTold(request.updatedAt, context.now))
      .map(asRecord);
  },
});

export const listForSessionPage = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) => {
    const { db } = context;
    const worker = historyOf(context, sessionToken);
    // Unlike `listForSession`, this leaves out requests for sites the worker is no longer on, and
    // keeps finished ones however old they are. The `_id` in the sort key settles the order of two
    // requests created in the same millisecond.
    const own = db.all('materialRequests', (one) => one.workerId === worker._id && isOnSite(db, worker, one.projectId));
    const page = context.paginate(own, ({ createdAt, _id }) => [createdAt, _id], paginationOpts);
    return { ...page, page: page.page.map(asRecord) };
  },
});

export const getRequestForSession = query({
  args: OF_REQUEST,
  run: (context, { sessionToken, requestId }) => {
    const worker = historyOf(context, sessionToken);
    const request = context.db.get('materialRequests', requestId);
    // An unknown id and a request out of the worker's reach get the same refusal, so the answer
    // does not tell which of them it was.
    if (!request || !mayReceive(context.db, worker, request)) {
      throw refusal('material_history_no_access', 'The worker has no such request');
    }
    return asRecord(request);
  },
});

/** Whether a receipt was counted whose answer the phone has not heard. */
export const getReceiptForSession = query({
  args: { ...OF_REQUEST, idempotencyKey: v.string() },
  run: (context, { sessionToken, requestId, idempotencyKey }) => {
    const { worker } = requireSession(context, sessionToken);
    const given = context.db.first(
      'givenAnswers',
      (one) => one.functionName === RECEIPTS && one.key === idempotencyKey && one.workerId === worker._id,
    );
    // The key must have been used for this very request. If it counted a receipt of another one,
    // or was not used at all, the answer is `not_found`.
    const committed = (given?.value as CountedReceipt | undefined)?.of === requestId;
    return { committed, receiptStatus: committed ? 'success' : 'not_found' };
  },
});

export const confirmReceiptForSession = mutation({
  args: {
    ...OF_REQUEST,
    intentId: v.string(),
    idempotencyKey: v.string(),
    snapshotSemanticFingerprint: v.string(),
    itemReceipts: v.array(v.object({ itemId: v.string(), quantityReceived: v.number() })),
  },
  run: (context, { sessionToken, requestId, idempotencyKey: key, snapshotSemanticFingerprint, itemReceipts }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    // Naming an item twice leaves one entry in the map; the size check below relies on that to
    // notice it.
    const totals = new Map(
      itemReceipts.map((one) => [one.itemId, milliOf(one.quantityReceived, 'receipt_quantity_invalid')]),
    );
    const call = { functionName: RECEIPTS, key, workerId: worker._id };
    return receiveOnce(db, call, { of: requestId, quantities: [...totals] }, () => {
      const request = db.get('materialRequests', requestId);
      if (!request || !mayReceive(db, worker, request)) throw refusal('not_on_site', 'The worker has no such request');
      // Both checks run inside the callback, so a repeated call gets its first answer even though
      // the receipt itself has changed the fingerprint.
      if (request.status !== 'delivered' || snapshotOf(request) !== snapshotSemanticFingerprint) {
        throw refusal('stale_receipt', 'The delivery has changed');
      }
      const isWhole = request.items.every(({ itemId }) => totals.has(itemId));
      // For a request with items a and b, a receipt of a alone is not whole, a, a, b makes two
      // totals out of three receipts, and a, b, c makes three totals for two items. Each of these
      // is refused.
      if (!isWhole || totals.size !== itemReceipts.length || totals.size !== request.items.length) {
        throw refusal('receipt_items_invalid', 'A receipt names every item once');
      }
      // The quantities are totals so far, not additions: 15 and later 20 mean that 20 have come.
      receiveRequest(context, request, totals);
      return { receipt: { receiptStatus: 'success' }, result: { success: true } };
    }).answer;
  },
});

/** It carries no session, and a name alone proves nothing. */
export const createQuickRequest = mutation({
  args: {
    projectId: v.string(),
    requestedByName: v.string(),
    materialName: v.string(),
    quantity: v.number(),
    unit: v.string(),
    urgency: v.union(v.literal('normal'), v.literal('urgent'), v.literal('critical')),
    notes: v.optional(v.string()),
  },
  run: () => {
    throw refusal('unauthenticated', 'A request needs a session');
  },
});
