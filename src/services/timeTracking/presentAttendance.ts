import { createStore } from 'zustand/vanilla';
import { appState } from '#platform/appState';
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import { loadLocalFallbackSession } from '@/services/sessionAuthority/stateRecoveryService/withoutLedger/fallbackSession';
import { consentOwner, onSessionOwnerChange, useAuthStore } from '@/store/authStore';
import { phoneTime } from '@/utils/time';
import { timeTrackingService } from './timeTrackingService';
import type { ActiveSession } from './timeTrackingService/types';

export interface PresentAttendance {
  /** As the time tracking service holds it; on a phone without the ledger, else as it was stored. */
  session: ActiveSession | null;
  /** What the native core last showed; null while it has not answered. */
  projection: AttendanceCoreUiProjection | null;
  /** The visit that the core shows is not the worker's present one. */
  isProjectionStale: boolean;
}

const UNKNOWN: PresentAttendance = { session: null, projection: null, isProjectionStale: false };

/** Read by every screen, so that no two of them show a different visit. */
export const presentAttendance = createStore<PresentAttendance>(() => UNKNOWN);

let followers = 0;
let stop: () => void = () => undefined;

/** Keeps it up to date as long as anybody follows. Answers the end. */
export function followPresentAttendance(): () => void {
  if (followers === 0) stop = follow();
  followers += 1;
  readSessionAgain();
  return () => {
    followers -= 1;
    if (followers > 0) return;
    stop();
    presentAttendance.setState(UNKNOWN);
  };
}

/** Another process may have begun or ended a visit while nobody looked. */
function readSessionAgain(): void {
  timeTrackingService.refreshActiveSessionFromStorage().catch(() => undefined);
}

function follow(): () => void {
  let isFollowed = true;
  let shownVisit: string | null = null;
  let shownSince = phoneTime.now();

  const show = (change: Partial<PresentAttendance>) => {
    const { session, projection } = { ...presentAttendance.getState(), ...change };
    const visit = String(projection?.activeSession?.startedAt);
    if (visit !== shownVisit) [shownVisit, shownSince] = [visit, phoneTime.now()];
    // The service judged what the core showed then. A visit that the core shows since is news.
    const { staleNativeProjection, updatedAt } = timeTrackingService.getAuthoritySnapshot();
    const isProjectionStale =
      projection?.blockingReasonCode === 'stale_native_projection' ||
      (staleNativeProjection === true && updatedAt > shownSince);
    presentAttendance.setState({ session, projection, isProjectionStale });
  };

  let newestSessionNews = 0;
  let fallback: ActiveSession | null = null;
  const showSession = async (session: ActiveSession | null) => {
    newestSessionNews += 1;
    const news = newestSessionNews;
    if (session) fallback = null;
    show({ session: session ?? fallback });
    if (session) return;
    const stored = await loadLocalFallbackSession(consentOwner(useAuthStore.getState()).workerId);
    if (!isFollowed || news !== newestSessionNews || stored === fallback) return;
    fallback = stored;
    show({ session: stored });
  };

  const stops = [
    timeTrackingService.subscribe((session) => void showSession(session)),
    appState.subscribe((state) => {
      if (state === 'active') readSessionAgain();
    }),
    onSessionOwnerChange(() => show({ projection: null })),
  ];
  if (isMobileNativeAttendanceAuthorityActive()) {
    stops.push(
      attendanceCoreSnapshotCoordinator.subscribe({
        subscriberId: 'present-attendance',
        onSnapshot: ({ projection }) => show({ projection }),
      }),
    );
    // The others may have been told already, and the next news be seconds away.
    attendanceCoreSnapshotCoordinator
      .requestRefresh('present_attendance')
      .then(({ projection }) => isFollowed && show({ projection }))
      .catch(() => undefined);
  }
  return () => {
    isFollowed = false;
    for (const end of stops) end();
  };
}
