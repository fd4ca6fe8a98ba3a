import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { isSameOwner, readWorkerOfEndedSession } from '@/store/authStore';

export interface VisitOfEndedSession extends Pick<ActiveSession, 'projectId' | 'projectName' | 'checkInTime'> {
  companyId: string;
  workerId: string;
  /** The same at each press: the core carries it out once. */
  operationId: string;
}

/**
 * The visit in which the office has ended its worker's session, while nobody but he can end it. The core still has it,
 * whatever else has forgotten him.
 */
export async function findVisitOfEndedSession(): Promise<VisitOfEndedSession | null> {
  const worker = await readWorkerOfEndedSession();
  if (!worker) return null;
  const projection = await attendanceCoreModule.getUiProjection();
  const session = mapNativeProjectionToActiveSession(projection);
  const isHis = isSameOwner({ companyId: projection.companyId, workerId: session?.workerId }, worker);
  // Whom the core watches by itself it also sees leave.
  if (!session || !isHis || projection.trackingEnabled) return null;
  const { projectId, projectName, checkInTime } = session;
  return { ...worker, projectId, projectName, checkInTime, operationId: generateOperationId('checkout') };
}

/** Ends it now. The core keeps his departure until he signs in again. Rejects when it is not on record. */
export async function endVisitOfEndedSession({ checkInTime: _, ...visit }: VisitOfEndedSession): Promise<void> {
  const reasonCode = 'time_tracking_service_manual_checkout';
  const { accepted, reason } = await submitNativeAuthorityCheckOut({ ...visit, reasonCode });
  if (accepted !== true) throw new Error(reason ?? 'native_authority_checkout_rejected');
}
