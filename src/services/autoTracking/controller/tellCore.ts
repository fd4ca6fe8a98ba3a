import { isByHand } from '@/services/attendanceCore/isByHand';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { seamlessTracking } from '../seamlessTimeTracking';
import { buildNativeRuntimeConfig, buildNativeSites, isAutomatic, type NativeRuntime } from './nativeConfig';
import { toldToCore } from './toldToCore';

/** Waits: the core goes on with what it knows until his visit is over. Failed: it has to be told again. */
export type CoreAnswer = 'told' | 'waits' | 'failed';

/**
 * Decides from a worker, his consent, the office's plan and his open visit what the native core is told, and tells it, with
 * the application open and closed.
 */
export async function tellCore(native: NativeRuntime, isCurrent: () => boolean): Promise<CoreAnswer> {
  const { owner, runtime, mode, lifecycle, scope } = native;
  // Half told, it may know anything.
  await toldToCore.forget();
  const sites = buildNativeSites(scope.sites);
  const isWatched = owner.hasConsent && isAutomatic(mode, lifecycle) && sites.length > 0;
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  const hasVisit = mapNativeProjectionToActiveSession(projection)?.workerId === owner.workerId;
  // Left alone now, he would not be seen to leave, and does not look at his phone. Only his own word stops that at once.
  const mayBeWatched = !projection || (hasVisit && !isByHand(projection));
  const hasStopped = !owner.hasConsent && !(await seamlessTracking.endsAfterVisit());
  if (!hasStopped && !isWatched && mayBeWatched) return 'waits';

  const config = buildNativeRuntimeConfig(native, sites);
  // Whoever has an open visit is on duty, unless he is just ending it. Read last: he may come back at any moment.
  const isOnDuty = hasVisit && timeTrackingService.dutyEndsUnderWay === 0;
  const privacyDutyStop = isOnDuty ? null : await pontajModeService.dutyStopUnder(runtime.privacyPolicy);
  if (!isCurrent()) return 'failed';
  const answer = await attendanceCoreModule.configure({ ...config, privacyDutyStop }, sites).catch(() => null);
  if (answer?.configured === false || !answer || !isCurrent()) return 'failed';
  if (isWatched && !(await seamlessTracking.enable().catch(() => false))) return 'failed';
  return 'told';
}
