import { WORKER } from '@simulator/testing/attendanceCore';
import { createLocalAttendanceHistory } from '@/services/hours/localAttendanceHistory';
import { deriveAttendanceDisplayTruth } from '../attendanceDisplayTruth';
import { followPresentAttendance, presentAttendance } from '../presentAttendance';
import { TimeTrackingView } from './index';

/** Answers once the worker could press a button there. */
export async function openAttendanceScreen() {
  const view = new TimeTrackingView();
  const hide = view.show();
  while (view.store.getState().isLoading) await new Promise((resolve) => setTimeout(resolve, 5));
  const leave = () => {
    hide();
    view.close();
  };
  return { view, leave };
}

/** He opens that screen, and presses its button: at a site he begins to work there, without one he has finished. */
export async function pressAttendance(site: { id: string; name: string } | null) {
  const { view, leave } = await openAttendanceScreen();
  try {
    return await (site ? view.checkIn(site.id, site.name) : view.checkOut(undefined, view.store.getState().session));
  } finally {
    leave();
  }
}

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
