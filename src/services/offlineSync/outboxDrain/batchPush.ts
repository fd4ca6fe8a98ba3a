import type { CapturedSession } from '@/store/signedIn';
import { MutationTimeoutError, UnansweredError } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { logRuntimeEvent, safeMessageOf } from '../reporting';
import { MAX_RETRIES } from './failureRoutes';
import type { PreparedOfflineV2ReceiptItem } from './preparation';
import { checkReceipt, type OfflineV2PushResult } from './receiptSend';

/** What came of one row of a batch; a failure is what the row would have met alone. */
export type ReceiptBatchRowOutcome =
  { kind: 'accepted'; result: OfflineV2PushResult } | { kind: 'failed'; error: unknown };

/**
 * By outbox id. Empty when the server stayed silent; null when the batch failed, perhaps for one of its rows alone.
 * Never rejects.
 */
export async function pushPreparedOfflineV2ReceiptBatch(
  engine: OfflineSyncService,
  {
    preparedItems,
    session,
    effectiveCompanyId,
  }: { preparedItems: PreparedOfflineV2ReceiptItem[]; session: CapturedSession; effectiveCompanyId: string },
): Promise<Map<string, ReceiptBatchRowOutcome> | null> {
  const outcomes = new Map<string, ReceiptBatchRowOutcome>();
  if (preparedItems.length < 2) return outcomes;
  try {
    const reply = await engine.sendAttendanceReceiptOperations({
      operations: preparedItems.map(({ operation }) => operation),
      session,
      companyId: effectiveCompanyId,
      retrying: preparedItems.some(({ item }) => item.retryCount > 0),
    });
    for (const prepared of preparedItems) {
      const outcome = await checkReceipt(prepared, reply).then(
        (result) => ({ kind: 'accepted', result }) as const,
        (error: unknown) => ({ kind: 'failed', error }) as const,
      );
      outcomes.set(prepared.item.outboxId, outcome);
    }
    return outcomes;
  } catch (error) {
    const event = 'offline_v2_receipt_batch_fallback';
    await logRuntimeEvent({ event, batchSize: preparedItems.length, errorMessage: safeMessageOf(error) });
    const isTired = preparedItems.some(({ item }) => item.retryCount >= MAX_RETRIES);
    const isForOneRow = isTired && error instanceof UnansweredError;
    return error instanceof MutationTimeoutError && !isForOneRow ? new Map() : null;
  }
}
