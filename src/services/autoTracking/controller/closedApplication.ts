import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import type { MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { type CapturedSession, knownTrackingConsent } from '@/store/signedIn';
import { evaluate } from './evaluation';
import { isCoreLookedAfter } from './initialise';
import { describeNativeRuntime } from './nativeRuntime';
import { isSameTrackingOwner, readTrackingOwner } from './owner';
import { tellCore } from './tellCore';
import { toldToCore } from './toldToCore';

/**
 * Tells the native core what the office has changed while nothing else in this process does. False: it has yet to be told,
 * and the next answer is the next occasion.
 */
export async function followOfficeWhenClosed(
  { projects, schedule, todayEntry }: MobileSessionBootstrap,
  session: CapturedSession,
): Promise<boolean> {
  if (isCoreLookedAfter() || !isAttendanceCoreNativeAvailable()) return true;
  const config = pontajModeService.getConfig();
  if (config.runtimeConfigHydration !== 'resolved' || !projects?.rows) return false;
  const known = { isBootstrapV2: true, isFallback: false, isLoading: false };
  const bootstrap = { ...known, projects: projects.rows, schedule, todayEntry };
  const evaluateNow = () => evaluate({ owner: readTrackingOwner(), config, bootstrap }, config);
  if (await toldToCore.isSame(evaluateNow())) return true;

  const health = await attendanceCoreModule.getHealthSnapshot();
  // He has yet to choose, or his choice could not be read, which is no refusal.
  if ((await knownTrackingConsent()) === null) return false;
  const evaluation = evaluateNow();
  // An application that has been opened meanwhile may know more, and he may have refused.
  const isCurrent = () =>
    session.isCurrent() && isSameTrackingOwner(evaluation.owner, readTrackingOwner()) && !isCoreLookedAfter();
  const answer = await tellCore(await describeNativeRuntime(evaluation, health), isCurrent);
  if (answer === 'failed' && isCurrent()) {
    const event = { event: 'headless_site_refresh_failed', errorMessage: 'core_not_told' };
    releaseRuntimeEvidenceService.append(event).catch(() => undefined);
  }
  if (answer !== 'told') return false;
  await toldToCore.note(evaluation);
  return true;
}
