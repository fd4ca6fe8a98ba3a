import type { AttendancePrivacyDutyStop } from '#platform/attendanceCore';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { isVisitOver, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import {
  mapNativeProjectionToActiveSession,
  sessionsMatch,
} from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { isSameOwner, readWorkerOfEndedSession } from '@/store/authStore';
import { isKioskOpen } from '@/store/openKiosk';
import { readSignedInWorker } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { putDutyStop } from './timeTrackingService/dutyStop';
import { SIDECAR_STOP_LIMIT_MS } from './timeTrackingService/sidecars';

export interface VisitOfEndedSession extends Pick<ActiveSession, 'projectId' | 'projectName' | 'checkInTime'> {
  companyId: string;
  workerId: string;
  /** The same at each press: the core carries it out once. */
  operationId: string;
}

/**
 * The visit in which its worker's session has ended, or in which he has to update the application first. The core still has
 * it, whatever else has forgotten him.
 */
export async function findVisitOfEndedSession(hasToUpdate = false): Promise<VisitOfEndedSession | null> {
  // Whoever stands before a kiosk would end its manager's day.
  if (await isKioskOpen()) return null;
  const worker = (hasToUpdate && readSignedInWorker()) || (await readWorkerOfEndedSession());
  if (!worker) return null;
  const projection = await attendanceCoreModule.getUiProjection();
  const session = mapNativeProjectionToActiveSession(projection);
  if (!session || !isSameOwner({ companyId: projection.companyId, workerId: session.workerId }, worker)) return null;
  const { projectId, projectName, checkInTime } = session;
  return { ...worker, projectId, projectName, checkInTime, operationId: generateOperationId('checkout') };
}

/**
 * Ends it now. The core keeps his departure until he signs in again. Answers when he left, or null where the core had
 * ended the visit without a departure. Rejects when it goes on.
 */
export async function endVisitOfEndedSession(visit: VisitOfEndedSession): Promise<number | null> {
  const { checkInTime: _, ...command } = visit;
  // A core that is slow to answer must not hold his departure up.
  const dutyStop = await answerWithin(createStopOf(visit), SIDECAR_STOP_LIMIT_MS).catch(() => null);
  const reasonCode = 'time_tracking_service_manual_checkout';
  const answer = await submitNativeAuthorityCheckOut({ ...command, reasonCode }).catch((error: unknown) => ({
    accepted: false,
    reason: errorText(error),
  }));
  // The core may have failed after its work, now or at an earlier press, or have seen him leave meanwhile.
  const departure = await findDeparture(visit).catch(() => null);
  if (departure === null && answer.accepted !== true) {
    if (isVisitOver(answer.reason)) return null;
    throw new Error(answer.reason ?? 'native_authority_checkout_rejected');
  }
  // Not before: a visit that goes on has to be seen to end.
  if (dutyStop) await answerWithin(putDutyStop(dutyStop), SIDECAR_STOP_LIMIT_MS);
  return departure ?? phoneTime.now();
}

/** Once his location is on again the core would check in whoever is still on the site. Null where it checks nobody in. */
async function createStopOf({ companyId, workerId }: VisitOfEndedSession): Promise<AttendancePrivacyDutyStop | null> {
  const { mode, automationLifecycleKind, privacySensingPermission } = await attendanceCoreModule.getUiProjection();
  const dutyId = privacySensingPermission?.dutyId;
  if (!dutyId || mode === 'manual' || automationLifecycleKind === 'manual_only') return null;
  return { companyId, workerId, dutyId, stoppedAt: phoneTime.now() };
}

async function findDeparture(visit: VisitOfEndedSession): Promise<number | null> {
  const { recentTransition: latest } = await attendanceCoreModule.getUiProjection();
  const { workerId, projectId, checkInTs, checkOutTs } = latest ?? {};
  if (!workerId || !projectId || !checkInTs || !checkOutTs) return null;
  return sessionsMatch({ workerId, projectId, checkInTime: checkInTs }, visit) ? checkOutTs : null;
}
