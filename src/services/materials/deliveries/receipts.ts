import { crypto } from '#platform/crypto';
import { readCallFailure } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { enteredMilli, orderLines, type ReceiptEntries, transferLines } from './receiptLines';
import type { SitePurchaseOrder, SiteTransfer } from './siteDeliveries';

interface ReceiptIds {
  intentId: string;
  /** The same as the intent's: the server counts one receipt for it, however often it comes. */
  idempotencyKey: string;
}

export interface TransferReceipt extends ReceiptIds {
  transferId: string;
  expectedTransferRevision: number;
  lines: { lineId: string; quantityReceivedMilli: number }[];
  note?: string;
}

export interface GateReceipt extends ReceiptIds {
  orderId: string;
  snapshotSemanticFingerprint: string;
  itemReceipts: { itemId: string; quantityReceived: number; acceptOverDelivery?: true }[];
  notes?: string;
  deliveryNoteNumber?: string;
  invoicePhotoStorageId?: string;
}

export interface GateReceiptAnswer {
  receipt?: {
    receiptStatus?: string;
    committed?: number;
    failed?: number;
    snapshotMismatch?: number;
    reason?: string;
  };
  idempotentReplay?: boolean;
}

export interface Told {
  entries: ReceiptEntries;
  note: string;
  deliveryNoteNumber: string;
  photoStorageId: string | null;
}

export const LONGEST_NOTE = 500;
export const LONGEST_DELIVERY_NOTE_NUMBER = 60;

/** An empty text is left out, never sent. */
const cut = (text: string, length: number) => text.trim().slice(0, length) || undefined;

const idsFor = (intentId: string): ReceiptIds => ({ intentId, idempotencyKey: intentId });

export const newReceiptIntentId = (kind: 'site-transfer-receive' | 'site-order-receive', id: string) =>
  `${kind}:${id}:${phoneTime.now()}:${crypto.random().toString(36).slice(2)}`;

export const transferReceipt = (
  intentId: string,
  transfer: SiteTransfer,
  { entries, note }: Told,
): TransferReceipt => ({
  ...idsFor(intentId),
  transferId: transfer.transferId,
  expectedTransferRevision: transfer.revision,
  lines: transferLines(transfer).map(({ id }) => ({ lineId: id, quantityReceivedMilli: enteredMilli(entries[id])! })),
  ...(cut(note, LONGEST_NOTE) && { note: cut(note, LONGEST_NOTE) }),
});

export function gateReceipt(
  intentId: string,
  order: SitePurchaseOrder,
  { entries, note, deliveryNoteNumber, photoStorageId }: Told,
): GateReceipt {
  const itemReceipts = orderLines(order).flatMap(({ id, leftMilli }) => {
    const milli = enteredMilli(entries[id])!;
    if (milli === 0) return [];
    return {
      itemId: id,
      quantityReceived: milli / 1000,
      ...(milli > leftMilli && { acceptOverDelivery: true as const }),
    };
  });
  const notes = cut(note, LONGEST_NOTE);
  const number = cut(deliveryNoteNumber, LONGEST_DELIVERY_NOTE_NUMBER);
  return {
    ...idsFor(intentId),
    orderId: order.orderId,
    snapshotSemanticFingerprint: order.snapshotSemanticFingerprint,
    itemReceipts,
    ...(notes && { notes }),
    ...(number && { deliveryNoteNumber: number }),
    ...(photoStorageId && { invoicePhotoStorageId: photoStorageId }),
  };
}

export const receiveTransfer = (session: CapturedSession, receipt: TransferReceipt): Promise<unknown> =>
  callNow(session, 'materialSiteDeliveries:receiveMaterialTransferForSession', { ...receipt });

export const receiveOrderAtGate = (session: CapturedSession, receipt: GateReceipt) =>
  callNow<GateReceiptAnswer | null>(session, 'materialSiteDeliveries:receivePurchaseOrderForSession', { ...receipt });

export function gateReceiptAccepted(answer: GateReceiptAnswer | null): boolean {
  const receipt = answer?.receipt;
  if (!isRecord(receipt) || receipt.snapshotMismatch === 1 || receipt.failed === 1) return false;
  const isDone = receipt.receiptStatus === 'success' || receipt.receiptStatus === 'partial';
  return isDone && (receipt.committed === 1 || answer?.idempotentReplay === true);
}

const UNCLEAR = 'Primirea nu a fost confirmată. Încearcă din nou; nu se numără de două ori.';

/** The first row of which the failure holds a piece. */
const textFor = (message: string, rows: readonly (readonly [pieces: readonly string[], text: string])[]) =>
  rows.find(([pieces]) => pieces.some((piece) => message.includes(piece)))?.[1] ?? UNCLEAR;

const NOT_ON_SITE = 'Nu mai ești repartizat pe acest șantier.';

export const receiveErrorText = (message: string): string =>
  textFor(message, [
    [['stale'], 'Altcineva a confirmat între timp. Lista s-a actualizat; verifică ce a mai rămas.'],
    [['receiver_is_sender'], 'Tu ai trimis materialul; primirea o confirmă altcineva de pe șantier.'],
    [['exceeds_remaining'], 'Ai scris mai mult decât a mai rămas de primit.'],
    [['Forbidden'], NOT_ON_SITE],
    [['not_receivable', 'not_found'], 'Transferul nu mai așteaptă primirea.'],
  ]);

/** What the answer holds against the receipt, in the words of a failed call. */
const refusalWords = ({ reason, snapshotMismatch }: NonNullable<GateReceiptAnswer['receipt']>) =>
  `${reason === 'over_delivery_unconfirmed' ? 'over_delivery' : ''} ${snapshotMismatch === 1 ? 'snapshot' : ''}`;

export const gateReceiptErrorText = (answer: GateReceiptAnswer | null, message = ''): string =>
  textFor(`${message} ${refusalWords(answer?.receipt ?? {})}`, [
    [['over_delivery'], 'Pe un rând a venit mai mult decât a rămas. Bifează „A venit mai mult” la rândul acela.'],
    [['stale', 'snapshot'], 'Altcineva a primit între timp. Lista s-a actualizat; verifică ce a mai rămas.'],
    [['not_on_site', 'Forbidden', 'not_assigned'], NOT_ON_SITE],
  ]);

/** The delivery changed after it was listed, so that neither the list nor the intent is worth keeping. */
export const isOutdated = (answer: GateReceiptAnswer | null, message: string) =>
  answer?.receipt?.snapshotMismatch === 1 || message.includes('stale') || message.includes('snapshot');

/**
 * The server did not count the receipt, and says so. After any other failure it may have. Whoever is told what to mend
 * must be able to mend it, whether the server said it with a code or in words alone. Who may receive is looked at first:
 * such a refusal says nothing of an earlier try that may have been counted.
 */
export function isReceiptRefused(
  answer: GateReceiptAnswer | null,
  failure: unknown,
  errorText: string,
  mayBeCounted: boolean,
): boolean {
  const isOfReceipt = errorText !== UNCLEAR && errorText !== NOT_ON_SITE;
  if (isOfReceipt || answer?.receipt?.failed === 1 || answer?.receipt?.committed === 0) return true;
  return !mayBeCounted && (errorText === NOT_ON_SITE || readCallFailure(failure).code !== null);
}
