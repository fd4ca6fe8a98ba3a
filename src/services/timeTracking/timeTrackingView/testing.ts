import { WORKER } from '@simulator/testing/attendanceCore';
import { createLocalAttendanceHistory } from '@/services/hours/localAttendanceHistory';
import { deriveAttendanceDisplayTruth } from '../attendanceDisplayTruth';
import { followPresentAttendance, presentAttendance } from '../presentAttendance';

/** What any screen says of the worker's attendance when it is opened now. */
export async function whatScreensSay() {
  const list = createLocalAttendanceHistory();
  const ends = [followPresentAttendance(), list.follow('own', WORKER)];
  while (list.stateOf('own').loading || !presentAttendance.getState().projection) {
    await new Promise((resolve) => setImmediate(resolve));
  }
  const { session, projection, isProjectionStale } = presentAttendance.getState();
  const { activeSession, isCheckedIn, todayHours } = deriveAttendanceDisplayTruth({
    canonical: { ...list.stateOf('own').page, readState: 'ready', coverage: 'complete' },
    localActiveSession: session,
    nativeProjection: projection,
    nativeProjectionStale: isProjectionStale,
    currentCompanyId: WORKER.companyId,
    currentWorkerId: WORKER.workerId,
  });
  for (const end of ends) end();
  return { isCheckedIn, at: activeSession?.projectId, since: activeSession?.checkInTime, todayHours };
}
