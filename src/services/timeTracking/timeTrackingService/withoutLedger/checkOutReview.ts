import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { postNotice } from '@/services/notifications/post';
import { createChain } from '@/utils/async';
import { syncEngine } from '../partners';
import { persistLocalCheckOutSnapshot, type QueuedCheckOut, toCheckOutData } from './queuedCheckOut';

const KEY_PREFIX = '@checkout_needs_review_';

/** A check-out that no queue would take. */
interface KeptCheckOut extends QueuedCheckOut {
  reason: string;
  operationId: string;
  serverEntryId: string | null;
}

/** Keeps the check-out on the phone and tells the worker so. It is queued again as soon as the queue works. */
export async function keepForReview(request: QueuedCheckOut, reason: string, operationId: string): Promise<void> {
  const { checkOutEntryId: recordId } = request;
  const serverEntryId = (await offlineDb.getTimeEntryById(recordId))?.convex_id ?? null;
  const kept: KeptCheckOut = { ...request, reason, operationId, serverEntryId };
  await persistLocalCheckOutSnapshot(request, operationId, { status: 'needs_review', synced: 0 });
  // Before the entry loses the server's id and counts as sent.
  await keyValue.setItem(KEY_PREFIX + recordId, JSON.stringify(kept));
  const setAside = { convex_id: 'needs_review', status: 'needs_review', synced: 1 } as const;
  await persistLocalCheckOutSnapshot(request, operationId, setAside);
  await postNotice('checkout_needs_review', {
    identifier: `checkout_needs_review:${recordId}`,
    title: 'Pontaj de verificat',
    body: 'Am salvat pontajul pe telefon. Echipa noastră îl verifică și îl trimite mai departe.',
    data: { recordId, operationId },
    categoryIdentifier: 'tracking',
  });
}

export const isCheckOutKept = async (recordId: unknown) =>
  (await keyValue.getItem(`${KEY_PREFIX}${recordId}`)) !== null;

const inTurn = createChain();
let seenSyncAt: number | null | undefined;
let isWatching = false;

/** Queues kept check-outs again, now and after each successful synchronisation. */
export function watchKeptCheckOuts(): void {
  if (isWatching) return;
  isWatching = true;
  syncEngine().subscribe(({ lastSyncAt }) => {
    if (lastSyncAt === seenSyncAt) return;
    seenSyncAt = lastSyncAt;
    void requeueKeptCheckOuts();
  });
}

/** Never rejects. A check-out that is not taken stays for the next time. */
async function requeueKeptCheckOuts(): Promise<void> {
  const keys = (await keyValue.getAllKeys().catch(() => [])).filter((key) => key.startsWith(KEY_PREFIX));
  for (const key of keys) await inTurn(() => requeue(key)).catch(() => undefined);
}

async function requeue(key: string): Promise<void> {
  const text = await keyValue.getItem(key);
  if (!text) return;
  const kept: KeptCheckOut = JSON.parse(text);
  const { checkOutEntryId, operationId, serverEntryId } = kept;
  await syncEngine().queueChange('update', 'time_entries', checkOutEntryId, {
    ...toCheckOutData(kept, operationId),
    ...(serverEntryId && { convex_id: serverEntryId }),
  });
  await keyValue.removeItem(key);
}
