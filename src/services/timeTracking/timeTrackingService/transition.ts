import { holdSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { isOutcomeOpen } from './nativeCommand';
import type { ActiveSession, CheckInResult, TransitionOptions } from './types';

/**
 * Moves the worker to another site: a check-out, then a check-in. When the new site refuses him he is checked in again
 * where he was, so that no working time goes unrecorded.
 */
export async function transitionToProject(
  service: TimeTrackingService,
  projectId: string,
  projectName: string,
  workerId: string,
  options: TransitionOptions = {},
): Promise<CheckInResult> {
  if (service.isTransitioning) {
    return { success: false, error: 'Tranziție în curs. Reîncearcă în câteva secunde.' };
  }
  service.isTransitioning = true;
  try {
    const previous = service.activeSession && { ...service.activeSession };
    if (!previous) {
      const inTransition = { ...options, allowDuringTransition: true };
      return await service.checkIn(projectId, projectName, workerId, undefined, inTransition);
    }
    if (previous.projectId === projectId) {
      return { success: false, error: 'Ești deja pontat pe acest punct de lucru.' };
    }
    return await move(service, previous, { projectId, projectName, workerId }, options);
  } finally {
    service.isTransitioning = false;
  }
}

async function move(
  service: TimeTrackingService,
  previous: ActiveSession,
  { projectId, projectName, workerId }: Pick<ActiveSession, 'projectId' | 'projectName' | 'workerId'>,
  { policyFlag, policyBehavior, supervisorReviewRequired, decisionTimestampMs }: TransitionOptions,
): Promise<CheckInResult> {
  const inTransition = { allowDuringTransition: true, automatic: true };
  const left = await service.checkOut(`auto_transition_to_${projectId}`, { ...inTransition, decisionTimestampMs });
  // A visit that he forgot to end is over, too: its hours are left to the office.
  const hasLeft = left.success || !service.activeSession;
  // A check-in beside a check-out that may still come would end the new visit.
  if (!hasLeft || isOutcomeOpen(left)) {
    const { error = 'Tranziție eșuată la check-out.', fallbackStep, needsReview, fallbackReason, operationId } = left;
    return { success: false, error, fallbackStep, needsReview, fallbackReason, operationId };
  }

  const arrived = await service.checkIn(projectId, projectName, workerId, undefined, {
    ...inTransition,
    policyFlag,
    policyBehavior,
    supervisorReviewRequired,
    decisionTimestampMs,
  });
  // Where he forgot to end his visit he is no more.
  if (arrived.success || !left.success) return arrived;

  const returned = await service.checkIn(previous.projectId, previous.projectName, workerId, undefined, inTransition);
  if (returned.success) {
    return {
      ...arrived,
      error:
        arrived.error ?? 'Tranziție eșuată: ai rămas pontat pe punctul anterior pentru a evita pierderea pontajului.',
      fallbackReason: 'transition_compensated_to_previous_site',
    };
  }
  if (!service.activeSession) {
    holdSession(service, previous);
    await service.syncCanonicalSessionMirrors(previous);
    service.recordLocalAuthoritySource(previous.offlineV2EntryId ? 'offline_v2' : 'legacy');
    service.notifyListeners();
  }
  return {
    ...arrived,
    error: arrived.error ?? 'Tranziție eșuată: check-out făcut, iar revenirea pe punctul anterior a eșuat.',
    fallbackReason: 'transition_compensation_failed',
  };
}
