import type { OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { isUsableConvexTimeEntryId } from '../serverTimeEntries';
import { buildCheckoutAnchorRetry } from './receiptErrors';

export interface CheckoutAnchorResolution {
  serverEntryId: string | null;
  /** Both stand when the cached id must not be used. */
  errorCode?: string;
  errorMessage?: string;
}

function expectedOf(row: OutboxRowV2, payload: PlainRecord) {
  return {
    workerId: trimmedOrNull(payload.worker_id) ?? row.workerId,
    projectId: trimmedOrNull(payload.project_id) ?? row.projectId,
  };
}

export function isCheckoutLocalEntryCompatible(entry: unknown, row: OutboxRowV2, payload: PlainRecord): boolean {
  if (!isRecord(entry)) return false;
  const expected = expectedOf(row, payload);
  return (['workerId', 'projectId'] as const).every((name) => {
    const actual = trimmedOrNull(entry[name]);
    return actual === null || !expected[name] || actual === expected[name];
  });
}

function refused(errorCode: string, errorMessage: string): CheckoutAnchorResolution {
  return { serverEntryId: null, errorCode, errorMessage };
}

/**
 * The server's entry that a check-out closes. Only named when the ledger proves that the id it remembers belongs to
 * this very visit; without any remembered id the server finds the visit by itself.
 */
export async function resolveTrustedCheckoutServerEntryAnchor({
  item,
  payload,
  offlineV2Store,
}: {
  item: OutboxRowV2;
  payload: PlainRecord;
  offlineV2Store: OfflineV2Store;
}): Promise<CheckoutAnchorResolution> {
  const serverEntryId = await offlineV2Store.getServerEntryId(item.entryId);
  if (!isUsableConvexTimeEntryId(serverEntryId)) return { serverEntryId: null };
  if (item.eventType !== 'checkout_update') return { serverEntryId };

  const companyId = trimmedOrNull(item.companyId ?? payload.company_id ?? payload.companyId);
  if (companyId === null) {
    return refused(
      'checkout_anchor_company_scope_missing',
      'Checkout cached server entry has no proven company scope.',
    );
  }
  const checkInTs = Number(payload.check_in ?? payload.checkIn ?? payload.checkInTs);
  const linkage = await offlineV2Store.resolveEntryLinkage({
    companyId,
    ...expectedOf(item, payload),
    checkInTs: Number.isFinite(checkInTs) ? checkInTs : 0,
    entryId: item.entryId,
    sessionId: item.sessionId,
    requireOpen: false,
    toleranceMs: 0,
  });
  if (linkage.status === 'ambiguous') {
    return refused(
      'checkout_anchor_local_ambiguous',
      'Checkout cached server entry is unsafe because local linkage is ambiguous.',
    );
  }
  if (linkage.entry && ['exact', 'single_compatible', 'closed'].includes(linkage.status)) {
    return isCheckoutLocalEntryCompatible(linkage.entry, item, payload)
      ? { serverEntryId }
      : refused('checkout_anchor_local_mismatch', 'Checkout cached server entry conflicts with local entry scope.');
  }
  const entry =
    (await offlineV2Store.getEntryForCheckout(companyId, item.entryId)) ??
    (await offlineV2Store.getEntryForCheckout(companyId, serverEntryId));
  return isCheckoutLocalEntryCompatible(entry, item, payload)
    ? { serverEntryId }
    : refused(
        'checkout_anchor_local_missing',
        'Checkout cached server entry has no matching local entry/session evidence.',
      );
}

/**
 * The same for an operation that is about to be sent: a refusal keeps it from being sent. An interruption names its
 * entry too, as the server knows a visit that was opened elsewhere by nothing else.
 */
export async function requireCheckoutAnchor(
  request: Parameters<typeof resolveTrustedCheckoutServerEntryAnchor>[0],
): Promise<string | null> {
  const { item } = request;
  if (item.eventType === 'checkin_create') return null;
  const { serverEntryId, errorCode, errorMessage } = await resolveTrustedCheckoutServerEntryAnchor(request);
  if (errorCode) throw buildCheckoutAnchorRetry(item, errorCode, errorMessage ?? errorCode);
  return serverEntryId;
}
