import type { NativeManualFallbackAnswer } from '#platform/attendanceCore';
import { isMobileNativeAttendanceAuthorityActive, isVisitOver } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { type PontajConfig, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { forgetEarlyRinging, wasAskedTooEarly } from '@/services/notifications/attendanceDutyReminders/earlyRinging';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';
import type { ActiveSession, CheckOutResult } from './types';

type DutyStop = PontajConfig['privacyDutyStop'];
type Answer = Pick<NativeManualFallbackAnswer, 'accepted' | 'reason'> | Pick<CheckOutResult, 'success'>;

const readDutyStop = (): DutyStop => attempt(() => pontajModeService.getConfig().privacyDutyStop) ?? null;

/** The worker has ended his duty: nothing is sensed until his next one, or his next check-in by hand. Never rejects. */
export async function stopExplicitDuty(service: TimeTrackingService, projectId?: string): Promise<void> {
  await recordDutyStop(service, projectId);
}

async function recordDutyStop(
  service: TimeTrackingService,
  projectId = service.activeSession?.projectId,
): Promise<DutyStop> {
  const visit = { ...service.activeSession, projectId };
  // Whom nobody checks in but himself ends his visit alone: back from lunch, he needs his position again.
  const { trackingConsentAccepted } = useAuthStore.getState();
  const isByHand = attempt(() => resolveAttendanceStart(pontajModeService.getConfig(), trackingConsentAccepted));
  const isAskedTooEarly = () => answerWithin(wasAskedTooEarly(), SIDECAR_STOP_LIMIT_MS).catch(() => false);
  const endsVisitAlone = isByHand === 'by_hand' || (await isAskedTooEarly());
  const dutyStop = endsVisitAlone ? null : (attempt(() => createDutyStop(visit)) ?? null);
  const stored = dutyStop && putDutyStop(dutyStop);
  service.stopTrackingRuntime(service.activeSession);
  if (stored) await answerWithin(stored, SIDECAR_STOP_LIMIT_MS);
  return dutyStop;
}

/**
 * Ends a visit, and the worker's duty with it. The phone remembers that before: he is still on the site, and would be
 * checked in again if the process died. Where the visit goes on, so does his duty.
 */
export async function endDutyWith<Given extends Answer>(
  service: TimeTrackingService,
  endVisit: () => Promise<Given>,
  projectId?: string,
): Promise<Given> {
  const dutyStop = await recordDutyStop(service, projectId);
  let hasEnded = false;
  try {
    const answer = await endVisit();
    hasEnded = isEnd(answer);
    return answer;
  } finally {
    if (hasEnded) {
      void forgetEarlyRinging();
      // Whoever looked at the visit meanwhile saw it open.
      if (dutyStop) void putDutyStop(dutyStop);
    } else void service.ensureTrackingRuntimeForSession(service.activeSession);
  }
}

function isEnd(answer: Answer): boolean {
  if (answer && 'success' in answer) return answer.success;
  return answer?.accepted !== false || isVisitOver(answer.reason);
}

/** The core hears of it at once: Android may end the application before it is configured anew. Never rejects. */
export function putDutyStop(privacyDutyStop: DutyStop): Promise<unknown> {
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
  const stop = readDutyStop();
  if (!stop || !owner || owner.companyId !== companyId?.trim() || owner.workerId !== workerId?.trim()) return;
  const isOwn = 'invalid' in stop || (stop.companyId === owner.companyId && stop.workerId === owner.workerId);
  if (!isOwn) return;
  await answerWithin(putDutyStop(null), SIDECAR_START_LIMIT_MS);
}

/**
 * Whoever has an open visit is on duty, and has to be seen to leave: his end was refused or lost with the process, or the
 * office, a kiosk or a later duty has checked him in since. Asked at each look at the visit. Never rejects.
 */
export async function resumeDutyOfOpenVisit(service: TimeTrackingService): Promise<void> {
  const dutyStop = readDutyStop();
  if (!dutyStop) return;
  const open = await findOpenVisit(service).catch(() => null);
  // He may have ended his duty while the core was asked.
  if (!open || readDutyStop() !== dutyStop) return;
  await service.clearExplicitDutyStop(readSignedInWorker()?.companyId, open.workerId);
}

/** The core knows of an end before the ledger does. */
async function findOpenVisit({ activeSession }: TimeTrackingService): Promise<ActiveSession | null> {
  if (!isMobileNativeAttendanceAuthorityActive()) return activeSession;
  return mapNativeProjectionToActiveSession(await attendanceCoreModule.getUiProjection());
}
