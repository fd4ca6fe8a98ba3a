/*
 * Turns an outbox row into a receipt operation that can travel in a batch. The payload is parsed
 * and corrected for clock skew first, because the owner, the outbound payload and its hash are all
 * derived from that corrected copy. Preparation can also end in null, which keeps the row out of
 * the batch, or in a stranded item once a row of another worker has been sent towards the dead
 * letters.
 */
import type { OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import type { SignIn } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { applyCaptureSkewToPayload } from '@/utils/time/captureSkew';
import type { OfflineSyncService } from '../offlineSyncService';
import {
  type AttendanceReceiptOperation,
  buildAttendanceMobileReceiptOperation,
  buildOutboundAttendanceReceiptPayload,
  type EffectiveOwner,
  resolvePayloadHash,
} from '../receiptWire';
import { logRuntimeEvent } from '../reporting';
import { requireCheckoutAnchor } from './checkoutAnchor';
import { findScopeProblem, identifyRow, isOfAnotherWorker } from './scope';

/** A row as it goes into a receipt batch. */
export interface PreparedOfflineV2ReceiptItem extends EffectiveOwner {
  item: OutboxRowV2;
  /** As it goes out. */
  payload: PlainRecord;
  payloadHash: string;
  operation: AttendanceReceiptOperation;
}

/** The row belongs to a worker who is not signed in. */
export interface StrandedReceiptItem {
  stranded: true;
  outboxId: string;
  operationId: string;
  ownerWorkerId: string;
  reason: 'worker_scope_stranded';
}

const RECEIPT_EVENT_TYPES: readonly string[] = ['checkin_create', 'checkout_update', 'session_interrupted'];

export function isReceiptEvent({ eventType }: OutboxRowV2): boolean {
  return RECEIPT_EVENT_TYPES.includes(eventType);
}

/** A fresh copy of what was captured, in the server's time. Throws when it is no JSON. */
export function readCorrectedPayload(row: OutboxRowV2): PlainRecord {
  // Empty text counts as an empty record here, so a row without a payload gets as far as the owner
  // check instead of failing to parse.
  const payload = JSON.parse(row.payloadJson || '{}') as PlainRecord;
  applyCaptureSkewToPayload(payload);
  return payload;
}

/** Null for a row that has to go alone. */
export async function prepareOfflineV2ReceiptItem(
  _engine: OfflineSyncService,
  { item, session, offlineV2Store }: { item: OutboxRowV2; session: SignIn; offlineV2Store: OfflineV2Store },
): Promise<PreparedOfflineV2ReceiptItem | StrandedReceiptItem | null> {
  if (!isReceiptEvent(item)) return null;
  const payload = readCorrectedPayload(item);
  const identity = identifyRow(item, payload);
  const { effectiveWorkerId, effectiveCompanyId } = identity;
  if (!effectiveWorkerId || !effectiveCompanyId) return null;
  // Has to come before findScopeProblem, which reports such a row as well: the other way round it
  // would end as null and never be stranded.
  if (isOfAnotherWorker(item, identity, session)) {
    // The worker is set at this point. Row and payload agree on theirs, so the mismatch can only
    // stem from the check that requires a signed-in worker.
    return strand(item, effectiveWorkerId, session.workerId!, offlineV2Store);
  }
  if (findScopeProblem(item, identity, session)) return null;

  const owner = { effectiveWorkerId, effectiveCompanyId };
  const outbound = buildOutboundAttendanceReceiptPayload(item, payload);
  const payloadHash = resolvePayloadHash(item, owner, outbound, identity.sessionGeneration);
  const operation = buildAttendanceMobileReceiptOperation({ item, payload: outbound.payload, ...owner, payloadHash });
  // The hash is fixed before the anchor is known, so adding the anchor to the operation leaves
  // payloadHash as it is. A rejection here rejects the whole preparation.
  const serverEntryId = await requireCheckoutAnchor({ item, payload, offlineV2Store });
  if (serverEntryId) operation.serverEntryId = serverEntryId;
  return { item, payload: outbound.payload, ...owner, payloadHash, operation };
}

async function strand(
  { outboxId, operationId }: OutboxRowV2,
  ownerWorkerId: string,
  activeWorkerId: string,
  store: OfflineV2Store,
): Promise<StrandedReceiptItem> {
  const reason = 'worker_scope_stranded';
  // A failed move is swallowed. The event is still logged and the caller still gets the stranded
  // item, so that result does not prove that the row has left the outbox.
  await store
    .moveOutboxToDeadLetter({
      outboxId,
      reasonCode: reason,
      reasonMessage: `pending punch belongs to ${ownerWorkerId} while ${activeWorkerId} is logged in (requeue-safe; replays on owner re-login)`,
    })
    .catch(() => undefined);
  await logRuntimeEvent({
    event: 'offline_v2_foreign_worker_punch_stranded',
    outboxId,
    operationId,
    ownerWorkerId,
    activeWorkerId,
  });
  return { stranded: true, outboxId, operationId, ownerWorkerId, reason };
}
