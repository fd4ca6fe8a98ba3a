/*
 * Sends one outbox row to the backend and answers what came of it, or rejects with the reason. The
 * payload and session are read once and checked against the row before anything goes out. The
 * receipt road is tried first, through the engine's own method, so a replacement set on the engine
 * takes part. Its null means that another road may be tried, while its rejection ends the attempt.
 * Only plain check-ins and check-outs then go on to a direct call.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { type CapturedSession, captureSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { keepsKioskOf } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';
import {
  buildAttendanceMobileReceiptOperation,
  buildOutboundAttendanceReceiptPayload,
  resolvePayloadHash,
  resolveReceiptSessionGeneration,
} from '../receiptWire';
import { requireCheckoutAnchor } from './checkoutAnchor';
import { checkInDirectly, checkOutDirectly, type DirectCall } from './directCalls';
import { isReceiptEvent, readCorrectedPayload } from './preparation';
import {
  buildInterruptionReceiptRequiredRetry,
  buildNativeReceiptRequiredRetry,
  isOfflineV2LocalAuthorityAttendance,
  shouldFallbackFromReceiptIngest,
} from './receiptErrors';
import { acceptReceipt, captureReceiptEvidence, type OfflineV2PushResult, requireOfflineV2Store } from './receiptSend';
import { findScopeProblem, identifyRow } from './scope';

/** Sends one claimed row. Rejects with what is known of why it did not get through. */
export async function pushOfflineV2Item(
  engine: OfflineSyncService,
  item: OutboxRowV2,
  { isKioskRow = false }: { isKioskRow?: boolean } = {},
): Promise<OfflineV2PushResult> {
  const payload = readCorrectedPayload(item);
  const session = captureSession();
  const identity = identifyRow(item, payload);
  const isInCustody = isKioskRow && keepsKioskOf(engine, item.companyId);
  // Only the check sees the row's worker in place of the signed-in one: a row of worker A in the
  // custody of keeper B is compared with A, yet is still sent with B's captured session.
  const problem = findScopeProblem(item, identity, isInCustody ? { ...session, workerId: item.workerId } : session);
  if (problem) throw new Error(problem);

  const { effectiveWorkerId, effectiveCompanyId } = identity;
  const received = await engine.pushOfflineV2ItemViaReceipt({
    item,
    payload,
    session,
    effectiveWorkerId,
    effectiveCompanyId,
  });
  if (received) return received;

  // Asked before the kiosk and native test, so that an interruption row gets its own kind of retry
  // even when it is also one of those.
  if (item.eventType === 'session_interrupted' || continuesInterruption(payload)) {
    throw buildInterruptionReceiptRequiredRetry();
  }
  // A direct call is booked on whoever is signed in.
  if (isKioskRow || isOfflineV2LocalAuthorityAttendance(item, payload)) throw buildNativeReceiptRequiredRetry(item);
  const call: DirectCall = {
    item,
    corrected: payload,
    outbound: buildOutboundAttendanceReceiptPayload(item, payload),
    session,
    workerId: effectiveWorkerId,
    companyId: effectiveCompanyId,
  };
  if (item.eventType === 'checkout_update') return checkOutDirectly(engine, call);
  if (item.eventType === 'checkin_create') return checkInDirectly(engine, call);
  throw new Error(`Unsupported OfflineV2 event type: ${item.eventType}`);
}

/**
 * An empty or missing value in both fields counts as no interruption.
 */
function continuesInterruption(payload: PlainRecord): boolean {
  return Boolean(payload.dependsOnInterruption || payload.resolvesInterruptionOperationId);
}

/** Null when the backend takes no receipts, or when nobody is signed in to send them. */
export async function pushOfflineV2ItemViaReceipt(
  engine: OfflineSyncService,
  {
    item,
    payload,
    session,
    effectiveWorkerId,
    effectiveCompanyId,
  }: {
    item: OutboxRowV2;
    payload: PlainRecord;
    /** Of the row's worker, or of the keeper of its kiosk. */
    session: CapturedSession;
    effectiveWorkerId: string;
    effectiveCompanyId: string | null;
  },
): Promise<OfflineV2PushResult | null> {
  // Answered before anything is built or sent, so the caller can still choose another road.
  if (session.token() === null || !effectiveCompanyId || !isReceiptEvent(item)) return null;
  const owner = { effectiveWorkerId, effectiveCompanyId };
  const outbound = buildOutboundAttendanceReceiptPayload(item, payload);
  const payloadHash = resolvePayloadHash(item, owner, outbound, resolveReceiptSessionGeneration(item, payload));
  const operation = buildAttendanceMobileReceiptOperation({ item, payload: outbound.payload, ...owner, payloadHash });
  // Stands outside the try: a missing anchor rejects the row and can never turn into the null that
  // leads to a direct call. The hash is already resolved here and does not depend on the anchor.
  const anchor = await requireCheckoutAnchor({ item, payload, offlineV2Store: requireOfflineV2Store(engine) });
  if (anchor) operation.serverEntryId = anchor;

  try {
    const reply = await engine.sendAttendanceReceiptOperations({
      operations: [operation],
      session,
      companyId: effectiveCompanyId,
      retrying: item.retryCount > 0,
    });
    // A refusal thrown while the reply is read passes through the same catch as a failed request,
    // so it may lead to the fallback too.
    const result = await acceptReceipt(engine, { item, operation }, reply);
    await captureReceiptEvidence(engine, [{ item, operation, result }]);
    return result;
  } catch (error) {
    if (shouldFallbackFromReceiptIngest(error)) return null;
    throw error;
  }
}
