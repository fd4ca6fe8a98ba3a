import { type MutationContext, refusal } from '../../define';
import type { Tables } from '../../schema';
import { type Document, type Reader, randomId } from '../../store';
import { fingerprintOf } from '../fingerprint';
import { answerOnce } from '../givenAnswers';
import { approvedOf, bookArrival } from './requests';
import { addToStock, type Goods } from './stock';

export interface DeliveryLine extends Goods {
  lineId: string;
  quantityMilli: number;
  receivedMilli: number;
  /** The item of a request that it serves. */
  requestItemId?: string;
}

declare module '../../schema' {
  interface Tables {
    /** What comes to a site: a transfer from one of the firm's own places, or a supplier's order. */
    materialDeliveries: {
      companyId: string;
      projectId: string;
      kind: 'transfer' | 'order';
      number: string;
      /** The warehouse or the supplier. */
      fromName: string;
      /** Who sent a transfer, when it was no one of the office. */
      senderId?: string;
      requestId?: string;
      sentAt: number;
      expectedAt?: number;
      revision: number;
      lines: DeliveryLine[];
    };
    materialReceipts: OfWorker & {
      deliveryId: string;
      lines: { lineId: string; quantityMilli: number }[];
      notes?: string;
      deliveryNoteNumber?: string;
      photoStorageId?: string;
    };
  }
}

export type Delivery = Document<'materialDeliveries'>;

export const leftOf = ({ quantityMilli, receivedMilli }: DeliveryLine) => Math.max(0, quantityMilli - receivedMilli);
export const isExpected = ({ lines }: Delivery) => lines.some((line) => leftOf(line) > 0);
export const deliverySnapshotOf = ({ _id, revision }: Delivery) => fingerprintOf([_id, revision]);
export const openDeliveryFor = (db: Reader, requestId: string, kind?: Delivery['kind']) =>
  db.first(
    'materialDeliveries',
    (one) => one.requestId === requestId && isExpected(one) && (!kind || one.kind === kind),
  );

type NewDelivery = Omit<Tables['materialDeliveries'], 'number' | 'revision' | 'sentAt' | 'lines'> & {
  lines: readonly (Goods & { quantityMilli: number; requestItemId?: string })[];
};

export function sendDelivery({ db, now }: MutationContext, delivery: NewDelivery): Delivery {
  const ofKind = db.all('materialDeliveries', ({ kind }) => kind === delivery.kind).length + 1;
  return db.insert('materialDeliveries', {
    ...delivery,
    number: `${delivery.kind === 'order' ? 'CMD' : 'TR'}-${String(ofKind).padStart(4, '0')}`,
    sentAt: now,
    revision: 1,
    lines: delivery.lines.map((line) => ({ ...line, lineId: randomId(), receivedMilli: 0 })),
  });
}

export interface CountedReceipt<T = unknown> {
  /** The id of what was received. */
  of: string;
  content: string;
  answer: T;
}

/**
 * Counts one receipt for a worker's key. Its repeat gets the first answer, whatever has changed since. A key that comes
 * back with other quantities is another receipt, and must not be told that it was counted.
 */
export function receiveOnce<T>(
  db: MutationContext['db'],
  call: { functionName: string; key: string; workerId: string },
  { of, quantities }: { of: string; quantities: unknown },
  run: () => T,
): { answer: T; isReplay: boolean } {
  const content = fingerprintOf([of, quantities]);
  let isReplay = true;
  const given = answerOnce(db, call, () => {
    isReplay = false;
    return { of, content, answer: run() };
  }) as CountedReceipt<T>;
  if (given.content !== content) throw refusal('stale_receipt', 'This receipt was counted with other quantities');
  return { answer: given.answer, isReplay };
}

/** Puts what arrived into the site's stock, and onto the request that asked for it. */
export function takeDelivery(
  context: MutationContext,
  delivery: Delivery,
  receipt: Tables['materialReceipts'],
): Delivery {
  const { db } = context;
  const amounts = new Map(receipt.lines.map(({ lineId, quantityMilli }) => [lineId, quantityMilli]));
  const isKnown = receipt.lines.every(({ lineId }) => delivery.lines.some((line) => line.lineId === lineId));
  const arrivedLines = [...amounts.values()].filter((milli) => milli > 0).length;
  const isWhole = amounts.size === (delivery.kind === 'transfer' ? delivery.lines.length : arrivedLines);
  if (!isKnown || !isWhole || amounts.size !== receipt.lines.length || arrivedLines === 0) {
    const text = 'A receipt names each line of a transfer once, and of an order each of which something came';
    throw refusal('receipt_lines_invalid', text);
  }
  const arrived = delivery.lines.map((goods) => ({ goods, milli: amounts.get(goods.lineId) ?? 0 }));
  db.insert('materialReceipts', receipt);

  const request = db.get('materialRequests', delivery.requestId);
  if (request) {
    const toItem = new Map(arrived.map(({ goods, milli }) => [goods.requestItemId, milli]));
    // What was not asked for goes into the stock alone.
    bookArrival(context, request, (item) =>
      Math.max(item.receivedMilli, Math.min(approvedOf(item), item.receivedMilli + (toItem.get(item.itemId) ?? 0))),
    );
  }
  addToStock(context, delivery, arrived);
  return db.patch('materialDeliveries', delivery._id, {
    revision: delivery.revision + 1,
    lines: arrived.map(({ goods, milli }) => ({ ...goods, receivedMilli: goods.receivedMilli + milli })),
  });
}
