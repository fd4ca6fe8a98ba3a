/*
 * Serves the phone's screens about material: a chief lists and decides the requests of his sites,
 * and a worker lists and cancels his own and sees what he declared as used. A decision passes
 * through requestToDecide before the request is changed. Listings carry updatedAt, which the phone
 * sends back as expectedUpdatedAt, so that nobody decides on a request that has changed since it
 * was shown. Lists are cut short for the phone and say so.
 */
import { v } from 'convex/values';
import { type MutationContext, mutation, query, refusal } from '../define';
import { leadsSite, projectsOf } from '../rules/access';
import { openDeliveryFor } from '../rules/materials/deliveries';
import {
  approve,
  changeRequest,
  type MaterialRequest,
  type RequestItem,
  reject,
  requireUnchanged,
} from '../rules/materials/requests';
import { shortfallOf } from '../rules/materials/stock';
import { requireSession } from '../rules/sessions';
import type { Reader } from '../store';

const LINES_LISTED = 5;
const LISTED_A_SITE = 10;
const DECLARATIONS_LISTED = 30;
const DECISION = { sessionToken: v.string(), requestId: v.string(), expectedUpdatedAt: v.number() };

/**
 * Quantities are stored in thousandths: 2500 becomes 2.5. An approved quantity that is not set
 * stays undefined, which differs from an approved 0. With 7 items, 5 are shown and moreLines is 2.
 */
const firstLines = (items: readonly RequestItem[]) => ({
  lines: items.slice(0, LINES_LISTED).map(({ itemId, materialName, unit, quantityMilli, approvedMilli }) => ({
    ...{ itemId, materialName, unit },
    quantity: quantityMilli / 1000,
    quantityApproved: approvedMilli === undefined ? undefined : approvedMilli / 1000,
  })),
  moreLines: Math.max(0, items.length - LINES_LISTED),
});

/** Where the work is, by its names. */
const placeOf = (db: Reader, { projectId, taskId }: { projectId: string; taskId?: string }) => ({
  projectName: db.get('projects', projectId)?.name,
  taskTitle: db.get('tasks', taskId)?.title,
});

export const listRequestsToApproveForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    // A worker who is no chief gets an empty answer rather than an error, so the phone can tell
    // this from a failure.
    if (worker.role !== 'sef_santier') return { kind: 'forbidden', rows: [], partial: false };
    const waiting = projectsOf(db, worker).map(({ _id }) =>
      db.all('materialRequests', ({ projectId, status }) => projectId === _id && status === 'pending'),
    );
    // The limit holds per site, so one site with many requests does not push the others out.
    const rows = waiting.flatMap((ofSite) =>
      ofSite.slice(0, LISTED_A_SITE).map((request) => ({
        requestId: request._id,
        updatedAt: request.updatedAt,
        requesterName: db.get('workers', request.workerId)!.name,
        ...placeOf(db, request),
        urgency: request.urgency,
        ...firstLines(request.items),
        yours: request.workerId === worker._id,
      })),
    );
    // With 12 waiting at a site, 10 are listed and partial is true; with exactly 10 it is false.
    // One overfull site is enough.
    return { kind: 'ready', rows, partial: waiting.some(({ length }) => length > LISTED_A_SITE) };
  },
});

/**
 * Both decisions share these checks. Their order picks the refusal the chief sees: his right to
 * decide comes first, then whose request it is, then its state, and last whether it changed.
 */
function requestToDecide(
  context: MutationContext,
  args: { sessionToken: string; requestId: string; expectedUpdatedAt: number },
): MaterialRequest {
  const { db } = context;
  const { worker } = requireSession(context, args.sessionToken);
  const request = db.get('materialRequests', args.requestId);
  // An unknown request is refused like one of a foreign site, so the answer does not tell whether
  // it exists.
  if (!request || !leadsSite(db, worker, request.projectId)) {
    throw refusal('cannot_approve', 'Only the chief of the site does that');
  }
  // Own requests are listed to the chief all the same, marked as yours, and are refused only here.
  if (request.workerId === worker._id) throw refusal('own_request', 'Nobody approves a request of their own');
  if (request.status !== 'pending') throw refusal('already_decided', 'The request is decided');
  // Comes after the status, so a request that somebody else decided meanwhile is reported as
  // decided and not merely as changed.
  requireUnchanged(request, args.expectedUpdatedAt);
  return request;
}

