/*
 * Holds the decisions made about samples: what the worker is doing, which source to believe, when
 * to sample next and whether a sample is worth storing. The functions keep no state and work from
 * their arguments, constants and configured thresholds. Those thresholds are read on each call, so
 * a changed setting applies from the next decision.
 */
import {
  getActivityCyclingSpeedThresholdMps,
  getActivityIdleSampleIntervalSeconds,
  getActivityRunningSpeedThresholdMps,
  getActivityVehicleSpeedThresholdMps,
  getActivityWalkingSpeedThresholdMps,
} from '@/config/featureFlags';
import type { CollectionGeofence } from '@/services/timeTracking/timeTrackingService/partners';
import { haversineDistance, pointInPolygon } from '@/utils/geoUtils';
import { distanceBetween, hasPosition, type Place } from '../geometry';
import type { ActivitySample, Classified } from './types';

export interface Pace {
  /** Metres a second. */
  speed: number;
  stepsSinceLast: number;
}

export const FRESH_FOR_MS = 30_000;
const LEAST_FUSION_CONFIDENCE = 30;
const STANDING_BELOW_MPS = 0.3;
const MOVING_INTERVAL_S = 5;
/**
 * Names missing here, such as stationary or digging, use the configured idle interval.
 */
const INTERVALS_S = new Map([
  ...['running', 'vehicle', 'cycling', 'walking', 'carrying'].map((name) => [name, MOVING_INTERVAL_S] as const),
  ...['climbing', 'hammering', 'shoveling', 'lifting'].map((name) => [name, 10] as const),
  ...['bending', 'reaching_up', 'operating_machine'].map((name) => [name, 15] as const),
]);
const WORTH_STORING = { afterMs: 60_000, movedM: 10, pressureHpa: 0.5 };

export function checkGeofence(geofence: CollectionGeofence | null, { latitude, longitude }: Place): boolean {
  // No geofence means everywhere is on site, so callers that must tell the two apart have to check
  // for null themselves.
  if (!geofence) return true;
  const { geofenceType, polygon, lat, lng, radius } = geofence;
  // A polygon with fewer than three corners encloses nothing, so the circle is used instead.
  if (geofenceType === 'polygon' && polygon && polygon.length >= 3) return pointInPolygon(latitude, longitude, polygon);
  return haversineDistance(latitude, longitude, lat, lng) <= radius;
}

/** What speed and steps alone say. An old fix's speed says nothing. */
export function classifyActivity({ speed, stepsSinceLast: steps }: Pace, isFixFresh: boolean): string {
  const reaches = (threshold: number) => isFixFresh && speed >= threshold;
  const isVehicleSpeed = reaches(getActivityVehicleSpeedThresholdMps());
  // The order of the tests matters. At vehicle speed with 2 steps, this test, running and cycling
  // all fail, and the result is walking.
  if (isVehicleSpeed && steps <= 1) return 'vehicle';
  if (reaches(getActivityRunningSpeedThresholdMps()) && steps >= 3) return 'running';
  if (reaches(getActivityCyclingSpeedThresholdMps()) && !isVehicleSpeed && steps <= 2) return 'cycling';
  // With an old fix only the steps decide: one step gives walking, none gives stationary.
  return reaches(getActivityWalkingSpeedThresholdMps()) || steps >= 1 ? 'walking' : 'stationary';
}

/** Whose word counts: the motion sensors', while it is fresh and sure enough. */
export function chooseSource(
  { activity, confidence }: Classified,
  isFresh: boolean,
): ActivitySample['classificationSource'] {
  // Confidence must exceed the limit: 30 still falls back to GPS, 31 does not.
  if (!isFresh || confidence <= LEAST_FUSION_CONFIDENCE) return 'gps_fallback';
  return activity === 'unknown' ? 'sensor_fusion_unknown_fallback' : 'sensor_fusion';
}

export function isStationary(activity: string, speed: number): boolean {
  // Unknown activity counts as standing only below 0.3 m/s; at exactly 0.3 it counts as moving.
  return activity === 'stationary' || activity === 'break' || (activity === 'unknown' && speed < STANDING_BELOW_MPS);
}

/** 0 means no samples by the clock. */
export function resolveSampleIntervalSeconds(activity: string, { speed, stepsSinceLast }: Pace): number {
  const interval = Math.max(0, INTERVALS_S.get(activity) ?? getActivityIdleSampleIntervalSeconds());
  const isMoving = speed >= getActivityWalkingSpeedThresholdMps() || stepsSinceLast >= 1;
  // Unknown activity with a step or walking speed is sampled every 5 s, but an idle interval of 0
  // stays 0.
  return interval > 0 && activity === 'unknown' && isMoving ? MOVING_INTERVAL_S : interval;
}

/** Whether a sample says anything that the last stored one did not. */
export function shouldPersistSample(
  sample: ActivitySample,
  last: { sample: ActivitySample | null; ageMs: number; pressure: number | undefined },
  geofence: CollectionGeofence | null,
): boolean {
  const { sample: stored, ageMs, pressure } = last;
  // The first sample is always stored, and after 60 s so is one that shows no change.
  if (!stored || ageMs >= WORTH_STORING.afterMs) return true;
  // Sides of the geofence are compared only when both samples have a position, so losing the GPS
  // does not look like leaving the site.
  const arePlaced = hasPosition(sample) && hasPosition(stored);
  return (
    sample.activityType !== stored.activityType ||
    sample.stepsSinceLast > 0 ||
    (arePlaced && checkGeofence(geofence, sample) !== checkGeofence(geofence, stored)) ||
    distanceBetween(stored, sample) > WORTH_STORING.movedM ||
    Boolean(sample.pressureHpa && pressure && Math.abs(sample.pressureHpa - pressure) > WORTH_STORING.pressureHpa)
  );
}
