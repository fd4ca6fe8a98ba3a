import type { LocationSample } from '@/database/asyncStorageDb';
import { resolveOutboundTelemetryIdentity } from '@/services/foundation/outboundIdentity';
import { isValidCoordinate } from '@/utils/geoUtils';
import { isRecord } from '@/utils/plainData';
import { sanitizeOutboundRecognitionSnapshot } from '../activity/recognition';
import {
  asBoolean,
  asRecord,
  atLeastZero,
  cleanText,
  finite,
  parseRecord,
  unlessEmpty,
  unlessNegative,
} from '../values';

export type LocationSampleUpload = ReturnType<typeof toLocationSampleUpload>;
export type ActivitySampleUpload = ReturnType<typeof toActivitySampleUpload>;
export type SampleUpload = LocationSampleUpload | ActivitySampleUpload;

export function sanitizeOutboundGpsPoint(point: {
  latitude?: unknown;
  longitude?: unknown;
}): { hasValidGps: true; latitude: number; longitude: number } | { hasValidGps: false } {
  const [latitude, longitude] = [finite(point.latitude), finite(point.longitude)];
  const isValid = latitude !== undefined && longitude !== undefined && isValidCoordinate(latitude, longitude);
  return isValid ? { hasValidGps: true, latitude, longitude } : { hasValidGps: false };
}

export function sanitizeOutboundMotionMetrics(metrics: unknown) {
  if (!isRecord(metrics)) return undefined;
  const confidence = asRecord(metrics.decisionConfidence) ?? {};
  const confidenceClass = cleanText(confidence.class);
  const factors = Array.isArray(confidence.factors) ? confidence.factors.filter(cleanText).join(',') : '';
  const confidenceReason = confidenceClass && `decision_confidence:${confidenceClass}${factors && `:${factors}`}`;
  return unlessEmpty({
    speedMps: finite(metrics.speedMps) ?? finite(confidence.jumpSpeedMps),
    distanceMeters: atLeastZero(metrics.distanceMeters) ?? atLeastZero(confidence.jumpDistanceMeters),
    stepsSinceLast: atLeastZero(metrics.stepsSinceLast),
    forced: asBoolean(metrics.forced),
    reason: cleanText(metrics.reason) ?? confidenceReason,
  });
}

/** What a sample says on either channel. */
function commonMembers(sample: LocationSample) {
  const identity = resolveOutboundTelemetryIdentity({
    projectId: sample.project_id,
    timeEntryId: sample.time_entry_id,
  });
  const point = sanitizeOutboundGpsPoint(sample);
  return {
    projectId: identity.projectId ?? undefined,
    timeEntryId: identity.timeEntryId ?? undefined,
    localTimeEntryId: identity.localTimeEntryId ?? undefined,
    operationId: cleanText(sample.operation_id),
    mobileSessionId: cleanText(sample.session_id),
    mobileSegmentId: identity.localTimeEntryId ?? undefined,
    timestamp: sample.timestamp,
    ...(point.hasValidGps ? { latitude: point.latitude, longitude: point.longitude } : { hasGps: false }),
    accuracy: unlessNegative(sample.accuracy),
    altitude: sample.altitude ?? undefined,
    provider: sample.provider === 'native_core' ? 'native_core' : 'unknown',
    classificationSource: sample.classification_source ?? 'gps_fallback',
    sensorFreshMs: atLeastZero(sample.sensor_fresh_ms),
    motionMetrics: sanitizeOutboundMotionMetrics(parseRecord(sample.motion_metrics)),
  };
}

export function toLocationSampleUpload(sample: LocationSample) {
  return {
    ...commonMembers(sample),
    mobileRecordId: sample.id,
    source: 'fused',
    speed: sample.speed ?? undefined,
    heading: sample.heading ?? undefined,
    activityType: sample.activity_type || undefined,
    activityConfidence: sample.activity_confidence ?? undefined,
    activityIntensity: sample.activity_intensity ?? undefined,
    stepsSinceLast: atLeastZero(sample.steps_since_last),
    cumulativeSteps: atLeastZero(sample.cumulative_steps),
    floorsClimbed: atLeastZero(sample.floors_climbed),
    pressureHpa: sample.pressure_hpa ?? undefined,
    isMocked: Number(sample.is_mocked) >= 1 || undefined,
  };
}

export function toActivitySampleUpload(sample: LocationSample) {
  return {
    workerId: sample.worker_id,
    ...commonMembers(sample),
    steps: atLeastZero(sample.steps_since_last) ?? 0,
    cumulativeSteps: atLeastZero(sample.cumulative_steps) ?? 0,
    activityConfidence: sample.activity_confidence ?? 0,
    distanceMeters: 0,
    speedMps: sample.speed ?? 0,
    isStationary: sample.activity_type === 'stationary',
    activityType: sample.activity_type || 'unknown',
    floorsClimbed: atLeastZero(sample.floors_climbed) ?? 0,
    recognitionSnapshot: sanitizeOutboundRecognitionSnapshot(parseRecord(sample.motion_metrics)?.recognitionSnapshot),
  };
}

/** For a backend from before these members. */
export function stripServerFutureTelemetryIdentityFields(samples: readonly SampleUpload[]): object[] {
  return samples.map(({ localTimeEntryId, operationId, mobileSessionId, mobileSegmentId, ...sample }) => sample);
}
