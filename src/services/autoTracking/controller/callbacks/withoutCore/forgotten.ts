import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';

/**
 * Leaves the end of a visit that its worker forgot to the office. Rejects if it goes on.
 * Without the ledger the next start lets go of it: a check-out would record all the hours since.
 */
export async function leaveForgottenVisit(): Promise<void> {
  if (!isOfflineV2Enabled()) return;
  const held = timeTrackingService.getActiveSession();
  if (!held || !(await isForgotten(held))) return;
  const { error } = await timeTrackingService.checkOut(undefined, { automatic: true });
  if (timeTrackingService.isCheckedIn()) throw new Error(error);
}
