import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { failureCode } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { type CompleteSessionOwner, isSameOwner } from '@/store/authStore';
import type { CompleteSession } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { formatQuantityMilli, parsePositiveQuantity } from '@/utils/quantity';
import { phoneTime } from '@/utils/time';
import { toMilli } from './deliveries/receiptLines';
import type { MaterialRequestItem, MaterialRequestRecord } from './requestRecord';

/** What the worker confirmed, kept until the server is known to have it: each receipt is to count once. */
export interface MaterialReceiptIntent extends CompleteSessionOwner {
  requestId: string;
  intentId: string;
  /** Of the delivery as the worker saw it. */
  fingerprint: string;
  itemReceipts: { itemId: string; quantityReceived: number }[];
}

/** By item, as typed. */
export type EnteredQuantities = Readonly<Record<string, string>>;

interface ReceiptCall {
  session: CompleteSession;
  request: MaterialRequestRecord;
}

export const RECEIPT_UNREADABLE = 'Confirmarea salvată nu a putut fi citită. Reîncearcă fără a crea o comandă nouă.';

const STALE = 'stale_receipt';

const keyOf = ({ companyId, workerId }: CompleteSessionOwner, requestId: string) =>
  `@material_receipt_pending_v1:${companyId}:${workerId}:${requestId}`;

const deliveredOf = ({ quantityDelivered, quantity }: MaterialRequestItem) => quantityDelivered ?? quantity;

/** As people write it. */
export const deliveredQuantity = (item: MaterialRequestItem) => formatQuantityMilli(toMilli(deliveredOf(item)));

/** Zero is a quantity here: nothing of an item may have come. */
function enteredQuantity(text = ''): number | null {
  return text.trim() === '0' ? 0 : parsePositiveQuantity(text);
}

/** What was delivered, unless a confirmation is under way. */
export function quantitiesToStartWith(
  { items }: MaterialRequestRecord,
  intent: MaterialReceiptIntent | null,
): EnteredQuantities {
  const confirmed = new Map(intent?.itemReceipts.map((item) => [item.itemId, item.quantityReceived]));
  return Object.fromEntries(
    items.map((item) => [item.itemId, formatQuantityMilli(toMilli(confirmed.get(item.itemId) ?? deliveredOf(item)))]),
  );
}

/** No more than was delivered, and no less than was confirmed before. */
export function canBeReceived({ items }: MaterialRequestRecord, entered: EnteredQuantities): boolean {
  return (
    items.length > 0 &&
    items.every((item) => {
      const quantity = enteredQuantity(entered[item.itemId]);
      if (!item.itemId || quantity === null) return false;
      return (
        toMilli(quantity) >= toMilli(item.quantityReceived ?? 0) && toMilli(quantity) <= toMilli(deliveredOf(item))
      );
    })
  );
}

/** Rejects for what cannot be read, and for what is not this worker's or not of this request. */
export async function readReceiptIntent(
  owner: CompleteSessionOwner,
  requestId: string,
): Promise<MaterialReceiptIntent | null> {
  const text = await keyValue.getItem(keyOf(owner, requestId));
  if (text === null) return null;
  const intent = JSON.parse(text) as MaterialReceiptIntent;
  if (!isRecord(intent) || !isSameOwner(intent, owner) || intent.requestId !== requestId) throw new Error(STALE);
  return intent;
}

async function keepNewIntent({ session, request }: ReceiptCall, entered: EnteredQuantities) {
  const itemReceipts = request.items.map(({ itemId }) => ({
    itemId,
    quantityReceived: enteredQuantity(entered[itemId]) ?? 0,
  }));
  if (itemReceipts.some(({ itemId }) => !itemId)) throw new Error('missing_items');
  const intent: MaterialReceiptIntent = {
    companyId: session.companyId,
    workerId: session.workerId,
    requestId: request._id,
    intentId: `worker-material-receipt:${phoneTime.now()}:${crypto.random().toString(36).slice(2)}`,
    fingerprint: request.snapshotSemanticFingerprint,
    itemReceipts,
  };
  await keyValue.setItem(keyOf(session, request._id), JSON.stringify(intent));
  return intent;
}

async function lookUp({ session }: ReceiptCall, { requestId, intentId }: MaterialReceiptIntent) {
  const answer = await callNow<{ committed?: unknown; receiptStatus?: string } | null>(
    session,
    'materialRequests:getReceiptForSession',
    { requestId, idempotencyKey: intentId },
    'query',
  );
  const isCommitted = !!answer?.committed;
  return { isCommitted, isCounted: isCommitted && answer?.receiptStatus === 'success' };
}

async function send(
  { session }: ReceiptCall,
  { requestId, intentId, fingerprint, itemReceipts }: MaterialReceiptIntent,
) {
  const answer = await callNow<{ receipt?: { receiptStatus?: string }; result?: { success?: boolean } } | null>(
    session,
    'materialRequests:confirmReceiptForSession',
    {
      requestId,
      intentId,
      idempotencyKey: intentId,
      snapshotSemanticFingerprint: fingerprint,
      itemReceipts,
    },
  );
  const receiptStatus = answer?.receipt?.receiptStatus;
  if (receiptStatus !== 'success' || !answer?.result?.success) throw new Error(receiptStatus ?? 'receipt_missing');
}

export const isStaleReceipt = (error: unknown) => failureCode(error).includes('stale');

/**
 * Has the server count what was received, once. What was begun earlier and may have been counted is asked about first,
 * and goes out only as it was. Answers "changed", and lets the old confirmation go, when the server never took it and
 * no longer can. Rejects while it is not known whether the server has it: the next try goes on from there.
 */
export async function confirmReceipt(
  call: ReceiptCall,
  entered: EnteredQuantities,
  onKept: () => void,
): Promise<'counted' | 'changed'> {
  // What was surely not sent can still be changed: it is kept only from here on.
  if (!(await phoneIsOnline())) throw new Error('offline');
  const { session, request } = call;
  const letGo = () => keyValue.removeItem(keyOf(session, request._id));

  const begun = await readReceiptIntent(session, request._id);
  if (begun) {
    const { isCommitted, isCounted } = await lookUp(call, begun);
    if (isCounted) {
      await letGo();
      return 'counted';
    }
    if (begun.fingerprint !== request.snapshotSemanticFingerprint) {
      if (isCommitted) throw new Error(STALE);
      await letGo();
      return 'changed';
    }
  }
  const intent = begun ?? (await keepNewIntent(call, entered));
  if (!begun) onKept();
  try {
    await send(call, intent);
  } catch (error) {
    if (!isStaleReceipt(error) || (await lookUp(call, intent)).isCommitted) throw error;
    await letGo();
    return 'changed';
  }
  await letGo();
  return 'counted';
}
