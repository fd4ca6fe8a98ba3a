import type { OutboxRowV2 } from '@/database/offlineV2';
import { inferSyncTelemetryErrorCode, MutationTimeoutError } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { type AttendanceReceiptResult, doesReceiptMatchOutboxIdentity, isSuccessReceipt } from '../receiptWire';
import { logRuntimeEvent, safeMessageOf } from '../reporting';
import { isUsableConvexTimeEntryId } from '../serverTimeEntries';
import type { PreparedOfflineV2ReceiptItem } from './preparation';
import { getReceiptServerEntryId } from './receiptErrors';
import { captureReceiptEvidence, completeReceipt, type OfflineV2PushResult, receiptsOf } from './receiptSend';

/** What the backend made of one row of a batch. */
export type ReceiptBatchRowOutcome =
  | { kind: 'accepted' | 'idempotent'; result: OfflineV2PushResult }
  | {
      kind: 'needs_review' | 'rejected' | 'retry';
      status: string;
      errorCode: string;
      errorMessage: string;
      serverEntryId: string | null;
      payloadHash: string;
    };

const KIND_OF_REFUSAL: Record<string, 'needs_review' | 'rejected' | undefined> = {
  needs_review: 'needs_review',
  rejected_permanent: 'rejected',
};

const NOT_ONE_RECEIPT = 'OfflineV2 receipt batch did not return exactly one matching row outcome.';

/**
 * By outbox id. Empty when the server stayed silent; null when the batch failed, perhaps for one of its rows alone.
 * Never rejects.
 */
export async function pushPreparedOfflineV2ReceiptBatch(
  engine: OfflineSyncService,
  {
    preparedItems,
    sessionToken,
    effectiveCompanyId,
  }: { preparedItems: PreparedOfflineV2ReceiptItem[]; sessionToken: string; effectiveCompanyId: string },
): Promise<Map<string, ReceiptBatchRowOutcome> | null> {
  const outcomes = new Map<string, ReceiptBatchRowOutcome>();
  if (preparedItems.length < 2) return outcomes;
  try {
    const reply = await engine.sendAttendanceReceiptOperations({
      operations: preparedItems.map(({ operation }) => operation),
      sessionToken,
      companyId: effectiveCompanyId,
      retrying: preparedItems.some(({ item }) => item.retryCount > 0),
    });
    const receipts = receiptsOf(reply);
    for (const prepared of preparedItems) {
      outcomes.set(prepared.item.outboxId, await judge(engine, prepared, receipts));
    }
    // All at once, so that the long list they stand in is stored once and not for each row.
    await Promise.all(
      preparedItems.map(async (prepared) => {
        const outcome = outcomes.get(prepared.item.outboxId)!;
        if ('result' in outcome) {
          await captureReceiptEvidence(engine, prepared, outcome.result, preparedItems.length);
        }
      }),
    );
    return outcomes;
  } catch (error) {
    const event = 'offline_v2_receipt_batch_fallback';
    await logRuntimeEvent({ event, batchSize: preparedItems.length, errorMessage: safeMessageOf(error) });
    return error instanceof MutationTimeoutError ? new Map() : null;
  }
}

async function judge(
  engine: OfflineSyncService,
  prepared: PreparedOfflineV2ReceiptItem,
  receipts: AttendanceReceiptResult[],
): Promise<ReceiptBatchRowOutcome> {
  const { item, payloadHash } = prepared;
  const retry = (status: string, errorCode: string, errorMessage: string, serverEntryId: string | null = null) =>
    ({ kind: 'retry', status, errorCode, errorMessage, serverEntryId, payloadHash }) as const;

  if (receipts.length === 0) {
    return retry('missing', 'receipt_batch_no_results', 'OfflineV2 receipt batch returned no results.');
  }
  const [receipt, ...others] = receipts.filter(({ operationId }) => operationId === item.operationId);
  if (others.length > 0) return retry('missing', 'receipt_identity_duplicate', NOT_ONE_RECEIPT);
  if (!receipt || !doesReceiptMatchOutboxIdentity(receipt, item, payloadHash)) {
    return retry('missing', 'receipt_identity_mismatch', NOT_ONE_RECEIPT);
  }

  const status = receipt.status || 'unknown';
  const serverEntryId = getReceiptServerEntryId(receipt);
  if (!isSuccessReceipt(receipt)) {
    return {
      kind: KIND_OF_REFUSAL[status] ?? 'retry',
      status,
      errorCode: receipt.errorCode || status,
      errorMessage: safeMessageOf(receipt.errorMessage || status),
      serverEntryId: serverEntryId ?? null,
      payloadHash,
    };
  }
  if (!isUsableConvexTimeEntryId(serverEntryId)) {
    await logMissingServerEntry(item, status, payloadHash);
    const message = 'Receipt success did not include a usable server entry id.';
    return retry(status, 'missing_server_entry_id', message);
  }
  try {
    const result = await completeReceipt(engine, prepared, receipt, serverEntryId);
    return { kind: status === 'applied' ? 'accepted' : 'idempotent', result };
  } catch (error) {
    return retry(status, inferSyncTelemetryErrorCode(error), safeMessageOf(error), serverEntryId);
  }
}

function logMissingServerEntry(item: OutboxRowV2, receiptStatus: string, payloadHash: string): Promise<void> {
  const { outboxId, operationId } = item;
  const event = 'offline_v2_receipt_missing_server_entry_id';
  return logRuntimeEvent({ event, outboxId, operationId, receiptStatus, payloadHash });
}
