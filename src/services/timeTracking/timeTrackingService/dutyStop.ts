import type { NativeManualFallbackAnswer } from '#platform/attendanceCore';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { type PontajConfig, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';

/** The worker has ended his duty: nothing is sensed until he checks in by hand again. Never rejects. */
export async function stopExplicitDuty(
  service: TimeTrackingService,
  projectId = service.activeSession?.projectId,
): Promise<void> {
  const privacyDutyStop = attempt(() => createDutyStop(projectId));
  const stored = privacyDutyStop && putDutyStop(privacyDutyStop);
  service.stopTrackingRuntime(service.activeSession);
  if (stored) await answerWithin(stored, SIDECAR_STOP_LIMIT_MS);
}

/**
 * Has the core end a visit by the worker's own hand. His duty is over before the core hears of it: on the site it would
 * check him in again. Where it refuses, he goes on working.
 */
export async function checkOutByHand<Answer extends Pick<NativeManualFallbackAnswer, 'accepted' | 'reason'>>(
  service: TimeTrackingService,
  submit: () => Promise<Answer>,
  projectId?: string,
): Promise<Answer> {
  const held = service.activeSession;
  const earlier = pontajModeService.getConfig().privacyDutyStop;
  await service.stopExplicitDuty(projectId);
  const stoppedAt = momentOfStop();
  const answer = await submit();
  const goesOn = answer?.accepted === false && answer.reason !== 'no_active_session';
  if (goesOn && momentOfStop() === stoppedAt) {
    await answerWithin(putDutyStop(earlier), SIDECAR_STOP_LIMIT_MS);
    if (held) void service.resumeTrackingAfterCheckoutFailure(held);
  }
  return answer;
}

function momentOfStop(): number | null {
  const stop = pontajModeService.getConfig().privacyDutyStop;
  return stop && 'stoppedAt' in stop ? stop.stoppedAt : null;
}

/** The core hears of it at once: Android may end the application before it is configured anew. Never rejects. */
function putDutyStop(privacyDutyStop: PontajConfig['privacyDutyStop']): Promise<unknown> {
  const short = { mode: 'native', privacyDutyStop, preserveSiteCache: true } as const;
  return Promise.allSettled([
    pontajModeService.setConfig({ privacyDutyStop }),
    isAttendanceCoreNativeAvailable() && attendanceCoreModule.configure(short, []),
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
  const stored = pontajModeService.setConfig({ privacyDutyStop: null }).catch(() => undefined);
  await answerWithin(stored, SIDECAR_START_LIMIT_MS);
}
