/*
 * Carries a request for materials from its creation to its completion. After creation, the changes
 * here go through changeRequest, which stamps the request, brings the tasks that wait for it into
 * line and publishes the worker's view. Each item gathers amounts on the way: asked, approved,
 * delivered and received, where a missing one falls back to the one before. receiveRequest books
 * totals and fills the stock, while bookArrival changes the request alone, because takeDelivery
 * adds to the stock itself.
 */
import { refusal } from '../../define';
import type { Tables } from '../../schema';
import { type Document, type Reader, randomId } from '../../store';
import { isOnSite, leadsSite } from '../access';
import { publishSubject } from '../agent/subjects';
import { fingerprintOf } from '../fingerprint';
import { type Changing, changeTask } from '../tasks/task';
import { addToStock, type Goods } from './stock';

export type RequestStatus =
  'pending' | 'approved' | 'preparing' | 'ready' | 'delivered' | 'completed' | 'rejected' | 'cancelled';

export interface RequestItem extends Goods {
  itemId: string;
  /**
   * Amounts are whole thousandths of the unit, so 2.5 is kept as 2500. Until approval
   * approvedMilli may be missing, and until delivery deliveredMilli.
   */
  quantityMilli: number;
  approvedMilli?: number;
  deliveredMilli?: number;
  /** In all, however it came. */
  receivedMilli: number;
}

declare module '../../schema' {
  interface Tables {
    materialRequests: OfWorker & {
      projectId: string;
      taskId?: string;
      requestNumber: string;
      status: RequestStatus;
      urgency: 'normal' | 'urgent' | 'critical';
      notes?: string;
      items: RequestItem[];
      createdAt: number;
      /** Later with every change, so that it names the request as it was seen. */
      updatedAt: number;
      deliveredAt?: number;
      rejectionReason?: string;
      cancellationReason?: string;
    };
  }
}

export type MaterialRequest = Document<'materialRequests'>;
type Worker = Document<'workers'>;

const hasArrived = ({ status }: MaterialRequest) => status === 'delivered' || status === 'completed';
/**
 * A delivered request is not over yet, since its receipt can still be booked.
 */
export const isOver = ({ status }: MaterialRequest) => ['completed', 'rejected', 'cancelled'].includes(status);
/**
 * Only a missing approval falls back to what was asked: with 5000 asked, an approved 0 stays 0.
 */
export const approvedOf = ({ approvedMilli, quantityMilli }: RequestItem) => approvedMilli ?? quantityMilli;
export const snapshotOf = ({ _id, updatedAt }: MaterialRequest) => fingerprintOf([_id, updatedAt]);

/**
 * Turns thousandths back into units for the reader, 2500 into 2.5, and hands the request back so
 * that callers can end with it.
 */
function publish({ db, now }: Changing, request: MaterialRequest): MaterialRequest {
  const { _id, workerId, projectId, requestNumber, status, urgency, rejectionReason } = request;
  const items = request.items.map(({ materialName, quantityMilli, unit }) => ({
    materialName,
    quantity: quantityMilli / 1000,
    unit,
  }));
  const payload = { requestNumber, status, urgency, rejectionReason, items };
  publishSubject(db, { subjectType: 'material_request', subjectId: _id, projectId }, { [workerId]: payload }, now);
  return request;
}

export function createRequest(
  context: Changing,
  {
    items,
    ...request
  }: Pick<
    Tables['materialRequests'],
    'companyId' | 'workerId' | 'projectId' | 'taskId' | 'urgency' | 'notes' | 'createdAt'
  > & { items: readonly (Goods & { quantityMilli: number })[] },
): MaterialRequest {
  const { db, now } = context;
  // Counts the requests of all companies together: with 12 in the store the next is CM-0013. Past
  // 9999 the number just grows longer.
  const requestNumber = `CM-${String(db.all('materialRequests').length + 1).padStart(4, '0')}`;
  return publish(
    context,
    db.insert('materialRequests', {
      ...request,
      requestNumber,
      status: 'pending',
      items: items.map((item) => ({ ...item, itemId: randomId(), receivedMilli: 0 })),
      updatedAt: now,
    }),
  );
}

