/*
 * Shapes one taken sample in two ways: as the location context for activity recognition and as a
 * row for the local database. Both get their coordinates through the same gate, so a position
 * withheld from one is withheld from the other. Nothing is stored or sent here; the functions only
 * build objects.
 */
import type { ActivityLocationContext } from '#platform/activityRecognitionCore';
import type { NewLocationSample } from '@/database/asyncStorageDb';
import { copyRawRetention } from '@/utils/rawRetention';
import { hasPosition } from '../geometry';
import { checkGeofence } from './rules';
import type { ActivitySample, Classified, CollectionContext, SampleReason } from './types';

/** A sample with what was known while it was taken. */
export interface TakenSample {
  sample: ActivitySample;
  /**
   * A visit id that arrives later replaces the run's context object instead of changing it, so a
   * sample already holding the old object keeps the old id.
   */
  context: CollectionContext;
  classified: Classified;
  heading: number | null;
  reason: SampleReason;
  /** False while the worker has taken the location permission away. */
  mayTellPosition: boolean;
}

/**
 * Latitude, longitude and accuracy are given together or are all null, so no accuracy is left
 * without its place.
 */
function positionOf({ sample, mayTellPosition }: TakenSample) {
  const { latitude, longitude, accuracy } = sample;
  const isTold = mayTellPosition && hasPosition(sample);
  return isTold ? { latitude, longitude, accuracy } : { latitude: null, longitude: null, accuracy: null };
}

export function toLocationContext(taken: TakenSample): ActivityLocationContext {
  const { sample, context, heading, reason } = taken;
  const { timestamp, speedMps, distanceMeters, stepsSinceLast, cumulativeSteps, floorsClimbed, provider } = sample;
  // Used both at the top level and in the evidence summary, so the two cannot disagree.
  const counts = { stepsSinceLast, cumulativeSteps, floorsClimbed, pressureHpa: sample.pressureHpa ?? null };
  // Worked out before the site answer, which becomes null when the position is withheld; otherwise
  // it would still tell where the worker is.
  const position = positionOf(taken);
  return {
    ...copyRawRetention(sample),
    timestamp,
    ...position,
    altitude: sample.altitude ?? null,
    speed: speedMps,
    heading,
    ...counts,
    zoneId: null,
    isOnSite: position.latitude === null ? null : checkGeofence(context.geofence, sample),
    provider,
    evidenceSummary: { speedMps, distanceMeters, ...counts, reason: `activity_collection_${reason}` },
  };
}

/**
 * The activity type comes from the sample, but confidence and intensity come from the
 * classification held beside it. The creation time is passed in and is separate from the time of
 * the sample.
 */
export function toLocationSample(taken: TakenSample, now: number): NewLocationSample {
  const { sample, context, classified, heading, reason } = taken;
  const { barometer, speedMps, distanceMeters, stepsSinceLast } = sample;
  // Any reason but the regular clock counts as forced, for instance a background or shutdown
  // sample.
  const forced = reason !== 'interval';
  return {
    ...copyRawRetention(sample),
    company_id: context.companyId,
    worker_id: context.workerId,
    project_id: context.projectId,
    time_entry_id: context.timeEntryId,
    timestamp: sample.timestamp,
    ...positionOf(taken),
    altitude: sample.altitude ?? null,
    speed: speedMps,
    heading: heading || null,
    activity_type: sample.activityType,
    activity_confidence: classified.confidence,
    activity_intensity: classified.intensity,
    steps_since_last: stepsSinceLast,
    cumulative_steps: sample.cumulativeSteps,
    floors_climbed: sample.floorsClimbed,
    pressure_hpa: sample.pressureHpa ?? null,
    provider: sample.provider,
    classification_source: sample.classificationSource,
    sensor_fresh_ms: sample.sensorFreshMs ?? null,
    is_mocked: sample.isMocked ? 1 : 0,
    motion_metrics: JSON.stringify({ barometer, speedMps, distanceMeters, stepsSinceLast, forced, reason }),
    synced: 0,
    synced_activity: 0,
    created_at: now,
  };
}
