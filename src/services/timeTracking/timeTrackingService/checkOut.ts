/*
 * Ends the held visit through the native core and lets go of it on the phone once the core has
 * accepted. A check-out that ends the duty as well runs inside `endDutyWith`, which stores the
 * duty stop before the command goes out. A refusal leaves the held session as it was. After
 * acceptance the session is emptied, its source reset, the change saved and the listeners told, in
 * that order.
 */
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { hasEndedVisit, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { sessionsMatch } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { phoneTime } from '@/utils/time';
import { hoursBetween, resolveNativeCheckOutResult } from '../nativeAttendanceResults';
import { endDutyWith } from './dutyStop';
import { holdSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { outcomeOf, reasonOf } from './nativeCommand';
import type { ActiveSession, CheckOutOptions, CheckOutResult } from './types';

/** Ends the held visit. */
export async function checkOut(
  service: TimeTrackingService,
  notes?: string | null,
  options: CheckOutOptions = {},
): Promise<CheckOutResult> {
  // A check-out by hand ends the duty unless the caller says otherwise; an automatic one leaves it
  // running unless asked.
  const { endsDuty = !options.automatic } = options;
  // A copy, since the service may hold another visit by the time the core answers; hours and
  // comparison must refer to the one being ended.
  const session = service.activeSession && { ...service.activeSession };
  if (!session) {
    // The wish to end the duty holds even without a visit, although the answer is still a failure.
    if (endsDuty) await service.stopExplicitDuty();
    return { success: false, error: 'Nu ești pontat' };
  }
  // The core ends the visit when it is told to, whenever that was decided.
  const decidedAt = phoneTime.now();
  const operationId = generateOperationId('checkout');
  const settle = async (): Promise<CheckOutResult> => {
    // Handed over as a function, so that the command is sent only after the duty stop has been
    // dealt with.
    const submit = () => submitToCore(session, operationId, notes, options);
    const answer = await (endsDuty ? endDutyWith(service, submit, hasEndedVisit) : submit());
    if (answer.accepted !== true) {
      // The visit stays held here. If the duty was to end, `endDutyWith` starts the tracking again
      // unless `hasEndedVisit` finds the visit over.
      const error = reasonOf(answer.reason, 'native_authority_checkout_rejected');
      return { success: false, error, operationId: answer.operationId };
    }
    await letGo(service, session);
    return {
      success: true,
      hoursWorked: hoursBetween(cameAtOf(session), decidedAt),
      operationId: answer.operationId,
      replicationStatus: 'queued_for_sync',
      activitySummary: null,
    };
  };
  // The answer for unknown progress names the same operation, visit and moment of decision.
  return outcomeOf(settle(), () =>
    resolveNativeCheckOutResult({ progressState: 'progress_unknown', operationId }, session, decidedAt),
  );
}

function submitToCore(
  session: ActiveSession,
  operationId: string,
  notes: string | null | undefined,
  { automatic }: CheckOutOptions,
) {
  const { workerId, projectId, projectName } = session;
  const { companyId = null, sessionGeneration = null } = resolveCriticalTelemetryContext();
  // The generation stored with the visit comes before the current one, which may belong to a later
  // session. An empty note is replaced by the fixed text just like a missing one.
  return submitNativeAuthorityCheckOut({
    operationId,
    workerId,
    companyId,
    projectId,
    projectName,
    sessionGeneration: session.sessionGeneration ?? sessionGeneration,
    reasonCode: automatic ? 'time_tracking_service_checkout' : 'time_tracking_service_manual_checkout',
    reasonMessage: notes || 'timeTrackingService check-out delegated to native attendance authority',
  });
}

/** Unless another visit has begun while the core took its time. */
async function letGo(service: TimeTrackingService, session: ActiveSession): Promise<void> {
  service.transitions += 1;
  if (!sessionsMatch(service.activeSession, session)) return;
  holdSession(service, null);
  // Also clears the conflicts and marks recorded for the ended visit.
  service.recordLocalAuthoritySource('none');
  // The check-out stands in the core: the pointer only repeats what the ledger will say.
  await service
    .saveActiveSession()
    .catch((error) => reportFailure(error, 'post_commit_checkout_active_session_clear_failed'));
  // Comes last, so listeners find the session already gone; a failed save is reported above and
  // does not keep them from hearing.
  service.notifyListeners();
}
