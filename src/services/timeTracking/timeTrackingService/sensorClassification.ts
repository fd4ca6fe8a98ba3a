/*
 * Takes each classification from sensor fusion while a visit is held and sensing is allowed, and
 * spreads it in turn to the collection, the segments, recognition and session recovery. The
 * collection is also the source of the context and deltas that go along with it. Nothing is
 * awaited, so slow receivers don't hold up the sensors.
 */
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { attempt } from '@/utils/attempt';
import { activityPlacementService } from '../activityPlacementService';
import type { TimeTrackingService } from './index';
import { type ActivityClassification, type ActivitySensing, findActivitySensing } from './partners';
import { canSenseForSession } from './sensing';

/** Hands what the motion sensors found to everything that follows the worker's day. */
export function onSensorClassification(service: TimeTrackingService, classification: ActivityClassification): void {
  const session = service.activeSession;
  const sensing = findActivitySensing();
  // Checked for each classification, because the visit may end or its eligibility change while the
  // listener is still subscribed.
  if (!sensing || !canSenseForSession(session)) return;
  const { activityCollectionService: collection, activityRecognitionCoreService: recognition } = sensing;
  const { activity, confidence, intensity } = classification;
  collection.updateClassification(activity, confidence, intensity);
  attempt(() => forwardClassificationToSegmentService(sensing, classification));
  const context = collection.getRecognitionContextSnapshot?.() ?? { zoneId: null, isOnSite: null };
  const placement = activityPlacementService.getDeclaredPlacementSync();
  // The declared placement comes after the spread and so replaces any placement in the snapshot,
  // even when it is undefined.
  recognition.ingestShadowClassification(classification, { ...context, placement }).catch(() => undefined);
  if (session.checkInLocation) {
    const { latitude, longitude } = session.checkInLocation;
    // Recovery is given the place of the check-in, and 1 for high intensity or 0 for low and
    // medium. Without a check-in location it isn't updated.
    stateRecoveryService.updateSession(latitude, longitude, intensity === 'high' ? 1 : 0).catch(() => undefined);
  }
}

function forwardClassificationToSegmentService(
  { activityCollectionService: collection, activitySegmentService }: ActivitySensing,
  { activity, confidence, metrics, fusedData: { accel, gyro, baro } }: ActivityClassification,
): void {
  // With only stepsDelta 12 in the snapshot, the segment gets 12 steps, distance 0, floors 0 and
  // null pressure.
  const delta = collection.getSegmentDeltaSnapshot?.();
  const location = delta?.location ?? collection.getLastLocation();
  activitySegmentService.onClassification(
    {
      activity,
      confidence,
      features: {
        meanLinearAccelMag: metrics.magnitude,
        varLinearAccelMag: metrics.variance,
        meanVerticalAccel: accel.verticalMovement,
        varVerticalAccel: accel.verticalMovement,
        dominantFreq: metrics.frequency,
        isRepetitive: metrics.isRepetitive,
        rotationMag: gyro.rotationRate,
        wristRotation: gyro.rollVariance,
        bodyTilt: gyro.pitchVariance,
        armSwing: gyro.yawVariance,
        pressureDelta: baro.altitudeChange,
        stepRate: delta?.stepsDelta ?? 0,
        gpsSpeed: delta?.gpsSpeedMps ?? null,
      },
      scores: {},
    },
    location && { lat: location.latitude, lng: location.longitude },
    delta?.stepsDelta ?? 0,
    delta?.distanceDelta ?? 0,
    delta?.pressureHpa ?? null,
    delta?.floorsDelta ?? 0,
  );
}
