/*
 * Records a scheduled arrival where the native core does not decide attendance. With the offline
 * ledger the phone records first, either a new visit or a move from another project. Without it
 * the server is asked, and the phone records when it is offline or the request fails for a reason
 * other than a conflict or a policy. The sensors start only after one of these has succeeded. A
 * suppressed conflict ends as a refusal, while a missing worker id, a policy block or a failed
 * local record rejects.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from '@/services/offlineSync/syncErrors';
import { type CheckInOptions, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { errorText } from '@/utils/errorText';
import {
  type Call,
  noteFallback,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from '../call';
import type { Transition } from '../onAutoCheckIn';
import { getCurrentLocationString, startActivityPipeline } from '../sensing';
import { suppressTypedCheckInConflict } from './conflict';
import {
  isCheckInPolicyBlockError,
  keepPolicyBlock,
  keepScheduleFlag,
  POLICY_BLOCK_PREFIX,
  readPolicyFlags,
  type ServerCheckInAnswer,
  toUserFriendlyPolicyMessage,
} from './policy';
import { adoptServerCheckIn, askServerForCheckIn, recordOnPhone } from './serverCheckIn';

/**
 * Expects the caller to have judged open visits already; isMove says that one is still held and
 * may be left. Only the ledger branch makes use of it.
 */
export async function recordAutoCheckIn(
  call: Call,
  context: SeamlessCallbackContext,
  transition: Transition,
  entry: ServerTimeEntry | null | undefined,
  isMove: boolean,
): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  // Must come before the ledger branch, which relies on the worker id being there.
  if (!call.workerId) {
    const errorCode = 'worker_id_unavailable_for_auto_checkin';
    report('worker_identity_missing', 'failure', errorCode);
    throw new Error(errorCode);
  }

  const flags = readPolicyFlags(context);
  await keepScheduleFlag(call, flags);
  const options = { ...flags, decisionTimestampMs: context.decisionTimestampMs };
  if (isOfflineV2Enabled()) {
    // Rejects when nothing was recorded, so the lines below the branch run only for a visit that
    // has begun.
    await recordInLedger(call, context, options, isMove);
  } else if (!(await recordWithServer(call, context, { ...options, automatic: true }, transition, entry))) {
    return refused('auto_checkin_conflict_suppressed');
  }
  await startActivityPipeline(call, 'auto');
  host.refreshSeamlessState();
  return PERSISTED;
}

async function recordInLedger(
  call: Call,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
  transitionAttempted: boolean,
): Promise<void> {
  const { projectId, projectName, workerId, report } = call;
  report('local_first_checkin_start', 'info', null, { strategy: 'offline_v2_local_first' });
  // A move goes through transitionToProject because another visit is still held; a plain check-in
  // expects none.
  const result = transitionAttempted
    ? await timeTrackingService.transitionToProject(projectId, projectName, workerId!, options)
    : await timeTrackingService.checkIn(projectId, projectName, workerId!, null, { ...options, automatic: true });
  // The service tells of failure in its result. Throwing here keeps the sensors off and PERSISTED
  // from being returned.
  if (!result.success) {
    const { error, replicationStatus } = result;
    const metadata = { message: error || 'unknown', replicationStatus, transitionAttempted };
    report('local_first_checkin_failed', 'failure', 'local_first_checkin_failed', metadata);
    throw new Error(error || 'Local-first check-in failed');
  }
  // Set only after success, so a failed attempt does not leave the host believing in a visit.
  call.host.hasLocalCheckIn = true;
  noteFallback(context, result);
  const { fallbackStep, operationId } = result;
  report('local_first_checkin_success', 'success', null, { fallbackStep, operationId, transitionAttempted });
}

/** Without the attendance ledger. False when the server already has the visit. */
async function recordWithServer(
  call: Call,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
  { isExplicit, ...reasons }: Transition,
  todayEntry: ServerTimeEntry | null | undefined,
): Promise<boolean> {
  const { report, host } = call;
  const location = await getCurrentLocationString(call.projectId);
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkin_start', 'info', null, { reason: 'device_offline' });
    // Rejects on failure, so the success report below stands only for a visit that the phone has
    // recorded.
    await recordInstead(call, 'offline_direct', 'offline_direct_local_checkin_failed', context, options);
    report('offline_direct_local_checkin_success', 'success');
    return true;
  }

  // Tells only whether a position was found, not the position itself.
  report('server_mutation_start', 'info', null, { locationAvailable: location !== undefined });
  let answer: ServerCheckInAnswer;
  try {
    answer = await askServerForCheckIn(call, 'auto', location);
  } catch (error) {
    const message = extractSyncErrorMessage(error);
    report('server_mutation_failed', 'failure', 'server_checkin_failed', { message });
    // The conflict is looked at before the policy and the fallback, because a visit that the
    // server already has must not be recorded a second time on the phone.
    const isSuppressed = await suppressTypedCheckInConflict(call, {
      ...reasons,
      conflict: extractCheckInConflictInfo(error),
      todayEntry,
      isExplicitTransition: isExplicit,
      decisionTimestampMs: context.decisionTimestampMs,
    });
    // False makes recordAutoCheckIn return its refusal without starting the sensors.
    if (isSuppressed) {
      host.hasLocalCheckIn = false;
      return false;
    }
    // refuseByPolicy always throws, so a check-in that the policy forbids does not reach the
    // fallback below and begin on the phone after all.
    if (isCheckInPolicyBlockError(error)) await refuseByPolicy(call, toUserFriendlyPolicyMessage(message));
    await recordInstead(call, 'server_mutation_failed', 'local_fallback_failed', context, options);
    return true;
  }
  report('server_mutation_success', 'success');
  // Stands outside the try on purpose: the server has the visit by now, and a failure to adopt it
  // must not be taken for a failed request and recorded again.
  await adoptServerCheckIn(call, answer, 'auto', context.decisionTimestampMs);
  return true;
}

/**
 * Adds a report to a failure of recordOnPhone and passes the same error on, so the caller does not
 * go on as if the visit were recorded.
 */
async function recordInstead(
  call: Call,
  stagePrefix: 'server_mutation_failed' | 'offline_direct',
  failureStage: string,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
): Promise<void> {
  try {
    await recordOnPhone(call, stagePrefix, context, options);
  } catch (error) {
    call.report(failureStage, 'failure', 'local_fallback_checkin_failed', { message: errorText(error) });
    throw error;
  }
}

/**
 * Shows, keeps and reports the message before throwing it. The prefix marks the error as a policy
 * block; the text after it is what the worker was shown.
 */
async function refuseByPolicy(call: Call, message: string): Promise<never> {
  call.host.showError(message);
  await keepPolicyBlock(call, message);
  call.report('server_mutation_blocked_policy', 'info', 'checkin_blocked_policy', { message });
  throw new Error(`${POLICY_BLOCK_PREFIX}${message}`);
}
