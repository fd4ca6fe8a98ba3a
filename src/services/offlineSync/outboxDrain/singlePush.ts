import type { OutboxRowV2 } from '@/database/offlineV2';
import type { PlainRecord } from '@/utils/plainData';
import { keepsKioskOf } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';
import {
  buildAttendanceMobileReceiptOperation,
  buildOutboundAttendanceReceiptPayload,
  resolvePayloadHash,
  resolveReceiptSessionGeneration,
} from '../receiptWire';
import { readSessionToken } from '../session';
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
  // Together, in one moment: the token always is that of the owner who is compared with the row.
  const sessionToken = readSessionToken();
  const signedIn = engine.resolveCriticalTelemetryContext();
  const identity = identifyRow(item, payload);
  const isInCustody = isKioskRow && keepsKioskOf(engine, item.companyId);
  const problem = findScopeProblem(item, identity, isInCustody ? { ...signedIn, workerId: item.workerId } : signedIn);
  if (problem) throw new Error(problem);

  const { effectiveWorkerId, effectiveCompanyId } = identity;
  const received = await engine.pushOfflineV2ItemViaReceipt({
    item,
    payload,
    sessionToken,
    effectiveWorkerId,
    effectiveCompanyId,
    isKioskRow,
  });
  if (received) return received;

  if (item.eventType === 'session_interrupted' || continuesInterruption(payload)) {
    throw buildInterruptionReceiptRequiredRetry();
  }
  // A direct call is booked on whoever is signed in.
  if (isKioskRow || isOfflineV2LocalAuthorityAttendance(item, payload)) throw buildNativeReceiptRequiredRetry(item);
  const call: DirectCall = {
    item,
    corrected: payload,
    outbound: buildOutboundAttendanceReceiptPayload(item, payload),
    sessionToken,
    workerId: effectiveWorkerId,
    companyId: effectiveCompanyId,
  };
  if (item.eventType === 'checkout_update') return checkOutDirectly(engine, call);
  if (item.eventType === 'checkin_create') return checkInDirectly(engine, call);
  throw new Error(`Unsupported OfflineV2 event type: ${item.eventType}`);
}

function continuesInterruption(payload: PlainRecord): boolean {
  return Boolean(payload.dependsOnInterruption || payload.resolvesInterruptionOperationId);
}

/** Null when the backend takes no receipts, or when nobody is signed in to send them. */
export async function pushOfflineV2ItemViaReceipt(
  engine: OfflineSyncService,
  {
    item,
    payload,
    sessionToken,
    effectiveWorkerId,
    effectiveCompanyId,
    isKioskRow,
  }: {
    item: OutboxRowV2;
    payload: PlainRecord;
    sessionToken: string | null;
    effectiveWorkerId: string;
    effectiveCompanyId: string | null;
    isKioskRow?: boolean;
  },
): Promise<OfflineV2PushResult | null> {
  if (!sessionToken || !effectiveCompanyId || !isReceiptEvent(item)) return null;
  const owner = { effectiveWorkerId, effectiveCompanyId };
  const outbound = buildOutboundAttendanceReceiptPayload(item, payload);
  const payloadHash = resolvePayloadHash(item, owner, outbound, resolveReceiptSessionGeneration(item, payload));
  const operation = buildAttendanceMobileReceiptOperation({ item, payload: outbound.payload, ...owner, payloadHash });
  const anchor = await requireCheckoutAnchor({ item, payload, offlineV2Store: requireOfflineV2Store(engine) });
  if (anchor) operation.serverEntryId = anchor;

  try {
    const reply = await engine.sendAttendanceReceiptOperations({
      operations: [operation],
      sessionToken,
      companyId: effectiveCompanyId,
      retrying: item.retryCount > 0,
      areKioskRows: isKioskRow,
    });
    const result = await acceptReceipt(engine, { item, operation }, reply);
    await captureReceiptEvidence(engine, [{ item, operation, result }]);
    return result;
  } catch (error) {
    if (shouldFallbackFromReceiptIngest(error)) return null;
    throw error;
  }
}
