import type { OutboxRowV2 } from '@/database/offlineV2';
import { isDiskFullError } from '@/database/offlineV2/store/storageFull';
import { isSignedIn } from '@/store/signedIn';
import { MutationTimeoutError } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { logRuntimeEvent } from '../reporting';
import type { Drain } from './drain';
import { routeFailure, routeKioskFailure } from './failureRoutes';
import type { OfflineV2PushResult } from './receiptSend';
import { noteRetry } from './visitOrder';

/** The backend has the row. */
export async function settleAccepted(
  { store, result }: Drain,
  { outboxId, operationId, entryId }: OutboxRowV2,
  pushed: OfflineV2PushResult,
): Promise<void> {
  const clearNeedsReview = await store.endsReviewWhenAccepted(outboxId);
  await store.markOutboxDone({ outboxId, operationId, entryId, ...pushed, clearNeedsReview });
  result.pushed += 1;
}

/** Answers the rows that the phone could not note as done. Their receipts still can, once they are sent again. */
export async function settleAcceptedBatch(
  drain: Drain,
  accepted: readonly { item: OutboxRowV2; pushed: OfflineV2PushResult }[],
): Promise<{ unsettled: OutboxRowV2[]; error: unknown }> {
  const rows = accepted.map(({ item: { outboxId, operationId, entryId }, pushed }) => ({
    outboxId,
    operationId,
    entryId,
    ...pushed,
  }));
  try {
    if (rows.length > 0) await drain.store.settleOutboxBatch(rows);
    drain.result.pushed += rows.length;
    return { unsettled: [], error: null };
  } catch (error) {
    if (isDiskFullError(error)) throw error;
    const unsettled: OutboxRowV2[] = [];
    // Perhaps for one of them alone.
    for (const { item, pushed } of accepted) {
      await settleAccepted(drain, item, pushed).catch(() => unsettled.push(item));
    }
    return { unsettled, error };
  }
}

/** It did not get through, whichever way it went. False when the rows after this one must wait, too. */
export async function settleFailure(
  engine: OfflineSyncService,
  drain: Drain,
  item: OutboxRowV2,
  error: unknown,
): Promise<boolean> {
  const { store, result } = drain;
  const { outboxId, operationId, entryId } = item;
  const route = drain.kioskOnly ? routeKioskFailure(item, error) : routeFailure(item, error, !isSignedIn(drain));
  result.errors.push(route.report);
  switch (route.move) {
    case 'blocked_auth': {
      drain.unsent.add(item);
      const errorMessage = route.message;
      await store.markOutboxBlockedAuth({ outboxId, operationId, entryId, errorMessage });
      await engine.captureAuthTransition(
        'session_error_offline_v2',
        { outboxId, operationId, errorMessage },
        drain.session,
      );
      // Before a kiosk stands anybody, who could sign its manager out there.
      if (!drain.kioskOnly) engine.notifySessionError(drain.session);
      return false;
    }
    case 'retry': {
      const { errorCode, nextRetryAt } = route;
      if (route.isOrdinary) {
        const retryCount = item.retryCount + 1;
        await logRuntimeEvent({ event: 'retry_scheduled', outboxId, operationId, nextRetryAt, retryCount, errorCode });
      }
      noteRetry(drain, item, route.isIngestRefusal === true);
      await store.markOutboxRetry({ outboxId, operationId, entryId, ...route });
      // A silent server is not asked once more for each of a whole crew.
      return !(drain.kioskOnly && error instanceof MutationTimeoutError);
    }
    case 'dead_letter': {
      await store.moveOutboxToDeadLetter({ outboxId, ...route });
      if (route.needsNotice) await notifyReview(engine, drain, item, route.reasonCode, route.reasonMessage);
      return true;
    }
  }
}

function notifyReview(
  engine: OfflineSyncService,
  { companyId, workerId }: Drain,
  { entryId, outboxId, operationId }: OutboxRowV2,
  reasonCode: string,
  reasonMessage: string,
): Promise<void> {
  const owner = { companyId, workerId };
  const names = { recordId: entryId, outboxId, operationId };
  return engine.notifyOfflineV2NeedsReview({ owner, ...names, reasonCode, reasonMessage });
}
