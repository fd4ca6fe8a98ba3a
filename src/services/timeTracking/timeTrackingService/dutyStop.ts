import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import type { TimeTrackingService } from './index';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';

/** The worker has ended his duty: nothing is sensed until he checks in by hand again. Never rejects. */
export async function stopExplicitDuty(service: TimeTrackingService): Promise<void> {
  const session = service.activeSession;
  const privacyDutyStop = attempt(() => createDutyStop(session?.projectId));
  const stored = privacyDutyStop && pontajModeService.setConfig({ privacyDutyStop }).catch(() => undefined);
  service.stopTrackingRuntime(session);
  if (stored) await answerWithin(stored, SIDECAR_STOP_LIMIT_MS);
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
