/*
 * Passes a worker's check-in or check-out straight to the time tracking service, then has the
 * acting view reload its entries. Both ways end in one helper, which refreshes after a success
 * only and hands the service's own result back.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { timeTrackingService } from '../timeTrackingService';
import type { CheckInOptions, CheckInResult, CheckOutResult, ServerOpenEntry } from '../timeTrackingService/types';
import { type ActingView, warn } from './nativeManualCommand';

export async function checkIn(
  view: ActingView,
  { projectId, projectName, workerId }: { projectId: string; projectName: string; workerId: string },
  options: CheckInOptions,
  serverEntry?: ServerOpenEntry | null,
): Promise<CheckInResult> {
  // Where there is a ledger, it knows better than the server which visit is open.
  const known = isOfflineV2Enabled() ? undefined : serverEntry;
  const result = await timeTrackingService.checkIn(projectId, projectName, workerId, known, options);
  return showing(view, 'Check-in', result);
}

export async function checkOut(view: ActingView, reason?: string): Promise<CheckOutResult> {
  return showing(view, 'Check-out', await timeTrackingService.checkOut(reason));
}

async function showing<Result extends CheckInResult>(view: ActingView, action: string, result: Result) {
  const failure = `${action} entries refresh failed after service success`;
  // A rejected refresh goes to the handler that warn makes, under a text saying that the service
  // itself had succeeded. Awaited, so the caller gets the result after the refresh has settled.
  if (result.success) await view.refreshEntries().catch(warn(failure));
  return result;
}
