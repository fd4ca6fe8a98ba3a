/*
 * Holds the steps that accompany one visit: starting activity collection and native recognition,
 * starting sensor fusion, judging a day's summary and suggesting a break. The visit object carries
 * the ids and the check-in position from step to step, and no state is kept here. Both starting
 * functions first ask for tracking consent and do nothing without it.
 */
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { readSignedInWorker } from '@/store/signedIn';
import { hasTrackingConsentAccepted } from '@/store/trackingConsent';
import { DEFAULT_GEOFENCE_RADIUS_M } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import { activityCollectionService, type DailyActivitySummary } from '../../activityCollectionService';
import type { Place } from '../../geometry';
import { sensorFusionService } from '../../sensorFusionService';
import { type ActivityAnomalyResult, anomalyDetectionService } from '../anomalyDetectionService';
import { lunchBreakDetectionService } from '../lunchBreakDetectionService';

/** A check-in of the orchestrator's own. */
export interface Visit {
  workerId: string;
  siteId: string;
  siteName: string | null;
  /**
   * Names the visit in activity collection, and becomes both the time entry id and the session id
   * in native recognition.
   */
  localEntryId: string;
  /**
   * In milliseconds on the same scale as the sample timestamps, with which it is compared
   * directly.
   */
  checkInTime: number;
  position: Place | null;
}

const SUGGESTED_BREAK = { confidence: 0.8, durationMinutes: 15 };

/** A phone without a fix reports 0. */
export function placeOf(latitude?: number | null, longitude?: number | null): Place | null {
  // A zero in either coordinate is enough to give null, as is a missing one.
  return latitude && longitude ? { latitude, longitude } : null;
}

export async function startCollecting(visit: Visit, radius = DEFAULT_GEOFENCE_RADIUS_M): Promise<void> {
  if (!(await hasTrackingConsentAccepted())) return;
  const { workerId, siteId: projectId, siteName: projectName, localEntryId, position } = visit;
  const companyId = readSignedInWorker()?.companyId;
  // Without a check-in position the geofence is null, and both services are started without one.
  const geofence = position && { lat: position.latitude, lng: position.longitude, radius };
  // Collection comes first and its failure reaches the caller, in which case no recognition
  // session is started. A failure of recognition itself is swallowed, so collection goes on alone.
  await activityCollectionService.startCollection(workerId, projectId, localEntryId, geofence, companyId);
  const ids = { workerId, companyId, projectId, timeEntryId: localEntryId, localEntryId };
  await activityRecognitionCoreService
    .startSession({ ...ids, projectName, zoneId: null, isOnSite: true, geofence })
    .catch(() => undefined);
}

/** Whether it could be started. */
export async function startSensorFusion(): Promise<boolean> {
  if (!(await hasTrackingConsentAccepted())) return false;
  return sensorFusionService.start().then(
    () => true,
    () => false,
  );
}

/** Judges the day, and only then lets it into the baseline. */
export async function judgeDay(workerId: string, summary: DailyActivitySummary): Promise<ActivityAnomalyResult> {
  // If the analysis fails, the baseline stays untouched. In the reverse order the day would be
  // compared with a baseline that already contains it.
  const result = await anomalyDetectionService.analyzeActivity(summary, workerId);
  await anomalyDetectionService.updateBaseline(workerId, summary);
  return result;
}

/** Whether a break was found and suggested. */
export async function suggestBreakIfResting({ workerId, checkInTime, position }: Visit): Promise<boolean> {
  // Samples from before the check-in are dropped, so standing still on the way to the site does
  // not count towards a break.
  const samples = activityCollectionService.getSamples().filter(({ timestamp }) => timestamp >= checkInTime);
  // The newest sample tells best where the worker is now; the check-in position stands in when
  // there is none. With neither, no suggestion can be made because it needs a location.
  const place = samples.at(-1) ?? position;
  if (!place || !lunchBreakDetectionService.detectSingleWorkerBreak(samples)) return false;
  // Confidence and duration are the fixed values above, not measurements, since the check for a
  // single worker answers only yes or no.
  await lunchBreakDetectionService.suggestLunchBreak(workerId, {
    suggested: true,
    ...SUGGESTED_BREAK,
    startTime: new Date(phoneTime.now()),
    workersOnBreak: [workerId],
    location: { lat: place.latitude, lng: place.longitude },
  });
  return true;
}
