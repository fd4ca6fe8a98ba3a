import { keyValue } from '#platform/keyValue';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { requestNativeAuthoritySync } from '@/services/attendanceCore/authoritySubmit';
import { callAs } from '@/services/foundation/callAs';
import { captureSession } from '@/store/signedIn';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';
import { offlineSyncPartner } from './partners';
import { isUsableConvexTimeEntryId } from './serverTimeEntries';
import { retryWithBackoff, withTimeout } from './timing';

const COMPANY_KEY = '@user_company_id';
const MAX_NATIVE_ROWS = 25;

export async function isWorkerCheckedIn(engine: OfflineSyncService, workerId: string): Promise<boolean> {
  const store = engine.offlineV2Store;
  if (store) {
    const companyId = engine.getAuthenticatedCompanyId();
    if (!companyId) return false;
    if (await store.hasActiveSessionForWorker(companyId, workerId).catch(() => false)) return true;
  } else {
    const today = await offlineSyncPartner('offlineDb').getTodayEntry(workerId);
    if (today && (today.check_out ?? null) === null) return true;
  }
  return engine.hasActiveSessionFromStoredPointer(workerId);
}

/** Only a pointer that stands on its own: a mirror of the ledger says nothing that the ledger does not. */
export async function hasActiveSessionFromStoredPointer(workerId: string): Promise<boolean> {
  try {
    const { session, pointerKind } = await activeSessionPointer.read();
    const isOwn = session?.workerId === workerId && pointerKind !== 'offline_v2_mirror';
    return isOwn && session.date === toRomaniaDateKey(phoneTime.now());
  } catch {
    return false;
  }
}

/** Tells the server that the worker's open visits go on. Never rejects. */
export async function sendSessionHeartbeat(): Promise<void> {
  try {
    for (const { worker_id, convex_id: entryId } of await offlineSyncPartner('offlineDb').getOpenTimeEntries()) {
      const session = captureSession();
      if (worker_id !== session.workerId || !isUsableConvexTimeEntryId(entryId)) continue;
      await withTimeout(callAs(session, 'timeEntries:sessionHeartbeat', { entryId })).catch(() => undefined);
    }
  } catch {
    // The next pass sends the next one.
  }
}

/** Has the native core, which closes visits, do so soon. The server is not told from here, so the answer is always no. */
export async function tryServerCheckOut(engine: OfflineSyncService): Promise<false> {
  if (!engine.isAttendanceCoreNativeAuthorityActive()) return false;
  await requestNativeAuthoritySync('force_reset_native_authority_checkout');
  await engine
    .materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS, {
      claimOwner: 'force_reset',
      attemptPhase: 'generic_early',
      deferToStartupRecovery: false,
    })
    .catch(() => undefined);
  return false;
}

export async function setCompanyId(companyId: string): Promise<void> {
  await retryWithBackoff(() => keyValue.setItem(COMPANY_KEY, companyId), 3, 500);
}