export function changeRequest(
  context: Changing,
  request: MaterialRequest,
  changes: Partial<Tables['materialRequests']>,
): MaterialRequest {
  const { db, now } = context;
  // Two changes in the same millisecond must still differ: if now and the old stamp are both 1000,
  // the new one is 1001. Otherwise requireUnchanged and snapshotOf would take the older state for
  // the present one.
  const updatedAt = Math.max(now, request.updatedAt + 1);
  const changed = db.patch('materialRequests', request._id, { ...changes, updatedAt });
  // Runs after the patch, because the new status decides whether the material has arrived. Tasks
  // whose flag already agrees are left alone, so an ordinary change of the request does not change
  // them too.
  for (const task of db.all('tasks', (one) => one.blockedByMaterialRequestId === request._id)) {
    if (task.blockedByMaterialArrived !== hasArrived(changed))
      changeTask(context, task, { blockedByMaterialArrived: hasArrived(changed) });
  }
  return publish(context, changed);
}

/** Stops the work on the task that the request is for, until the material arrives. */
export function blockTaskFor(context: Changing, request: MaterialRequest): void {
  // The request must name an existing task, as the assertion checks nothing at run time. The first
  // item alone gives the reason shown for the block.
  const task = context.db.get('tasks', request.taskId)!;
  changeTask(context, task, {
    status: 'blocked',
    blockReason: request.items[0]?.materialName,
    blockedByMaterialRequestId: request._id,
    blockedByMaterialArrived: hasArrived(request),
  });
}

/**
 * Here expected is the updatedAt that the caller last saw. Equality is enough, because
 * changeRequest always raises the stamp.
 */
export function requireUnchanged({ updatedAt }: MaterialRequest, expected: number): void {
  if (updatedAt !== expected) throw refusal('material_request_stale', 'The request has changed');
}

/**
 * An amount approved earlier is kept, and any other item is approved as asked. The present status
 * is not looked at, so callers must know that approval is due.
 */
export const approve = (context: Changing, request: MaterialRequest) =>
  changeRequest(context, request, {
    status: 'approved',
    items: request.items.map((item) => ({ ...item, approvedMilli: approvedOf(item) })),
  });

export function reject(context: Changing, request: MaterialRequest, reason: string): MaterialRequest {
  // Blanks around the reason do not count, so " ok " is refused with its two letters. The refusal
  // comes before any write.
  if (reason.trim().length < 3) throw refusal('reason_required', 'Say why the request is rejected');
  return changeRequest(context, request, { status: 'rejected', rejectionReason: reason.trim() });
}

/**
 * Fixes the delivered amounts, which from now on limit the receipts. Nothing counts as received
 * yet, but tasks that wait for the request learn that the material has arrived.
 */
export const markDelivered = (context: Changing, request: MaterialRequest) =>
  changeRequest(context, request, {
    status: 'delivered',
    deliveredAt: context.now,
    items: request.items.map((item) => ({ ...item, deliveredMilli: approvedOf(item) })),
  });

/** The worker who asked, and the chief of the site. */
export const mayReceive = (db: Reader, worker: Worker, { workerId, projectId }: MaterialRequest) =>
  workerId === worker._id ? isOnSite(db, worker, projectId) : leadsSite(db, worker, projectId);

/** By item, all that has arrived so far: only what was not counted before goes into the stock. */
export function receiveRequest(context: Changing, request: MaterialRequest, totals: ReadonlyMap<string, number>): void {
  // With 2000 received and 5000 delivered, a total of 5000 brings 3000 into the stock, and the
  // same total sent again brings 0. An item without a total stays as it was. All items are checked
  // before the first write, so one bad total leaves both request and stock untouched.
  const arrived = request.items.map((item) => {
    const total = totals.get(item.itemId) ?? item.receivedMilli;
    if (total < item.receivedMilli || total > (item.deliveredMilli ?? approvedOf(item))) {
      throw refusal('receipt_quantity_invalid', 'No less than was received, no more than was delivered');
    }
    return { goods: item, milli: total - item.receivedMilli };
  });
  bookArrival(context, request, (item) => totals.get(item.itemId) ?? item.receivedMilli);
  addToStock(context, request, arrived);
}

/** Without the stock. Complete once nothing more is to come. */
export function bookArrival(
  context: Changing,
  request: MaterialRequest,
  totalOf: (item: RequestItem) => number,
): MaterialRequest {
  const items = request.items.map((item) => ({ ...item, receivedMilli: totalOf(item) }));
  // What was delivered counts before what was approved: with 5000 approved but 4000 delivered,
  // 4000 received is complete. A partial arrival changes the items but neither the status nor
  // deliveredAt.
  const isComplete = items.every((item) => item.receivedMilli >= (item.deliveredMilli ?? approvedOf(item)));
  // A delivery that was marked before keeps its time; otherwise the completing receipt sets it.
  const deliveredAt = request.deliveredAt ?? context.now;
  return changeRequest(context, request, { items, ...(isComplete && { status: 'completed', deliveredAt }) });
}
