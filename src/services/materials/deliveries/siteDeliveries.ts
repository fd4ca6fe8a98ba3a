/*
 * Asks the server what is on its way to the worker's site and brings the answer into one shape:
 * transfers, purchase orders and delivered requests. Transfers and orders carry a mark of their
 * version, which a receipt sends back. A delivered request can also be turned into the record that
 * the worker's own requests use.
 */
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import type { MaterialRequestRecord } from '../requestRecord';

export interface SiteTransfer {
  transferId: string;
  /** Goes back with a receipt, which is refused when the transfer has changed since. */
  revision: number;
  projectName?: string;
  sourceName?: string;
  state: string;
  sentByMe: boolean;
  lines: { lineId: string; materialName: string; unit: string; quantityRemainingMilli: number }[];
}

export interface SitePurchaseOrder {
  orderId: string;
  orderNumber: string;
  supplier: string;
  requestNumber?: string;
  projectName?: string;
  expectedAt?: number;
  /** Goes back with a receipt, as a transfer's revision does. */
  snapshotSemanticFingerprint: string;
  /**
   * Quantities are in whole units here, while a transfer's lines hold thousandths. orderLines
   * converts them, so 5.3 becomes 5300.
   */
  lines: { itemId: string; materialName: string; unit: string; quantityOrdered: number; quantityReceived: number }[];
}

export interface SiteDeliveredRequest {
  requestId: string;
  requestNumber: string;
  mine: boolean;
  requestedByName?: string;
  projectName?: string;
  deliveredAt?: number;
  snapshotSemanticFingerprint: string;
  items: {
    itemId: string;
    materialName: string;
    unit: string;
    quantity: number;
    quantityDelivered?: number;
    quantityReceived: number;
  }[];
}

export interface SiteDeliveries {
  transfers: SiteTransfer[];
  orders: SitePurchaseOrder[];
  requests: SiteDeliveredRequest[];
  /** The server cut the list short. */
  partial: boolean;
}

export async function loadSiteDeliveries(session: CapturedSession): Promise<SiteDeliveries> {
  const answer = await callNow<Partial<SiteDeliveries> | null>(
    session,
    'materialSiteDeliveries:listSiteDeliveriesForSession',
    {},
    'query',
  );
  // The answer may be null or lack a list, so each part is read by itself. Only a literal true
  // makes the list partial.
  return {
    transfers: recordsOf(answer?.transfers),
    orders: recordsOf(answer?.orders),
    requests: recordsOf(answer?.requests),
    partial: answer?.partial === true,
  };
}

/** For the confirmation that the history opens too. */
export function siteRequestAsWorkerRequest(request: SiteDeliveredRequest): MaterialRequestRecord {
  // A site request has neither an urgency nor a time of creation. The time of delivery stands in
  // for the latter, or 0 when that is absent too.
  const { requestId, requestNumber, deliveredAt, snapshotSemanticFingerprint, items } = request;
  return {
    _id: requestId,
    requestNumber,
    status: 'delivered',
    urgency: null,
    createdAt: deliveredAt ?? 0,
    deliveredAt,
    itemsComplete: true,
    snapshotSemanticFingerprint,
    items,
  };
}
