import { keyValue } from '#platform/keyValue';
import type { CompleteSessionOwner } from '@/store/authStore';
import { type Delivery, idOf } from './delivery';
import type { Told } from './receipts';

/** Kept until the server is known to have it, also when the application ends: each receipt is to count once. */
export interface BegunReceipt {
  intentId: string;
  /** As it was listed then. A receipt that was counted has changed it since, and only the same words find that again. */
  delivery: Delivery;
  /** Null once the server has refused it: the worker may tell it otherwise. */
  told: Told | null;
}

const keyOf = ({ companyId, workerId }: CompleteSessionOwner, delivery: Delivery) =>
  `@material_delivery_receipt_v1:${companyId}:${workerId}:${delivery.kind}:${idOf(delivery)}`;

/** Rejects for what cannot be read. */
export async function readBegunReceipt(owner: CompleteSessionOwner, delivery: Delivery): Promise<BegunReceipt | null> {
  const text = await keyValue.getItem(keyOf(owner, delivery));
  return text === null ? null : (JSON.parse(text) as BegunReceipt);
}

export const keepBegunReceipt = (owner: CompleteSessionOwner, receipt: BegunReceipt) =>
  keyValue.setItem(keyOf(owner, receipt.delivery), JSON.stringify(receipt));

/** Never rejects: one that stays goes out again as it was, and the server knows it. */
export const dropBegunReceipt = (owner: CompleteSessionOwner, delivery: Delivery) =>
  keyValue.removeItem(keyOf(owner, delivery)).catch(() => undefined);
