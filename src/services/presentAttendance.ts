/*
 * Merges the session of the time tracking service and the projection of the native core into one
 * shared store. The first follower starts the subscriptions, and the last one to leave ends them
 * and resets the store. The native core is subscribed to only while it has authority over
 * attendance; otherwise the projection stays null.
 */
import { createStore } from 'zustand/vanilla';
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { onSessionOwnerChange } from '../store/authStore';
import { buildStableSnapshotSignature } from '../utils/stableSnapshotSignature';
import { isMobileNativeAttendanceAuthorityActive } from './attendanceCore/authoritySubmit';
import { attendanceCoreSnapshotCoordinator } from './attendanceCore/snapshotCoordinator';
import { timeTrackingService } from './timeTrackingService';
import type { ActiveSession } from './timeTrackingService/types';

export interface PresentAttendance {
  /** As the time tracking service holds it. */
  session: ActiveSession | null;
  /** What the native core last showed; null while it has not answered. */
  projection: AttendanceCoreUiProjection | null;
  isProjectionStale: boolean;
}

const UNKNOWN: PresentAttendance = { session: null, projection: null, isProjectionStale: false };

/** Read by every screen, so that no two of them show a different visit. */
export const presentAttendance = createStore<PresentAttendance>(() => UNKNOWN);

let followers = 0;
let stop: () => void = () => undefined;

/** Keeps it up to date as long as anybody follows. Answers the end. */
export function followPresentAttendance(): () => void {
  // Subscribing before the count goes up means that a start that throws leaves the count at 0, and
  // the next follower tries again.
  if (followers === 0) stop = follow();
  followers += 1;
  // Call this once per follower, since each call lowers the count. With two followers the first
  // call goes from 2 to 1 and returns; the second reaches 0 and stops.
  return () => {
    followers -= 1;
    if (followers > 0) return;
    stop();
    presentAttendance.setState(UNKNOWN);
  };
}

function follow(): () => void {
  const readStale = (projection: AttendanceCoreUiProjection | null) =>
    projection?.blockingReasonCode === 'stale_native_projection' ||
    timeTrackingService.getAuthoritySnapshot().staleNativeProjection === true;
  const stops = [
    timeTrackingService.subscribe((session) => {
      // The projection does not change here, but staleness also depends on the service's authority
      // snapshot, so it is worked out again.
      presentAttendance.setState(({ projection }) => ({ session, isProjectionStale: readStale(projection) }));
    }),
    onSessionOwnerChange(() => presentAttendance.setState({ projection: null })),
  ];
  if (isMobileNativeAttendanceAuthorityActive()) {
    stops.push(
      attendanceCoreSnapshotCoordinator.subscribe({
        subscriberId: 'present-attendance',
        onSnapshot: ({ projection }) => {
          const shown = presentAttendance.getState().projection;
          // An equal projection keeps the old object, so readers that compare by identity see no
          // change. Staleness is still taken from the new one.
          const isSame = buildStableSnapshotSignature(projection) === buildStableSnapshotSignature(shown);
          presentAttendance.setState({
            projection: isSame ? shown : projection,
            isProjectionStale: readStale(projection),
          });
        },
      }),
    );
  }
  return () => {
    for (const end of stops) end();
  };
}
