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
import { captureSession, readSignedInWorker } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { answerWithin, sleep } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';
import type { ActiveSession } from './types';

const ASK_AGAIN_MS = 30_000;

/** The core may take minutes to answer, and Android may end the application before. */
const LONGEST_TURN_MS = 12_000;

interface EndOfDuty {
  /** What it puts back when the core refuses it. */
  earlier: PontajConfig['privacyDutyStop'];
}

/** The core has yet to say what becomes of them. */
const onTheirWay = new Set<EndOfDuty>();
const inTurn = createChain();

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
 * he is still on the site, and would be checked in again. Where the core refuses, he goes on working.
 */
export async function endDutyWith<Answer extends Pick<NativeManualFallbackAnswer, 'accepted' | 'reason'>>(
  service: TimeTrackingService,
  submit: () => Promise<Answer>,
  projectId?: string,
): Promise<Answer> {
  const session = captureSession();
  const end: EndOfDuty = { earlier: null };
  onTheirWay.add(end);
  try {
    const { answer } = await inTurn(async () => {
      const answer = session.isSameSignIn() ? stopAndSubmit(service, end, submit, projectId) : submit();
      await answerWithin(Promise.allSettled([answer]), LONGEST_TURN_MS);
      return { answer };
    });
    return await answer;
  } finally {
    onTheirWay.delete(end);
  }
}

async function stopAndSubmit<Answer extends Pick<NativeManualFallbackAnswer, 'accepted' | 'reason'>>(
  service: TimeTrackingService,
  end: EndOfDuty,
  submit: () => Promise<Answer>,
  projectId: string | undefined,
): Promise<Answer> {
  const held = service.activeSession;
  end.earlier = pontajModeService.getConfig().privacyDutyStop;
  await service.stopExplicitDuty(projectId);
  const stoppedAt = momentOfStop();
  const lookAgain = () => void sleep(ASK_AGAIN_MS).then(() => takeBackUnheardStop(service));
  const goOn = async () => {
    // One that began meanwhile and is refused as well must not put this one back.
    for (const later of onTheirWay) {
      if (momentOfStop(later.earlier) === stoppedAt) later.earlier = end.earlier;
    }
    if (momentOfStop() !== stoppedAt) return;
    await answerWithin(putDutyStop(end.earlier), SIDECAR_STOP_LIMIT_MS);
    // The core may never have heard of that one.
    if (end.earlier) lookAgain();
    if (held) void service.resumeTrackingAfterCheckoutFailure(held);
  };
  try {
    const answer = await submit();
    if (answer?.accepted === false && !isVisitOver(answer.reason)) await goOn();
    else void forgetEarlyRinging();
    return answer;
  } catch (error) {
    // It may have failed after its work.
    const open = await findOpenVisit().catch(() => undefined);
    if (open) await goOn();
    if (open === undefined) lookAgain();
    throw error;
  }
}

function momentOfStop(stop = pontajModeService.getConfig().privacyDutyStop): number | null {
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
 * The core never heard that the worker had finished, as when the process died before: his visit goes on, and he has to be
 * seen to leave. A core that does not answer is asked again. Never rejects.
 */
export async function takeBackUnheardStop(service: TimeTrackingService): Promise<void> {
  const stoppedAt = attempt(momentOfStop) ?? null;
  const isUnheard = () => onTheirWay.size === 0 && momentOfStop() === stoppedAt;
  while (stoppedAt !== null && isAttendanceCoreNativeAvailable() && isUnheard()) {
    const open = await findOpenVisit().catch(() => undefined);
    if (open && isUnheard()) await service.clearExplicitDutyStop(readSignedInWorker()?.companyId, open.workerId);
    if (open !== undefined) return;
    await sleep(ASK_AGAIN_MS);
  }
}

async function findOpenVisit(): Promise<ActiveSession | null> {
  return mapNativeProjectionToActiveSession(await attendanceCoreModule.getUiProjection());
}
