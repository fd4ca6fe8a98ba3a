/*
 * Lets transfers and purchase orders be handled as one kind of thing: kind tells which record is
 * held, and with it which id, which lines and which list belong to it.
 */
import { orderLines, transferLines } from './receiptLines';
import type { SiteDeliveries, SitePurchaseOrder, SiteTransfer } from './siteDeliveries';

/** What a worker receives on the site. */
export type Delivery = { kind: 'transfer'; record: SiteTransfer } | { kind: 'order'; record: SitePurchaseOrder };

export const idOf = ({ kind, record }: Delivery) => (kind === 'transfer' ? record.transferId : record.orderId);

export const linesOf = ({ kind, record }: Delivery) =>
  kind === 'transfer' ? transferLines(record) : orderLines(record);

/** The same delivery as it was listed since. */
export function listedAgain({ kind, record }: Delivery, { transfers, orders }: SiteDeliveries): Delivery | null {
  // Only the list of the same kind is searched, by id. Null means that the delivery is no longer
  // listed.
  if (kind === 'transfer') {
    const transfer = transfers.find(({ transferId }) => transferId === record.transferId);
    return transfer ? { kind, record: transfer } : null;
  }
  const order = orders.find(({ orderId }) => orderId === record.orderId);
  return order ? { kind, record: order } : null;
}
