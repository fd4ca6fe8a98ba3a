import type { NativeManualFallbackAnswer } from '#platform/attendanceCore';
import { isVisitOver } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { type PontajConfig, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { forgetEarlyRinging, wasAskedTooEarly } from '@/services/notifications/attendanceDutyReminders/earlyRinging';
import { findNativeRow } from '@/services/sessionAuthority/sessionAuthorityResolver/linkage';
import {
  mapNativeProjectionToActiveSession,
  sessionsMatch,
} from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin, sleep } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';
import type { ActiveSession } from './types';

const ASK_AGAIN_MS = 30_000;

/** How many ends of duty the core has yet to answer. Until then its open visit says nothing of them. */
let onTheirWay = 0;

/** The worker has ended his duty: nothing is sensed until his next one, or his next check-in by hand. Never rejects. */
export async function stopExplicitDuty(
  service: TimeTrackingService,
  projectId = service.activeSession?.projectId,
): Promise<void> {
  const checkInTime = service.activeSession?.checkInTime;
  service.endedByHand = service.activeSession;
  // Whom nobody checks in but himself ends his visit alone: back from lunch, he needs his position again.
  const { trackingConsentAccepted } = useAuthStore.getState();
  const isByHand = attempt(() => resolveAttendanceStart(pontajModeService.getConfig(), trackingConsentAccepted));
  const isAskedTooEarly = () => answerWithin(wasAskedTooEarly(), SIDECAR_STOP_LIMIT_MS).catch(() => false);
  const endsVisitAlone = isByHand === 'by_hand' || (await isAskedTooEarly());
  const privacyDutyStop = endsVisitAlone ? null : attempt(() => createDutyStop({ projectId, checkInTime }));
  const stored = privacyDutyStop && putDutyStop(privacyDutyStop);
  service.stopTrackingRuntime(service.activeSession);
  if (stored) await answerWithin(stored, SIDECAR_STOP_LIMIT_MS);
}

/**
 * Has the core end a visit, and the worker's duty with it. The phone remembers that, before the core hears of the visit:
 * he is still on the site, and would be checked in again. Where the core refuses, or fails before its work, he goes on.
 */
export async function endDutyWith<Answer extends Pick<NativeManualFallbackAnswer, 'accepted' | 'reason'>>(
  service: TimeTrackingService,
  submit: () => Promise<Answer>,
  projectId?: string,
): Promise<Answer> {
  const held = service.activeSession;
  let hasEnded = false;
  onTheirWay += 1;
  try {
    await service.stopExplicitDuty(projectId);
    const answer = await submit();
    hasEnded = answer?.accepted !== false || isVisitOver(answer.reason);
    if (hasEnded) void forgetEarlyRinging();
    return answer;
  } finally {
    onTheirWay -= 1;
    if (!hasEnded) await answerWithin(takeBackUnheardStop(service, held), SIDECAR_STOP_LIMIT_MS);
  }
}

function momentOfStop(): number | null {
  const stop = pontajModeService.getConfig().privacyDutyStop;
  return stop && 'stoppedAt' in stop ? stop.stoppedAt : null;
}

/** The core hears of it at once: Android may end the application before it is configured anew. Never rejects. */
export function putDutyStop(privacyDutyStop: PontajConfig['privacyDutyStop']): Promise<unknown> {
  return Promise.allSettled([
    // Whom the office has signed out is known to the core alone.
    readSignedInWorker() && pontajModeService.setConfig({ privacyDutyStop }),
    isAttendanceCoreNativeAvailable() && attendanceCoreModule.putDutyStop(privacyDutyStop),
  ]);
}

/** Takes the worker's end of duty back, for a check-in by his own hand. Never rejects. */
export async function clearExplicitDutyStop(
  _service: TimeTrackingService,
  companyId: string | null | undefined,
  workerId: string | null | undefined,
): Promise<void> {
  const owner = readSignedInWorker();
  const stop = attempt(() => pontajModeService.getConfig().privacyDutyStop);
  if (!stop || !owner || owner.companyId !== companyId?.trim() || owner.workerId !== workerId?.trim()) return;
  const isOwn = 'invalid' in stop || (stop.companyId === owner.companyId && stop.workerId === owner.workerId);
  if (!isOwn) return;
  await answerWithin(putDutyStop(null), SIDECAR_START_LIMIT_MS);
}

/** The office, a kiosk or a later duty has checked him in since: unseen, he could not be seen to leave. */
export async function resumeDutyWith(service: TimeTrackingService, session: ActiveSession): Promise<void> {
  const { workerId, checkInTime } = session;
  const stoppedAt = attempt(momentOfStop) ?? null;
  const owner = readSignedInWorker();
  if (stoppedAt === null || checkInTime <= stoppedAt || owner?.workerId !== workerId) return;
  // With a clock that was set since, the very visit that he ends has begun after its end.
  if (sessionsMatch(service.endedByHand, session)) return;
  // As has one that he ended before the process died.
  const isEnded = await findNativeRow(session, 'checkout').catch(() => undefined);
  if (!isEnded && momentOfStop() === stoppedAt) await service.clearExplicitDutyStop(owner.companyId, workerId);
}

/** Without a core: the process died before it had ended the visit, which goes on. */
export async function resumeDutyAtStart(service: TimeTrackingService): Promise<void> {
  const { activeSession, endedByHand } = service;
  if (isAttendanceCoreNativeAvailable() || !activeSession || endedByHand) return;
  await service.clearExplicitDutyStop(readSignedInWorker()?.companyId, activeSession.workerId);
}

/**
 * While the core shows an open visit it has not heard that the worker had finished, as when the process died before: he has
 * to be seen to leave. A core that does not answer is asked again. Never rejects.
 */
export async function takeBackUnheardStop(service: TimeTrackingService, held?: ActiveSession | null): Promise<void> {
  const isStopped = held || (attempt(momentOfStop) ?? null) !== null;
  if (!isStopped || onTheirWay > 0 || !isAttendanceCoreNativeAvailable()) return;
  const open = await findOpenVisit().catch(() => undefined);
  if (open === undefined) void sleep(ASK_AGAIN_MS).then(() => takeBackUnheardStop(service, held));
  if (!open || onTheirWay > 0) return;
  await service.clearExplicitDutyStop(readSignedInWorker()?.companyId, open.workerId);
  if (held) void service.resumeTrackingAfterCheckoutFailure(held);
}

async function findOpenVisit(): Promise<ActiveSession | null> {
  return mapNativeProjectionToActiveSession(await attendanceCoreModule.getUiProjection());
}