export const approveRequestForSession = mutation({
  args: DECISION,
  run: (context, args) => {
    approve(context, requestToDecide(context, args));
    return null;
  },
});

export const rejectRequestForSession = mutation({
  args: { ...DECISION, reason: v.string() },
  run: (context, { reason, ...args }) => {
    reject(context, requestToDecide(context, args), reason);
    return null;
  },
});

export const listMyRequestsForSession = query({
  args: { sessionToken: v.string(), limit: v.number(), cursor: v.optional(v.string()) },
  run: (context, { sessionToken, limit, cursor = null }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const own = db.all('materialRequests', ({ workerId }) => workerId === worker._id);
    // The id settles the order of requests created in the same millisecond, so none is skipped or
    // repeated between pages.
    const paged = context.paginate(own, ({ createdAt, _id }) => [createdAt, _id], { numItems: limit, cursor });
    const rows = paged.page.map((request) => {
      const { _id, requestNumber, updatedAt, status, urgency, rejectionReason, cancellationReason } = request;
      // A request can have an open transfer and an open order at once. They are looked up apart
      // and go into different fields.
      const transfer = openDeliveryFor(db, _id, 'transfer');
      const order = openDeliveryFor(db, _id, 'order');
      return {
        ...{ requestId: _id, requestNumber, updatedAt, status, urgency, rejectionReason, cancellationReason },
        taskId: request.taskId ?? null,
        ...placeOf(db, request),
        onTheWay: transfer ? { since: transfer.sentAt, fromName: transfer.fromName } : undefined,
        ordered: order ? [{ supplier: order.fromName, expectedAt: order.expectedAt }] : [],
        ...firstLines(request.items),
        canCancel: status === 'pending',
      };
    });
    // On the last page the cursor is null, so a phone cannot go on from there by mistake.
    return { rows, isDone: paged.isDone, cursor: paged.isDone ? null : paged.continueCursor };
  },
});

export const cancelMyRequestForSession = mutation({
  args: DECISION,
  run: (context, { sessionToken, requestId, expectedUpdatedAt }) => {
    const { worker } = requireSession(context, sessionToken);
    const request = context.db.get('materialRequests', requestId);
    // A missing request has no workerId and is refused here too, so the lines below can rely on
    // it.
    if (request?.workerId !== worker._id) throw refusal('request_not_found', 'The worker has no such request');
    // Matches canCancel in the list: only a pending request can be withdrawn, even by its owner.
    if (request.status !== 'pending') throw refusal('request_not_cancellable', 'The request is decided');
    requireUnchanged(request, expectedUpdatedAt);
    changeRequest(context, request, { status: 'cancelled' });
    return null;
  },
});

export const listMyConsumptionForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    // Reversed before the cut, so the declarations that the store gives last come first and are
    // the ones kept.
    const own = db.all('materialUse', ({ workerId }) => workerId === worker._id).reverse();
    const rows = own.slice(0, DECLARATIONS_LISTED).map((use) => ({
      declarationId: use._id,
      materialName: use.materialName,
      quantityMilli: use.quantityMilli,
      unit: use.unit,
      occurredAt: use.occurredAt,
      taskId: use.taskId ?? null,
      ...placeOf(db, use),
      state: use.state,
      shortfallMilli: shortfallOf(db, use),
      resolutionReason: use.resolutionReason,
    }));
    // True when declarations were cut off: of 31, 30 are sent.
    return { rows, partial: own.length > rows.length };
  },
});
