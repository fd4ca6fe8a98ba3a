import { isOfflineV2Enabled } from '@/config/featureFlags';
import { cameByOffice } from '@/database/offlineV2/visitClock';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { getAttendanceContinuationState } from '@/services/attendanceMode/attendanceContinuationService';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { readSignedInWorker } from '@/store/signedIn';
import { officeTime } from '@/utils/time';
import { endOf, type ScheduledShift, startOf } from './shifts';

export interface OpenVisit {
  checkInTime: number;
  clockOffsetMs?: number;
  projectId?: string;
}

/** A worker may have stayed through an earlier shift of the day. A visit older than this was forgotten. */
const EARLIEST_ARRIVAL_MS = 12 * 3_600_000;

const arrivalOf = ({ checkInTime, clockOffsetMs }: OpenVisit) =>
  cameByOffice({ checkInTs: checkInTime, clockOffsetMs });

const isOlderThan = (shift: ScheduledShift, visit: OpenVisit) =>
  arrivalOf(visit) < startOf(shift) - EARLIEST_ARRIVAL_MS;

export function isVisitOf(shift: ScheduledShift, visit: OpenVisit): boolean {
  const isElsewhere = Boolean(shift.projectId && visit.projectId) && shift.projectId !== visit.projectId;
  return !isElsewhere && !isOlderThan(shift, visit) && arrivalOf(visit) < endOf(shift);
}

/** Where no core has ended a visit that the worker forgot, it does not keep him from his next shift. */
export async function isHeldBy(shift: ScheduledShift, believed: OpenVisit | null): Promise<boolean> {
  if (!believed || isMobileNativeAttendanceAuthorityActive()) return believed !== null;
  return !isOlderThan(shift, believed) && !(await isForgotten(believed));
}

/** Until it is longer than any shift, nothing else would end it. Rejects if it goes on. */
export async function leaveVisitBefore(shift: ScheduledShift, believed: OpenVisit | null): Promise<void> {
  if (!believed || !isOlderThan(shift, believed) || !isOfflineV2Enabled()) return;
  const { error } = await timeTrackingService.checkOut(undefined, { automatic: true, leavesEndToOffice: true });
  if (timeTrackingService.isCheckedIn()) throw new Error(error);
}

/**
 * Whether the visit that a check-out would end now is that shift's, and over with it. The core is asked where there is
 * one: what the application believes may be hours old, after a process that slept.
 */
export async function isVisitOverWith(shift: ScheduledShift, believed: OpenVisit | null): Promise<boolean> {
  if (!isMobileNativeAttendanceAuthorityActive()) return believed !== null && isVisitOf(shift, believed);
  const { confirmation } = await getAttendanceContinuationState();
  if (confirmation && !confirmation.endedAt && confirmation.maxEndTsUtc > officeTime.now()) return false;
  const open = mapNativeProjectionToActiveSession(await attendanceCoreModule.getUiProjection());
  return open !== null && open.workerId === readSignedInWorker()?.workerId && isVisitOf(shift, open);
}
