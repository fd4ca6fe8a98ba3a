import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';

/** The core has noticed that its worker leaves, and is not sure yet. */
export function isSeeingOff(projection: AttendanceCoreUiProjection | null | undefined): boolean {
  return Boolean(projection?.activeSession) && (projection?.pendingCheckOut?.remainingMs ?? 0) > 0;
}
