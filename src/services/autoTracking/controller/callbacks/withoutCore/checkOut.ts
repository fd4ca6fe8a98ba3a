/*
 * Records the end of a visit where the native core does not decide attendance. With the offline
 * ledger the phone alone records it. Otherwise the server is asked, and the phone steps in when it
 * is offline, when no entry is known for today or when the request fails. Failures of the phone's
 * own check-out are reported and thrown on.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { callAs } from '@/services/foundation/callAs';
import { forgetEarlyRinging } from '@/services/notifications/attendanceDutyReminders/earlyRinging';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import { dropUndefined } from '@/utils/plainData';
import { type Call, ignoringFailure, noteFallback, PERSISTED, refused, type SeamlessCallbackResult } from '../call';
import type { CheckOut } from '../onAutoCheckOut';
import { getCurrentLocationString, stopSensing } from '../sensing';

/**
 * The host is updated only when the record resolves, be it with a refusal; after a rejection its
 * flag stays, so the visit still counts as open.
 */
export async function recordCheckOut(call: CheckOut): Promise<SeamlessCallbackResult> {
  const result = isOfflineV2Enabled() ? await recordInLedger(call) : await recordWithServer(call);
  call.host.hasLocalCheckIn = false;
  call.host.refreshSeamlessState();
  return result;
}

/** Rejects with the reason when the phone cannot record the check-out. */
async function recordOnPhone({ isExplicitStop, context }: CheckOut, otherwise: string) {
  const { decisionTimestampMs } = context;
  const result = await timeTrackingService.checkOut(undefined, { automatic: !isExplicitStop, decisionTimestampMs });
  // Turns a failed result into an error, which lets both callers report it in their catch block.
  if (!result.success) throw new Error(result.error || otherwise);
  noteFallback(context, result);
  return result;
}

async function recordInLedger(call: CheckOut): Promise<SeamlessCallbackResult> {
  const { report } = call;
  report('local_first_checkout_start', 'info', null, { strategy: 'offline_v2_local_first' });
  try {
    const { fallbackStep, operationId } = await recordOnPhone(call, 'Local-first check-out failed');
    report('local_first_checkout_success', 'success', null, { fallbackStep, operationId });
    return PERSISTED;
  } catch (error) {
    report('local_first_checkout_failed', 'failure', 'local_first_checkout_failed', { message: errorText(error) });
    throw error;
  }
}

async function recordWithServer(call: CheckOut): Promise<SeamlessCallbackResult> {
  const { host, report, isExplicitStop } = call;
  // Comes before the position and the request. It ignores failures of the sensors, so they cannot
  // hold back the check-out.
  await stopSensing();
  // The worker's own stop does not wait for a position; the undefined is later dropped from the
  // command.
  const location = isExplicitStop ? undefined : await getCurrentLocationString(call.projectId);
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkout_start', 'info', null, { reason: 'device_offline' });
    return recordInstead(call, 'offline_direct_local_checkout', 'Offline local check-out failed');
  }

  const entry = host.todayEntry();
  if (!entry) {
    // Refuses only when the host's flag and the session both say that there is no visit. One of
    // them is enough for the phone to try the check-out.
    if (!host.hasLocalCheckIn && !timeTrackingService.isCheckedIn()) return refused('checkout_not_persisted');
    report('no_server_entry_local_fallback', 'info');
    return recordInstead(call, 'local_fallback', 'Local fallback check-out failed');
  }
  // Done before the request and outside the try, so if this fails the server is not asked and no
  // fallback runs.
  if (isExplicitStop) await timeTrackingService.stopExplicitDuty(call.projectId);
  try {
    await askServerForCheckOut(call, entry._id, location);
  } catch (error) {
    report('server_mutation_failed', 'failure', 'server_checkout_failed', { message: errorText(error) });
    // recordInstead has already reported the phone's own error, so the caller gets one message
    // that covers both failures.
    return recordInstead(call, 'local_fallback', '').catch(() => {
      throw new Error('Check-out failed: both Convex and local fallback failed');
    });
  }
  report('server_mutation_success', 'success', null, { serverEntryId: entry._id });
  if (isExplicitStop) void forgetEarlyRinging();
  // The server holds the check-out by now, so the local session is reset and not checked out a
  // second time. A failed reset does not undo the success.
  await ignoringFailure(() => timeTrackingService.forceReset(false));
  return PERSISTED;
}

function askServerForCheckOut({ operationId, owner }: Call, id: string, location: string | undefined) {
  // The operation id doubles as idempotency key, so a repeat under the same id can be recognised
  // as the same check-out.
  const command = { id, source: 'auto', operationId, idempotencyKey: operationId, location };
  return callAs(owner, 'timeEntries:checkOut', dropUndefined(command));
}

/**
 * The stage is the stem of both reports: 'local_fallback' becomes 'local_fallback_success' or
 * 'local_fallback_failed'.
 */
async function recordInstead(call: CheckOut, stage: string, otherwise: string): Promise<SeamlessCallbackResult> {
  try {
    const { fallbackStep, operationId: fallbackOperationId } = await recordOnPhone(call, otherwise);
    call.report(`${stage}_success`, 'success', null, { fallbackStep, fallbackOperationId });
    return PERSISTED;
  } catch (error) {
    call.report(`${stage}_failed`, 'failure', 'local_fallback_checkout_failed', { message: errorText(error) });
    throw error;
  }
}
