import type { WorkSite } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import {
  isMobileNativeAttendanceAuthorityActive,
  requestNativeAuthoritySync,
} from '@/services/attendanceCore/authoritySubmit';
import { resolveManualSelfCheckPolicy } from '@/services/attendanceMode/manualSelfCheckPolicy';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { extractCheckInConflictInfo } from '@/services/offlineSync/syncErrors';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import {
  beginCall,
  type Call,
  type CallbackScope,
  ignoringFailure,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from './call';
import { nativeIdsOf, submitToCore } from './nativeCommand';
import type { ServerCheckInAnswer } from './policy';
import { getCurrentLocationString, startActivityPipeline } from './sensing';
import { suppressTypedCheckInConflict } from './withoutLedger/conflict';
import { adoptServerCheckIn, askServerForCheckIn, recordOnPhone } from './withoutLedger/serverCheckIn';

const REJECTED = 'native_manual_checkin_rejected';

/** The worker himself says that he begins here. */
export async function onManualCheckIn(
  scope: CallbackScope,
  site: WorkSite,
  context: SeamlessCallbackContext = {},
): Promise<SeamlessCallbackResult> {
  const call = beginCall(scope, 'onManualCheckIn', site, context);
  const { host, report } = call;
  report('manual_callback_received', 'info');
  if (!call.workerId) {
    host.refreshSeamlessState();
    return refused('manual_checkin_not_persisted');
  }

  const policy = resolveManualSelfCheckPolicy(scope.evaluation.runtime);
  if (policy.blockMessage) {
    report(REJECTED, 'failure', REJECTED, { reason: policy.blockMessage });
    host.refreshSeamlessState();
    return refused(policy.blockMessage);
  }
  if (isMobileNativeAttendanceAuthorityActive()) {
    const { canSelfClock, requiresSupervisorApproval } = policy;
    return submitCheckIn(call, { canSelfClock, requiresSupervisorApproval });
  }

  const isRecorded = isOfflineV2Enabled() && (await recordInLedger(call));
  const result = isRecorded ? PERSISTED : await recordWithServer(call);
  if (result.success) await startActivityPipeline(call, 'manual');
  host.refreshSeamlessState();
  return result;
}

async function submitCheckIn(
  call: Call,
  policy: { canSelfClock: boolean; requiresSupervisorApproval: boolean },
): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  if (host.isCheckInSubmitting) {
    report(REJECTED, 'failure', 'native_manual_authority_in_flight');
    return refused('native_manual_authority_in_flight');
  }
  host.isCheckInSubmitting = true;
  try {
    const answer = await submitToCore(call, 'native_manual_checkin', {
      action: 'checkin',
      ...policy,
      reasonCode: 'manual_checkin_native_authority',
      reasonMessage: 'Manual check-in confirmed in native authority mode',
    });
    if (answer.accepted !== true) {
      const reason = answer.reason || answer.progress;
      report(REJECTED, 'failure', REJECTED, { reason: reason || 'pending_unknown' });
      return refused(reason || 'native_manual_checkin_pending_unknown');
    }

    await timeTrackingService.clearExplicitDutyStop(call.owner.companyId, call.workerId);
    report('native_manual_checkin_success', 'success', null, nativeIdsOf(answer));
    void requestNativeAuthoritySync('manual_checkin');
    void ignoringFailure(() => offlineSyncService.sync());
    await startActivityPipeline(call, 'manual');
    return PERSISTED;
  } catch (error) {
    const message = errorText(error);
    report('native_manual_checkin_failed', 'failure', 'native_manual_checkin_failed', { message });
    return refused(message);
  } finally {
    host.isCheckInSubmitting = false;
    host.refreshSeamlessState();
  }
}

async function recordInLedger({ projectId, projectName, workerId, host, report }: Call): Promise<boolean> {
  const held = timeTrackingService.getActiveSession();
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
  host.hasLocalCheckIn = true;
  const { fallbackStep, operationId } = result;
  report('local_first_checkin_success', 'success', null, { fallbackStep, operationId, mode, transitionAttempted });
  return true;
}

async function recordWithServer(call: Call): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  const location = await getCurrentLocationString(call.projectId);
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkin_start', 'info', null, { reason: 'device_offline' });
    const result = await recordInstead(call, 'offline_direct', 'offline_direct_local_checkin_failed');
    if (result.success) report('offline_direct_local_checkin_success', 'success');
    return result;
  }

  let answer: ServerCheckInAnswer;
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
  try {
    await recordOnPhone(call, stagePrefix, {});
    return PERSISTED;
  } catch (error) {
    const message = errorText(error);
    call.report(failureStage, 'failure', 'local_fallback_checkin_failed', { message });
    return refused(message);
  }
}
