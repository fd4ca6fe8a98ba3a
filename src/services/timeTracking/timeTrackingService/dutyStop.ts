import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { type PontajConfig, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { forgetEarlyRinging, wasAskedTooEarly } from '@/services/notifications/attendanceDutyReminders/earlyRinging';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';
import type { ActiveSession } from './types';

type DutyStop = PontajConfig['privacyDutyStop'];

const readDutyStop = (): DutyStop => attempt(() => pontajModeService.getConfig().privacyDutyStop) ?? null;

/** The worker has ended his duty: nothing is sensed until his next one, or his next check-in by hand. Never rejects. */
export async function stopExplicitDuty(
  service: TimeTrackingService,
  projectId = service.activeSession?.projectId,
): Promise<void> {
  const visit = { ...service.activeSession, projectId };
  // Whom nobody checks in but himself ends his visit alone: back from lunch, he needs his position again.
  const isByHand = attempt(checksInByHand);
  // The core may still watch a visit that he began before the office left it to him, and would check him in again.
  if (isByHand) await answerWithin(attendanceCoreModule.disableAuto(), SIDECAR_STOP_LIMIT_MS).catch(() => null);
  const isAskedTooEarly = () => answerWithin(wasAskedTooEarly(), SIDECAR_STOP_LIMIT_MS).catch(() => false);
  const endsVisitAlone = isByHand || (await isAskedTooEarly());
  const dutyStop = endsVisitAlone ? null : (attempt(() => createDutyStop(visit)) ?? null);
  const stored = dutyStop && putDutyStop(dutyStop);
  service.stopTrackingRuntime(service.activeSession);
  if (stored) await answerWithin(stored, SIDECAR_STOP_LIMIT_MS);
}

/**
 * Ends a visit, and the worker's duty with it. The phone remembers that before: he is still on the site, and would be
 * checked in again if the process died. Where the visit goes on, so does his duty.
 */
export async function endDutyWith<Answer>(
  service: TimeTrackingService,
  endVisit: () => Promise<Answer>,
  isOver: (answer: Answer) => boolean,
  projectId?: string,
): Promise<Answer> {
  service.dutyEndsUnderWay += 1;
  let hasEnded = false;
  try {
    await stopExplicitDuty(service, projectId);
    const answer = await endVisit();
    hasEnded = isOver(answer);
    return answer;
  } finally {
    service.dutyEndsUnderWay -= 1;
    if (hasEnded) void forgetEarlyRinging();
    else void service.ensureTrackingRuntimeForSession(service.activeSession);
  }
}

/** The core hears of it at once: Android may end the application before it is configured anew. Never rejects. */
export function putDutyStop(privacyDutyStop: DutyStop): Promise<unknown> {
  const isOfOther = privacyDutyStop && 'workerId' in privacyDutyStop && !isSignedIn(privacyDutyStop);
  return Promise.allSettled([
    isOfOther ? pontajModeService.leaveDutyStop(privacyDutyStop) : pontajModeService.setConfig({ privacyDutyStop }),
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
  // What ends his visit may be on its way: the core still shows it open.
  if (!dutyStop || service.dutyEndsUnderWay > 0) return;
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
