import { isAttendanceOperationallyActive, KIOSK_MARKS, type OpenCanonicalSession } from '@/database/offlineV2';
import {
  isMobileNativeAttendanceAuthorityActive,
  NO_ACTIVE_SESSION,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { interruptForgottenVisit, isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { phoneTime } from '@/utils/time';
import type { KioskSession } from './types';

/** The core may take down an arrival a while after the kiosk has. */
const RECORDED_WITHIN_MS = 60_000;

// The kiosk's company is named each time: the core knows that of nobody but the worker who is signed in, if any.

const visitOf = (companyId: string, { workerId, projectId, projectName }: KioskSession) => ({
  workerId,
  projectId,
  projectName,
  companyId,
});

type Arrival = Pick<KioskSession, 'checkInTime' | 'clockOffsetMs'>;

/** Answers the id under which the check-in is queued, and his arrival where he was at work already. */
export async function queueKioskCheckIn(
  companyId: string,
  session: KioskSession,
): Promise<Pick<KioskSession, 'localEntryId'> & Partial<Arrival>> {
  const { workerId, projectId } = session;
  if (!isMobileNativeAttendanceAuthorityActive()) {
    const open = await findOpenVisit(companyId, workerId);
    // At another site he comes anew.
    if (open?.projectId === projectId && !(await interruptForgotten(open)))
      return { localEntryId: open.entryId, ...arrivalOf(open) };
    const source = KIOSK_MARKS.source;
    return { localEntryId: await offlineSyncService.createLocalTimeEntry(workerId, projectId, null, null, source) };
  }
  const operationId = generateOperationId('checkin');
  const answer = await submitNativeAuthorityCheckIn({
    ...visitOf(companyId, session),
    operationId,
    reasonCode: KIOSK_MARKS.checkIn,
    reasonMessage: 'Kiosk check-in delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_kiosk_checkin_rejected');
  const localEntryId = typeof answer.outboxId === 'string' ? answer.outboxId : answer.operationId;
  // The core names the check-in of the visit that goes on.
  const earlier =
    answer.operationId === operationId ? null : await findOpenVisit(companyId, workerId).catch(() => null);
  return { localEntryId, ...(earlier && arrivalOf(earlier)) };
}

const arrivalOf = ({ checkInTs, clockOffsetMs }: OpenCanonicalSession): Arrival => ({
  checkInTime: checkInTs,
  clockOffsetMs,
});

async function findOpenVisit(companyId: string, workerId: string): Promise<OpenCanonicalSession | null> {
  return (await offlineSyncService.offlineV2Store?.getOpenEntryForWorker(companyId, workerId)) ?? null;
}

/** Leaves the end of a visit that its worker forgot to the office, as the core does. False for any other visit. */
async function interruptForgotten(visit: OpenCanonicalSession): Promise<boolean> {
  const store = offlineSyncService.offlineV2Store;
  return store !== null && (await interruptForgottenVisit(store, visit, phoneTime.now())) !== null;
}

/** How the ledger tells a visit that was over before its worker left by the kiosk; null where it does not. */
export async function findEndedVisit(companyId: string, session: KioskSession): Promise<OpenCanonicalSession | null> {
  const { workerId, projectId, checkInTime: checkInTs, localEntryId: entryId } = session;
  const visit = { companyId, workerId, projectId, checkInTs, entryId };
  try {
    // The core may have kept its end to itself until now.
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
    const linkage = { ...visit, requireOpen: false, toleranceMs: RECORDED_WITHIN_MS };
    return (await offlineSyncService.offlineV2Store?.resolveEntryLinkage(linkage))?.entry ?? null;
  } catch {
    return null;
  }
}

export async function queueKioskCheckOut(
  companyId: string,
  session: KioskSession,
  checkOutTime: number,
): Promise<void> {
  if (!isMobileNativeAttendanceAuthorityActive()) {
    const visit = await offlineSyncService.offlineV2Store?.getEntryForCheckout(companyId, session.localEntryId);
    const isOver = visit
      ? !isAttendanceOperationallyActive(visit.checkOutTs, visit.operationalState) || (await interruptForgotten(visit))
      : await isForgotten(session, checkOutTime);
    if (isOver) throw new Error(NO_ACTIVE_SESSION);
    await offlineSyncService.updateLocalTimeEntry(session.localEntryId, checkOutTime, null, null);
    return;
  }
  const answer = await submitNativeAuthorityCheckOut({
    ...visitOf(companyId, session),
    reasonCode: KIOSK_MARKS.checkOut,
    reasonMessage: 'Kiosk check-out delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_kiosk_checkout_rejected');
}
