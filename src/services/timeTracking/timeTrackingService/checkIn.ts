/*
 * Turns a request to check in into a command for the native core and its answer into a result for
 * the caller. The self-check policy is asked first, and a refusal there ends the matter before
 * anything is submitted. The same policy is then sent along with the command. Acceptance means
 * only that the record is queued for sync; this code does not set the held session itself.
 */
import { submitNativeAuthorityCheckIn } from '@/services/attendanceCore/authoritySubmit';
import {
  type ManualSelfCheckPolicy,
  resolveManualSelfCheckPolicy,
  SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
} from '@/services/attendanceMode/manualSelfCheckPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { resolveNativeCheckInResult } from '../nativeAttendanceResults';
import type { TimeTrackingService } from './index';
import { outcomeOf, reasonOf } from './nativeCommand';
import type { CheckInOptions, CheckInResult, ServerOpenEntry } from './types';

/**
 * Hands the wish to begin a visit to the native core. The visit is held once the core's record has reached the ledger and
 * the session is loaded again.
 */
export async function checkIn(
  service: TimeTrackingService,
  projectId: string,
  projectName: string,
  workerId: string,
  _serverEntry?: ServerOpenEntry | null,
  options: CheckInOptions = {},
): Promise<CheckInResult> {
  const policy = getManualSelfCheckPolicy();
  const refusal = selfCheckRefusal(policy);
  if (refusal) return { success: false, error: refusal };

  const isAutomatic = options.automatic === true;
  // Made before the submission, because the answer for unknown progress has to name the same
  // operation as the command.
  const operationId = generateOperationId('checkin');
  const { companyId = null, sessionGeneration = null } = resolveCriticalTelemetryContext();
  const settle = async (): Promise<CheckInResult> => {
    const answer = await submitNativeAuthorityCheckIn({
      operationId,
      workerId,
      companyId,
      projectId,
      projectName,
      sessionGeneration,
      canSelfClock: policy.canSelfClock,
      requiresSupervisorApproval: policy.requiresSupervisorApproval,
      reasonCode: isAutomatic ? 'time_tracking_service_checkin' : 'time_tracking_service_manual_checkin',
      reasonMessage: 'timeTrackingService check-in delegated to native attendance authority',
    });
    // An answer that lacks `accepted` counts as a refusal too.
    if (answer.accepted !== true) {
      const error = reasonOf(answer.reason, 'native_authority_checkin_rejected');
      return { success: false, error, operationId: answer.operationId };
    }
    // Only a check-in by hand takes back the worker's end of duty, and only once the core has
    // accepted: after a refusal, or for an automatic check-in, the stop remains.
    if (!isAutomatic) await service.clearExplicitDutyStop(companyId, workerId);
    return { success: true, operationId: answer.operationId, replicationStatus: 'queued_for_sync' };
  };
  return outcomeOf(settle(), () => resolveNativeCheckInResult({ progressState: 'progress_unknown', operationId }));
}

export function getManualSelfCheckPolicy(): ManualSelfCheckPolicy {
  try {
    return resolveManualSelfCheckPolicy(pontajModeService.getConfig());
  } catch {
    // An unreadable configuration must not make the check-in throw; the policy for a missing one
    // decides instead.
    return resolveManualSelfCheckPolicy(null);
  }
}

/**
 * Answers the message to show, or null if the worker may check in himself.
 */
export function selfCheckRefusal({ selfCheckBlocked, blockMessage }: ManualSelfCheckPolicy): string | null {
  return selfCheckBlocked ? (blockMessage ?? SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE) : null;
}
