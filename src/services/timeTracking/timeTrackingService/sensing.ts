import { getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { isBoundaryRuntimeSite } from '@/services/attendanceCore/workSites';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { siteBoundariesOf } from '@/services/attendanceMode/pontajModeService/siteLookup';
import { reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { sessionsMatch } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import { activityPlacementService } from '../activityPlacementService';
import { resumeDutyOfOpenVisit } from './dutyStop';
import type { TimeTrackingService } from './index';
import { type ActivitySensing, type CollectionGeofence, findActivitySensing } from './partners';
import { SIDECAR_START_LIMIT_MS, SIDECAR_STOP_LIMIT_MS } from './sidecars';
import type { ActiveSession } from './types';

const SITE_RADIUS_M = 100;

/** Names the sensing of one visit. */
export function getRecognitionSessionId(session: ActiveSession): string;
export function getRecognitionSessionId(session: ActiveSession | null): string | null;
export function getRecognitionSessionId(session: ActiveSession | null): string | null {
  return session && (session.localEntryId ?? `local-${session.checkInTime}`);
}

/** Activity collection knows a visit by the ledger's id, where the ledger has it. */
function collectionEntryId(session: ActiveSession): string {
  return session.offlineV2EntryId ?? getRecognitionSessionId(session);
}

export function canSenseForSession(session: ActiveSession | null): session is ActiveSession {
  if (!session) return false;
  const { workerId, projectId } = session;
  return getAttendanceSensingEligibility({ workerId, projectId }).allowed;
}

/** Where the office has the site, else around the place at which he came. */
function siteOf({ projectId, checkInLocation }: ActiveSession): CollectionGeofence | undefined {
  const { siteSnapshot, geofenceRadius } = pontajModeService.getConfig();
  const worksites = siteSnapshot?.filter((site) => !isBoundaryRuntimeSite(site)) ?? null;
  const site = siteBoundariesOf({ siteSnapshot: worksites, geofenceRadius }).find((one) => one.projectId === projectId);
  if (site) {
    const { latitude: lat, longitude: lng, radius, geofenceType, polygon } = site;
    return { lat, lng, radius, geofenceType, polygon };
  }
  if (!checkInLocation) return undefined;
  return { lat: checkInLocation.latitude, lng: checkInLocation.longitude, radius: SITE_RADIUS_M };
}

export function isTrackingRuntimeActiveForSession(service: TimeTrackingService, session: ActiveSession): boolean {
  const collection = findActivitySensing()?.activityCollectionService.getState();
  return (
    service.sensorFusionUnsubscribe !== null &&
    service.trackingRuntimeSessionKey === getRecognitionSessionId(session) &&
    service.recognitionSessionId === getRecognitionSessionId(session) &&
    collection?.isCollecting === true &&
    collection.workerId === session.workerId &&
    collection.projectId === session.projectId &&
    [collection.timeEntryId, collection.localEntryId].includes(collectionEntryId(session))
  );
}

/** Has the sensors run for the held session, as far as the worker's hours and consent allow. Never rejects. */
export async function ensureTrackingRuntimeForSession(
  service: TimeTrackingService,
  session: ActiveSession | null,
): Promise<void> {
  try {
    await resumeDutyOfOpenVisit(service);
    if (!canSenseForSession(session)) return await stopLeftOverRecognition(service);
    if (isTrackingRuntimeActiveForSession(service, session)) return;
    const isStarting = service.trackingRuntimeEnsureKey === getRecognitionSessionId(session);
    const started = (isStarting && service.trackingRuntimeEnsurePromise) || startTrackingRuntime(service, session);
    await (isStarting ? answerWithin(started, SIDECAR_START_LIMIT_MS) : started);
  } catch {
    // The next reload, or the next look at the native core, tries again.
  }
}

/** Rejects when a sensor could not be started; the later ones then stay off. */
export function startTrackingRuntime(service: TimeTrackingService, session: ActiveSession): Promise<void> {
  const sensing = findActivitySensing();
  if (!sensing) return Promise.resolve();
  const started = startSensors(service, sensing, session).finally(() => {
    if (service.trackingRuntimeEnsurePromise !== started) return;
    service.trackingRuntimeEnsureKey = null;
    service.trackingRuntimeEnsurePromise = null;
  });
  service.trackingRuntimeEnsureKey = getRecognitionSessionId(session);
  service.trackingRuntimeEnsurePromise = started;
  return started;
}

async function startSensors(
  service: TimeTrackingService,
  sensing: ActivitySensing,
  session: ActiveSession,
): Promise<void> {
  const { activityCollectionService: collection, sensorFusionService: fusion } = sensing;
  const { companyId } = resolveCriticalTelemetryContext();
  const starts = [
    () =>
      collection.startCollection(
        session.workerId,
        session.projectId,
        collectionEntryId(session),
        siteOf(session),
        companyId,
      ),
    () => startActivityRecognitionForSession(service, session),
    () => fusion.start(),
  ];
  await service.trackingRuntimeStop;
  for (const start of starts) {
    // A sensor that comes up after the visit has ended, however late, goes down again.
    const up = start().then(() => {
      if (!service.activeSession) service.stopTrackingRuntime(session);
    });
    await answerWithin(up, SIDECAR_START_LIMIT_MS);
    if (!sessionsMatch(service.activeSession, session)) return;
  }
  attempt(() => {
    sensing.calibrationDataService.setSensorWindowProvider(() => fusion.getSensorWindowForCalibration());
    sensing.calibrationDataService.setClassificationProvider(() => fusion.getCurrentClassification());
  });
  service.sensorFusionUnsubscribe?.();
  service.sensorFusionUnsubscribe = fusion.onClassification(service.onSensorClassification);
  // The ledger may have given the visit another id meanwhile.
  service.trackingRuntimeSessionKey = getRecognitionSessionId(service.activeSession);
}

/** Ends all sensing, without waiting for the sensors. For a visit that is over. */
export function stopTrackingRuntime(service: TimeTrackingService, session: ActiveSession | null): void {
  const sensing = findActivitySensing();
  if (!sensing) return;
  releaseClassifications(service);
  attempt(() => sensing.sensorFusionService.stop());
  const stopped = Promise.allSettled([
    sensing.activityCollectionService.stopCollection(true),
    stopActivityRecognitionForSession(service, session),
  ]);
  service.trackingRuntimeStop = answerWithin(stopped, SIDECAR_STOP_LIMIT_MS);
}

/** True when there were any to release. */
export function releaseClassifications(service: TimeTrackingService): boolean {
  const unsubscribe = service.sensorFusionUnsubscribe;
  service.sensorFusionUnsubscribe = null;
  service.trackingRuntimeSessionKey = null;
  attempt(() => unsubscribe?.());
  return unsubscribe !== null;
}

/** Never rejects. */
export async function startActivityRecognitionForSession(
  service: TimeTrackingService,
  session: ActiveSession,
): Promise<void> {
  const { companyId } = resolveCriticalTelemetryContext();
  const recognition = findActivitySensing()?.activityRecognitionCoreService;
  if (!companyId || !recognition) return;
  const localEntryId = getRecognitionSessionId(session);
  try {
    // The ledger gives a visit another id than it began with.
    if (service.recognitionSessionId !== localEntryId) await stopActivityRecognitionForSession(service, null);
    service.recognitionSessionId = localEntryId;
    await recognition.startSession({
      workerId: session.workerId,
      companyId,
      projectId: session.projectId,
      projectName: session.projectName,
      timeEntryId: session.offlineV2EntryId ?? session.localEntryId ?? null,
      localEntryId,
      zoneId: null,
      isOnSite: true,
      geofence: siteOf(session) ?? null,
      placement: await activityPlacementService.getDeclaredPlacement(),
    });
  } catch {
    // Attendance does without it, and the next look at the native core tries again.
    if (service.recognitionSessionId === localEntryId) service.recognitionSessionId = undefined;
  }
}

/** Stops what runs, or else what an earlier process may have left running for the session. Never rejects. */
export async function stopActivityRecognitionForSession(
  service: TimeTrackingService,
  session: ActiveSession | null,
): Promise<void> {
  const running = service.recognitionSessionId ?? getRecognitionSessionId(session);
  if (!running) return;
  try {
    await findActivitySensing()?.activityRecognitionCoreService.stopSession(running);
    if (service.recognitionSessionId === running) service.recognitionSessionId = null;
  } catch {
    // It is tried again with the next stop.
  }
}

async function stopLeftOverRecognition(service: TimeTrackingService): Promise<void> {
  if (service.recognitionSessionId !== undefined) return;
  await findActivitySensing()?.activityRecognitionCoreService.stopSession();
  service.recognitionSessionId ??= null;
}

/** After an automatic check-out that was not saved: the visit goes on, and so does its sensing. Never rejects. */
export async function resumeTrackingAfterCheckoutFailure(
  service: TimeTrackingService,
  session: ActiveSession,
): Promise<void> {
  const { workerId, projectId, checkInTime, localEntryId } = session;
  const held = service.activeSession;
  if (!sessionsMatch(held, session, 0) || !canSenseForSession(held)) return;
  await startTrackingRuntime(service, session).catch((error) =>
    reportFailure(error, 'checkout_tracking_resume_failed', { workerId, projectId, checkInTime, localEntryId }),
  );
}
