import { KIOSK_MARKS, type OpenCanonicalSession } from '@/database/offlineV2';
import {
  isMobileNativeAttendanceAuthorityActive,
  NO_ACTIVE_SESSION,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { readSignedInWorker } from '@/store/signedIn';
import type { KioskSession } from './types';

/** The core may take down an arrival a while after the kiosk has. */
const RECORDED_WITHIN_MS = 60_000;

/** The core knows the company of nobody but the worker who is signed in. */
function visitOf({ workerId, projectId, projectName }: KioskSession) {
  return { workerId, projectId, projectName, companyId: readSignedInWorker()?.companyId };
}

type Arrival = Pick<KioskSession, 'checkInTime' | 'clockOffsetMs'>;

/** Answers the id under which the check-in is queued, and his arrival where he was at work already. */
export async function queueKioskCheckIn(
  session: KioskSession,
): Promise<Pick<KioskSession, 'localEntryId'> & Partial<Arrival>> {
  const { workerId, projectId } = session;
  if (!isMobileNativeAttendanceAuthorityActive()) {
    const source = KIOSK_MARKS.source;
    return { localEntryId: await offlineSyncService.createLocalTimeEntry(workerId, projectId, null, null, source) };
  }
  const operationId = generateOperationId('checkin');
  const answer = await submitNativeAuthorityCheckIn({
    ...visitOf(session),
    operationId,
    reasonCode: KIOSK_MARKS.checkIn,
    reasonMessage: 'Kiosk check-in delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_kiosk_checkin_rejected');
  const localEntryId = typeof answer.outboxId === 'string' ? answer.outboxId : answer.operationId;
  // The core names the check-in of the visit that goes on.
  const earlier = answer.operationId === operationId ? null : await findArrival(workerId).catch(() => null);
  return { localEntryId, ...earlier };
}

async function findArrival(workerId: string): Promise<Arrival | null> {
  const companyId = readSignedInWorker()?.companyId ?? '';
  const open = await offlineSyncService.offlineV2Store?.getOpenEntryForWorker(companyId, workerId);
  return open ? { checkInTime: open.checkInTs, clockOffsetMs: open.clockOffsetMs } : null;
}

/** How the ledger tells a visit that was over before its worker left by the kiosk; null where it does not. */
export async function findEndedVisit(session: KioskSession): Promise<OpenCanonicalSession | null> {
  const { workerId, projectId, checkInTime: checkInTs, localEntryId: entryId } = session;
  const visit = { companyId: readSignedInWorker()?.companyId ?? '', workerId, projectId, checkInTs, entryId };
  try {
    // The core may have kept its end to itself until now.
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
    const linkage = { ...visit, requireOpen: false, toleranceMs: RECORDED_WITHIN_MS };
    return (await offlineSyncService.offlineV2Store?.resolveEntryLinkage(linkage))?.entry ?? null;
  } catch {
    return null;
  }
}

export async function queueKioskCheckOut(session: KioskSession, checkOutTime: number): Promise<void> {
  if (!isMobileNativeAttendanceAuthorityActive()) {
    await offlineSyncService.updateLocalTimeEntry(session.localEntryId, checkOutTime, null, null);
    // It was recorded as forgotten, and not as a departure.
    if (await isForgotten(session.checkInTime, checkOutTime)) throw new Error(NO_ACTIVE_SESSION);
    return;
  }
  const answer = await submitNativeAuthorityCheckOut({
    ...visitOf(session),
    reasonCode: KIOSK_MARKS.checkOut,
    reasonMessage: 'Kiosk check-out delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_kiosk_checkout_rejected');
}
