import type { OpenCanonicalSession } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS, isSameArrival } from '@/database/offlineV2/sameVisit';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';

/** How long after its check-in an open visit of this phone counts for more than the server's, where no firm says so. */
export const PAYROLL_LOCAL_OPEN_ENTRY_HARD_WINDOW_MS = 57_600_000;

/** True while an open visit of this phone contradicts the server's: paid hours hang on it. */
export function shouldHardProtectLocalOpenEntries(
  openEntries: readonly Pick<OpenCanonicalSession, 'projectId' | 'checkInTs'>[],
  serverSession: Pick<ActiveSession, 'projectId' | 'checkInTime'>,
  now: number,
  { hardWindowMs = PAYROLL_LOCAL_OPEN_ENTRY_HARD_WINDOW_MS, toleranceMs = CHECKIN_TOLERANCE_MS } = {},
): boolean {
  const told = { projectId: serverSession.projectId, checkInTs: serverSession.checkInTime };
  return openEntries.some(({ projectId, checkInTs }) => {
    const checkIn = Number(checkInTs ?? Number.NaN);
    if (!Number.isFinite(checkIn) || now - checkIn > hardWindowMs) return false;
    return !isSameArrival({ projectId, checkInTs }, told, toleranceMs);
  });
}
