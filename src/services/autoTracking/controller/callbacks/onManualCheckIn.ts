/*
 * Begins a visit because the worker himself asks for it. A missing worker id and the self-check
 * policy can refuse him first; after that either the native core is asked or recordManualCheckIn
 * takes over. Once the core accepts, the explicit duty stop is lifted, two syncs are set off and
 * the sensors start. Errors on the native path become refusals, so there the caller reads the
 * result instead of catching.
 */
import type { WorkSite } from '#platform/attendanceCore';
import {
  isMobileNativeAttendanceAuthorityActive,
  requestNativeAuthoritySync,
} from '@/services/attendanceCore/authoritySubmit';
import { resolveManualSelfCheckPolicy } from '@/services/attendanceMode/manualSelfCheckPolicy';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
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
import { startActivityPipeline } from './sensing';
import { recordManualCheckIn } from './withoutCore/manualCheckIn';

/**
 * Report stage for a policy block, an overlapping submission and an answer without acceptance; the
 * error code tells the overlap from the others.
 */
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

  // The block message itself is returned as the error, so the caller gets a text here and not a
  // fixed code.
  const policy = resolveManualSelfCheckPolicy(scope.evaluation.runtime);
  if (policy.blockMessage) {
    report(REJECTED, 'failure', REJECTED, { reason: policy.blockMessage });
    host.refreshSeamlessState();
    return refused(policy.blockMessage);
  }
  if (!isMobileNativeAttendanceAuthorityActive()) return recordManualCheckIn(call);
  // The two fields are picked out because submitCheckIn spreads its policy into the command;
  // passing the whole policy would send the rest of it along.
  const { canSelfClock, requiresSupervisorApproval } = policy;
  return submitCheckIn(call, { canSelfClock, requiresSupervisorApproval });
}

async function submitCheckIn(
  call: Call,
  policy: { canSelfClock: boolean; requiresSupervisorApproval: boolean },
): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  // No await lies between this test and raising the flag, so two quick requests cannot both be
  // submitted. The return comes before the try and leaves the running submission's flag up.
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
    // A missing verdict is refused like a rejection. The error is the reason, else the progress,
    // else the fixed code: an answer with only progress 'queued' gives 'queued'.
    if (answer.accepted !== true) {
      const reason = answer.reason || answer.progress;
      report(REJECTED, 'failure', REJECTED, { reason: reason || 'pending_unknown' });
      return refused(reason || 'native_manual_checkin_pending_unknown');
    }

    // Waits for the acceptance, so that a refused check-in leaves the duty stop in force.
    await timeTrackingService.clearExplicitDutyStop(call.owner.companyId, call.workerId);
    report('native_manual_checkin_success', 'success', null, nativeIdsOf(answer));
    void requestNativeAuthoritySync('manual_checkin');
    void ignoringFailure(() => offlineSyncService.sync());
    // Handles its own failures, so a sensor that does not start cannot turn the accepted check-in
    // into a refusal.
    await startActivityPipeline(call, 'manual');
    return PERSISTED;
  } catch (error) {
    const message = errorText(error);
    report('native_manual_checkin_failed', 'failure', 'native_manual_checkin_failed', { message });
    return refused(message);
  } finally {
    // Lowered before the refresh, so that the refreshed state does not show a submission still
    // under way.
    host.isCheckInSubmitting = false;
    host.refreshSeamlessState();
  }
}
