import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { KIOSK_MARKS, type KioskBacklog } from '@/database/offlineV2';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { useAuthStore } from '@/store/authStore';
import { isInternalRole } from '@/utils/internalRoles';
import type { OfflineSyncService } from './offlineSyncService';

/**
 * The one exception to the rule that a worker's rows wait for that worker: an admin or manager who is signed in records
 * and sends what the company's kiosk took down for others. Each row keeps its own worker.
 */
export function keepsKioskOf(engine: OfflineSyncService, companyId: string | null | undefined): boolean {
  const isOfCompany = Boolean(companyId) && engine.getAuthenticatedCompanyId() === companyId;
  return isOfCompany && isInternalRole(useAuthStore.getState().user?.role);
}

/** The unsent rows in the keeping of whoever is signed in, by their workers. */
export async function listKioskBacklog(engine: OfflineSyncService): Promise<KioskBacklog[]> {
  const { companyId, workerId } = engine.resolveCriticalTelemetryContext();
  const store = engine.offlineV2Store;
  if (!store || !companyId || !workerId || !keepsKioskOf(engine, companyId)) return [];
  return store.listKioskBacklog(companyId, workerId);
}

const reasonOf = (row: NativeAttendanceOutboxRow) => normalizeNativeAttendancePayload(row.payload).reasonCode;

/**
 * Whether a row of the native core is in the keeping of whoever is signed in. An interruption is known by its visit's
 * check-in, which stands in the ledger or among the rows listed with it.
 */
export async function isInKioskCustody(
  engine: OfflineSyncService,
  row: NativeAttendanceOutboxRow,
  listed: readonly NativeAttendanceOutboxRow[] = [],
): Promise<boolean> {
  const payload = normalizeNativeAttendancePayload(row.payload);
  const companyId = payload.companyId ?? row.companyId;
  const workerId = payload.workerId ?? row.workerId;
  if (!companyId || !workerId || !keepsKioskOf(engine, companyId)) return false;
  if (payload.action !== 'session_interrupted') {
    return payload.reasonCode === KIOSK_MARKS.checkIn || payload.reasonCode === KIOSK_MARKS.checkOut;
  }

  const origin = payload.originCheckInOperationId;
  if (!origin) return false;
  if (listed.some((other) => other.operationId === origin && reasonOf(other) === KIOSK_MARKS.checkIn)) return true;
  // A ledger that cannot be read leaves the row waiting.
  const isKiosk = await engine.offlineV2Store?.isKioskOperation(companyId, workerId, origin).catch(() => false);
  return isKiosk === true && keepsKioskOf(engine, companyId);
}
