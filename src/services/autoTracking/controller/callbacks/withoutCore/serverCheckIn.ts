/*
 * Carries out the steps shared by check-ins that go through the server or fall back to the phone.
 * askServerForCheckIn sends the request, and adoptServerCheckIn must follow only once it has
 * resolved, to copy the visit into the local session. recordOnPhone is the other way, for when the
 * server cannot be used. The two recording paths leave opposite values in host.hasLocalCheckIn.
 */
import { callAs } from '@/services/foundation/callAs';
import { type CheckInOptions, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { dropUndefined, finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { seamlessTracking } from '../../../seamlessTimeTracking';
import { type Call, ignoringFailure, noteFallback, type SeamlessCallbackContext } from '../call';
import { type ServerCheckInAnswer, takeComplianceAlerts } from './policy';

/** Rejects with the backend's refusal. */
export function askServerForCheckIn(
  { workerId, projectId, owner, operationId }: Call,
  source: 'auto' | 'manual',
  location: string | undefined,
): Promise<ServerCheckInAnswer> {
  // The operation id doubles as the idempotency key, so sending the same call again carries the
  // same key. An undefined location is left out of the command.
  const command = { workerId, projectId, source, operationId, idempotencyKey: operationId, location };
  return callAs(owner, 'timeEntries:checkIn', dropUndefined(command));
}

/** Shows here what the backend has recorded. */
export async function adoptServerCheckIn(
  call: Call,
  answer: ServerCheckInAnswer,
  kind: 'auto' | 'manual',
  decisionTimestampMs?: number,
): Promise<void> {
  // Stands outside ignoringFailure: if storing the alerts rejects, the session is not set and the
  // caller hears of it.
  await takeComplianceAlerts(call, answer, kind);
  const { projectId, projectName, workerId, operationId } = call;
  // The backend already holds the visit, so a failure to show it here must not look like a failed
  // check-in. If setting the session throws, the stored conflict is not cleared.
  await ignoringFailure(async () => {
    await timeTrackingService.setActiveSessionFromServer(projectId, projectName, workerId!, {
      serverEntryId: typeof answer.entryId === 'string' ? answer.entryId : undefined,
      checkInTs: Math.round(finiteOrNull(decisionTimestampMs) ?? phoneTime.now()),
      operationId,
    });
    await seamlessTracking.clearSuppressedCheckInConflict();
  });
  call.host.hasLocalCheckIn = false;
}

/** Rejects when the phone cannot record it either. */
export async function recordOnPhone(
  call: Call,
  stagePrefix: 'server_mutation_failed' | 'offline_direct',
  context: SeamlessCallbackContext,
  options?: CheckInOptions,
): Promise<void> {
  const { projectId, projectName, workerId } = call;
  const result = await timeTrackingService.checkIn(projectId, projectName, workerId!, null, options);
  // checkIn reports failure in its result; throwing here stops the host flag and the success
  // report below from being reached.
  if (!result.success) throw new Error(result.error || 'Fallback check-in failed');
  call.host.hasLocalCheckIn = true;
  noteFallback(context, result);
  const metadata = { stagePrefix, fallbackStep: result.fallbackStep, fallbackOperationId: result.operationId };
  call.report('local_fallback_success', 'success', null, metadata);
}
