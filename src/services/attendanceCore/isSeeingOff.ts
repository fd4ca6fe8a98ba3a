import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { phoneTime } from '@/utils/time';

/** Once it is sure the core still needs a good position to end the visit. A phone in a cellar may find none all day. */
const LONGEST_WAIT_FOR_POSITION_MS = 10 * 60_000;

/** The core has noticed that its worker leaves, and has not ended his visit yet. */
export function isSeeingOff(projection: AttendanceCoreUiProjection | null | undefined): boolean {
  const departure = projection?.activeSession && projection.pendingCheckOut;
  if (!departure) return false;
  const { remainingMs, pendingSince, requiredOutsideDurationMs } = departure;
  const deadline = (pendingSince ?? Number.NaN) + (requiredOutsideDurationMs ?? 0);
  return (remainingMs ?? 0) > 0 || phoneTime.now() < deadline + LONGEST_WAIT_FOR_POSITION_MS;
}
