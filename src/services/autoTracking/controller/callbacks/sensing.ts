/*
 * Finds the worker's position for a check-in or check-out, and starts and stops the sensors that
 * run beside a visit. The position is handed out only if the permission held from the first look
 * to the last. The sensing services are looked up at each start and stop and may be absent, in
 * which case nothing is started or stopped. Trouble with position or sensors ends as undefined, as
 * a report or in silence, so that attendance does not depend on it.
 */
import { location } from '#platform/location';
import { resolveWorkSiteRadius } from '@/services/attendanceCore/projectWorkSites';
import {
  getAttendanceSensingEligibility,
  subscribeAttendanceSensingPrivacy,
} from '@/services/attendanceCore/sensingPrivacy';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { findActivitySensing } from '@/services/timeTracking/timeTrackingService/partners';
import { SIDECAR_STOP_LIMIT_MS } from '@/services/timeTracking/timeTrackingService/sidecars';
import { hasTrackingConsentAccepted } from '@/store/trackingConsent';
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { type Call, ignoringFailure } from './call';

/**
 * Keeps the wait for a position to five seconds, since the callers await it before they go on.
 */
const FIX_LIMIT_MS = 5000;

/** Where the worker is, when the phone may look for him the whole while that it takes. */
export async function getCurrentLocationString(projectId: string): Promise<string | undefined> {
  const permission = getAttendanceSensingEligibility({ projectId });
  if (!permission.allowed) return undefined;
  // Compares with the permission taken at the start. If interval 'a' has given way to 'b', the
  // answer is false even though sensing is allowed again.
  const isStillAllowed = () => {
    const now = getAttendanceSensingEligibility({ projectId });
    const isSameWorker = now.companyId === permission.companyId && now.workerId === permission.workerId;
    return now.allowed && isSameWorker && now.interval?.id === permission.interval?.id;
  };
  // Once true it stays true. A permission that lapses and returns while the phone is still
  // searching thus yields undefined, which a single look at the end could miss.
  let isRevoked = false;
  const stopListening = subscribeAttendanceSensingPrivacy(() => {
    isRevoked ||= !isStillAllowed();
  });
  try {
    if (isRevoked || !isStillAllowed()) return undefined;
    const position = await location.current({ accuracy: 'balanced', limitMs: FIX_LIMIT_MS });
    // Latitude comes first: 44.5 and 26.1 give "44.5,26.1".
    return isRevoked || !isStillAllowed() ? undefined : `${position.latitude},${position.longitude}`;
  } catch {
    return undefined;
  } finally {
    stopListening();
  }
}

/** Has the sensors run beside a visit that has just begun. Never rejects. */
export async function startActivityPipeline(call: Call, kind: 'auto' | 'manual'): Promise<void> {
  const { site, owner, workerId, projectId, host, report } = call;
  const sensing = findActivitySensing();
  if (!workerId || !sensing) return;
  try {
    if (!(await hasTrackingConsentAccepted())) return;
    // Read after the visit has been recorded, so that its ids are there. With no session the id is
    // made up from kind and phone time: 'manual' at 1000 gives 'manual-1000'.
    const session = timeTrackingService.getActiveSession();
    // Collection knows a visit by the ledger's id, where the ledger has it.
    const entryId = session?.offlineV2EntryId ?? session?.localEntryId ?? `${kind}-${phoneTime.now()}`;
    const circle = { lat: site.latitude, lng: site.longitude, radius: resolveWorkSiteRadius(site)! };
    const companyId = owner.companyId ?? undefined;
    // Collection, fusion and forwarding start in turn; if one fails, those after it are skipped
    // and the failure is reported.
    await sensing.activityCollectionService.startCollection(workerId, projectId, entryId, circle, companyId);
    await sensing.sensorFusionService.start();
    host.startClassificationForwarding();
    report('sensor_start_success', 'success', null, { entryId, source: `useSeamlessTracking_${kind}_pipeline` });
  } catch (error) {
    // Reported as 'info' and not thrown, because the visit stands without its sensors.
    report('sensor_start_failed', 'info', 'sensor_start_failed', { message: errorText(error) });
  }
}

export async function stopSensing(): Promise<void> {
  const sensing = findActivitySensing();
  // Each stop ignores its own failure, so a fusion that will not stop does not keep the collection
  // from being stopped.
  await ignoringFailure(() => sensing?.sensorFusionService.stop());
  // The collection's stop ends with a sync, and no check-out is to wait for a slow server.
  await answerWithin(
    ignoringFailure(() => sensing?.activityCollectionService.stopCollection()),
    SIDECAR_STOP_LIMIT_MS,
  );
}
