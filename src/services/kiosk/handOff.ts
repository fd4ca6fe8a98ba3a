import { KIOSK_MARKS } from '@/database/offlineV2';
import {
  isMobileNativeAttendanceAuthorityActive,
  NO_ACTIVE_SESSION,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { readSignedInWorker } from '@/store/signedIn';
import type { KioskSession } from './types';

/** The core knows the company of nobody but the worker who is signed in. */
function visitOf({ workerId, projectId, projectName }: KioskSession) {
  return { workerId, projectId, projectName, companyId: readSignedInWorker()?.companyId };
}

/** Answers the id under which the check-in is queued. */
export async function queueKioskCheckIn(session: KioskSession): Promise<string> {
  if (!isMobileNativeAttendanceAuthorityActive()) {
    return offlineSyncService.createLocalTimeEntry(session.workerId, session.projectId, null, null, KIOSK_MARKS.source);
  }
  const answer = await submitNativeAuthorityCheckIn({
    ...visitOf(session),
    reasonCode: KIOSK_MARKS.checkIn,
    reasonMessage: 'Kiosk check-in delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_kiosk_checkin_rejected');
  return typeof answer.outboxId === 'string' ? answer.outboxId : answer.operationId;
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
