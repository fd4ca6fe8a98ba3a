/*
 * Records a check-in that the worker asked for by hand, trying up to three places in turn. With
 * the offline ledger enabled it goes there first; if that is off or fails, the server is asked,
 * and the phone records the visit when it is offline or when the server's refusal is not a
 * suppressed conflict. Success starts the activity pipeline, and the host's state is refreshed
 * after either outcome.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { extractCheckInConflictInfo } from '@/services/offlineSync/syncErrors';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import { type Call, PERSISTED, refused, type SeamlessCallbackResult } from '../call';
import { getCurrentLocationString, startActivityPipeline } from '../sensing';
import { suppressTypedCheckInConflict } from './conflict';
import type { ServerCheckInAnswer } from './policy';
import { adoptServerCheckIn, askServerForCheckIn, recordOnPhone } from './serverCheckIn';

/** The server is asked also where the ledger does not take the visit. */
export async function recordManualCheckIn(call: Call): Promise<SeamlessCallbackResult> {
  // The flag is tested first, so with it off the ledger is not touched; a false answer from the
  // ledger falls through to the server.
  const isRecorded = isOfflineV2Enabled() && (await recordInLedger(call));
  const result = isRecorded ? PERSISTED : await recordWithServer(call);
  if (result.success) await startActivityPipeline(call, 'manual');
  call.host.refreshSeamlessState();
  return result;
}

async function recordInLedger({ projectId, projectName, workerId, host, report }: Call): Promise<boolean> {
  const held = timeTrackingService.getActiveSession();
  // Holding 'A' and asking for 'B' is a transition. Holding 'A' and asking for 'A', or holding
  // nothing, goes through a plain checkIn.
  const transitionAttempted = held !== null && held.projectId !== projectId;
  const mode = 'manual';
  report('local_first_checkin_start', 'info', null, { strategy: 'offline_v2_local_first', mode });
  const result = transitionAttempted
    ? await timeTrackingService.transitionToProject(projectId, projectName, workerId!)
    : await timeTrackingService.checkIn(projectId, projectName, workerId!);
  if (!result.success) {
    const metadata = { message: result.error || 'unknown', replicationStatus: result.replicationStatus };
    const errorCode = 'local_first_checkin_failed';
    report(errorCode, 'failure', errorCode, { ...metadata, transitionAttempted });
    return false;
  }
  // Set after the success test, so a failed ledger attempt leaves the host's flag as it was before
  // the server is asked.
  host.hasLocalCheckIn = true;
  const { fallbackStep, operationId } = result;
  report('local_first_checkin_success', 'success', null, { fallbackStep, operationId, mode, transitionAttempted });
  return true;
}

async function recordWithServer(call: Call): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  const location = await getCurrentLocationString(call.projectId);
  // The status is read after waiting for the location, so a connection lost during that wait still
  // leads to the phone.
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkin_start', 'info', null, { reason: 'device_offline' });
    const result = await recordInstead(call, 'offline_direct', 'offline_direct_local_checkin_failed');
    if (result.success) report('offline_direct_local_checkin_success', 'success');
    return result;
  }

  let answer: ServerCheckInAnswer;
  // The try covers the request alone. Once the server has accepted, a failure while adopting its
  // answer must not reach recordInstead, which would record the same visit on the phone as well.
  try {
    answer = await askServerForCheckIn(call, 'manual', location);
  } catch (error) {
    report('server_mutation_failed', 'failure', 'server_checkin_failed', { message: errorText(error) });
    const isSuppressed = await suppressTypedCheckInConflict(call, {
      conflict: extractCheckInConflictInfo(error),
      todayEntry: host.todayEntry(),
      isExplicitTransition: false,
      triggerReason: 'manual_checkin',
      reconciliationMode: null,
    });
    // False means that this was no conflict to suppress, so the phone records the visit. After a
    // suppressed conflict another visit is already open, and recording here would add a second
    // one.
    if (!isSuppressed) return recordInstead(call, 'server_mutation_failed', 'local_fallback_failed');
    host.hasLocalCheckIn = false;
    return refused('manual_checkin_conflict_suppressed');
  }
  report('server_mutation_success', 'success', null, { locationAvailable: location !== undefined });
  await adoptServerCheckIn(call, answer, 'manual');
  return PERSISTED;
}

async function recordInstead(
  call: Call,
  stagePrefix: 'server_mutation_failed' | 'offline_direct',
  failureStage: string,
): Promise<SeamlessCallbackResult> {
  // Turns a rejection of recordOnPhone into a refused result, so the caller reads success or
  // failure from the value alone.
  try {
    await recordOnPhone(call, stagePrefix, {});
    return PERSISTED;
  } catch (error) {
    const message = errorText(error);
    call.report(failureStage, 'failure', 'local_fallback_checkin_failed', { message });
    return refused(message);
  }
}
