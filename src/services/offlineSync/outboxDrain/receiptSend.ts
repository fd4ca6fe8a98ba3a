/*
 * Sends attendance operations to the receipt ingest and turns the reply into a checked result for
 * a single operation. Sending and looking up yield the same kind of reply, so callers need not
 * know whether a receipt is new or was found afterwards. From that reply acceptReceipt or
 * checkReceipt picks the receipt of one operation, compares it with what was sent and throws if it
 * proves nothing. Accepted operations can then go to captureReceiptEvidence, which relies on the
 * results of that check.
 */
import type { OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import { callAs, type Renewal, withTokenOf } from '@/services/foundation/callAs';
import { isSessionError } from '@/services/foundation/callFailure';
import { convex } from '@/services/foundation/convex';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { MutationTimeoutError, UnansweredError } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import {
  type AttendanceReceiptOperation,
  type AttendanceReceiptResult,
  doesReceiptMatchOutboxIdentity,
  FINAL_STATUSES,
  isSuccessReceipt,
} from '../receiptWire';
import { logRuntimeEvent } from '../reporting';
import { SendFailure } from '../serverAnswers';
import { isUsableConvexTimeEntryId } from '../serverTimeEntries';
import { withTimeout } from '../timing';
import {
  assertCheckoutReceiptAnchorMatches,
  buildReceiptSyncError,
  isReceiptIngestSessionRetryCandidate,
} from './receiptErrors';

export interface ReceiptSendRequest {
  /** All of one owner. */
  operations: AttendanceReceiptOperation[];
  /** Of that owner, or of the keeper of the kiosk that took them down. */
  session: CapturedSession;
  companyId: string;
  /** Some of them were sent before, and may have arrived. */
  retrying: boolean;
}

/**
 * The results come from outside and stay unknown until receiptsOf reads them. Its cast checks no
 * field, which is why checkReceipt compares identity, status and entry id itself.
 */
export type ReceiptReply = { results?: unknown } | null;

export interface OfflineV2PushResult {
  serverEntryId: string;
  serverReceiptStatus?: string;
  serverReceiptId?: string | null;
  serverReceiptAt?: number | null;
  serverReceiptErrorCode?: string | null;
  payloadHash?: string;
}

export function receiptsOf(reply: ReceiptReply): AttendanceReceiptResult[] {
  return recordsOf(reply?.results) as AttendanceReceiptResult[];
}

/** What the server knows of these operations; null when it cannot say. */
function lookUp({ session, companyId, operations }: ReceiptSendRequest): Promise<ReceiptReply> {
  const question = { companyId, operations };
  // Asked with the same operations as the ingest. A timeout or a failed call becomes null, which
  // is not the same as an empty list of results: that one means the server did answer.
  const call = callAs<ReceiptReply>(session, 'attendanceMobileIngest:lookupExactReceipts', question, 'query');
  return withTimeout(call).catch(() => null);
}

/**
 * One final receipt settles the whole reply. If a batch of two comes back with a receipt for the
 * first alone, the reply is still returned, and checkReceipt then throws receipt_identity_mismatch
 * for the second.
 */
function hasDecided(reply: ReceiptReply): boolean {
  return receiptsOf(reply).some(({ status }) => FINAL_STATUSES.includes(status));
}

function noteRenewal(renewal: Renewal): void {
  const event = 'attendance_receipt_session_refresh_retry';
  // Not awaited, so logging does not hold up the send. A renewal that changed nothing leaves no
  // event.
  if (renewal.refreshed || renewal.tokenChanged) void logRuntimeEvent({ event, ...renewal });
}

/** Without an answer the operations may still have arrived: their receipts tell. */
export async function sendAttendanceReceiptOperations(request: ReceiptSendRequest): Promise<ReceiptReply> {
  const { session, companyId, operations, retrying } = request;
  // A first send skips the question, since nothing can have arrived yet. A repeated one asks first
  // and does not ingest again what the server has already decided.
  const known = retrying ? await lookUp(request) : null;
  if (hasDecided(known)) return known;
  const ingest = (sessionToken: string) =>
    withTimeout(
      convex.mutation<ReceiptReply>('attendanceMobileIngest:ingestBatch', { sessionToken, companyId, operations }),
    );
  try {
    return await withTokenOf(session, ingest, isReceiptIngestSessionRetryCandidate, noteRenewal);
  } catch (error) {
    // The lookup runs under the same session, so after a session error it is not tried and that
    // error goes on to the caller.
    const found = isSessionError(error) ? null : await lookUp(request);
    if (hasDecided(found)) return found;
    // Suppose the ingest timed out. If the lookup answered with no final receipt, the caller gets
    // UnansweredError; if the lookup gave null as well, the timeout itself is thrown. Other errors
    // pass through unchanged.
    throw found && error instanceof MutationTimeoutError ? new UnansweredError() : error;
  }
}

/** For work that has begun on the ledger and cannot end without it. */
export function requireOfflineV2Store(engine: OfflineSyncService): OfflineV2Store {
  const store = engine.offlineV2Store;
  if (!store) throw new Error('offline_v2_store_unavailable');
  return store;
}

interface SentOperation {
  item: OutboxRowV2;
  operation: AttendanceReceiptOperation;
}

/** Also links the local entry to the server's. */
export async function acceptReceipt(
  engine: OfflineSyncService,
  sent: SentOperation,
  reply: ReceiptReply,
): Promise<OfflineV2PushResult> {
  // The check comes before the write, so a receipt that is refused never links the local entry to
  // a server entry.
  const result = await checkReceipt(sent, reply);
  await requireOfflineV2Store(engine).setServerEntryId(sent.item.entryId, result.serverEntryId);
  return result;
}

/** Throws unless the reply has one receipt of exactly this operation, which proves that the server holds it. */
export async function checkReceipt(
  { item, operation }: SentOperation,
  reply: ReceiptReply,
): Promise<OfflineV2PushResult> {
  const { outboxId, operationId } = item;
  // Receipts of other operations in the batch are ignored. Two receipts for this operation are
  // refused even if they are equal, because neither could be preferred.
  const [receipt, ...others] = receiptsOf(reply).filter((one) => one.operationId === operationId);
  if (!receipt || others.length > 0 || !doesReceiptMatchOutboxIdentity(receipt, item, operation.payloadHash)) {
    const message = `Receipt identity mismatch for ${outboxId}: the server did not answer exactly one of ${operationId}.`;
    throw new SendFailure(message, { code: 'receipt_identity_mismatch' });
  }
  // Comes after the identity check, so that a refusal is put down to this operation and not to one
  // with a different payload.
  if (!isSuccessReceipt(receipt)) throw buildReceiptSyncError(receipt, operation.payloadHash);

  const { status: receiptStatus, serverEntryId } = receipt;
  // A success status is not enough: without a usable id there would be nothing to link the local
  // entry to.
  if (!isUsableConvexTimeEntryId(serverEntryId)) {
    const event = 'offline_v2_receipt_missing_server_entry_id';
    await logRuntimeEvent({ event, outboxId, operationId, receiptStatus, payloadHash: operation.payloadHash });
    const message = 'Receipt success did not include a usable server entry id.';
    throw new SendFailure(message, { code: 'missing_server_entry_id' });
  }
  assertCheckoutReceiptAnchorMatches({ item, operation, receiptServerEntryId: serverEntryId });
  return {
    serverEntryId,
    serverReceiptStatus: receipt.status,
    serverReceiptId: receipt.receiptId ?? null,
    serverReceiptAt: receipt.acceptedAt ?? null,
    serverReceiptErrorCode: receipt.errorCode ?? null,
    payloadHash: operation.payloadHash,
  };
}

export interface AcceptedOperation extends SentOperation {
  result: OfflineV2PushResult;
}

/** Never rejects. */
export async function captureReceiptEvidence(
  engine: OfflineSyncService,
  accepted: readonly AcceptedOperation[],
  batchSize?: number,
): Promise<void> {
  // Interruptions are dropped first, which lets the transition type below treat whatever is not a
  // check-in as a check-out.
  const transitions = accepted
    .filter(({ item }) => item.eventType !== 'session_interrupted')
    .map(({ item, operation: { payload, workerId }, result }) => ({
      operationId: item.operationId,
      transitionType: item.eventType === 'checkin_create' ? ('checkin' as const) : ('checkout' as const),
      workerId,
      projectId: payload.project_id || item.projectId,
      projectName: payload.project_name,
      metadata: {
        origin: 'offline_v2_receipt_sync',
        outboxId: item.outboxId,
        serverEntryId: result.serverEntryId,
        receiptStatus: result.serverReceiptStatus,
        receiptId: result.serverReceiptId,
        payloadHash: result.payloadHash,
        ...(batchSize !== undefined && { batchSize }),
      },
    }));
  if (transitions.length > 0) await engine.captureServerVisibleTransitionEvidence(...transitions);
}
