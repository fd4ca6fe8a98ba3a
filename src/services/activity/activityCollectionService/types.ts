/*
 * Shapes of the data in the collection: a context names the visit, a fix and a classification feed
 * a sample, and a reason tells why it was taken.
 */
import type { ActivitySummary, CollectionGeofence } from '@/services/timeTracking/timeTrackingService/partners';
import type { ActivityDecisionMode, ActivitySourceLane } from '@/utils/activityVocabulary';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';

export type DailyActivitySummary = ActivitySummary;

/** Whose visit is being sampled. */
export interface CollectionContext {
  companyId: string;
  workerId: string;
  projectId: string;
  timeEntryId: string | null;
  geofence: CollectionGeofence | null;
}

/**
 * The envelope is partial; its fields are copied into a sample only when `rawRetentionVersion` is
 * 1.
 */
export interface CollectionFix extends Partial<RawRetentionEnvelope> {
  /** When it was captured. */
  timestamp: number;
  coords: {
    latitude: number;
    longitude: number;
    accuracy?: number | null;
    altitude?: number | null;
    speed?: number | null;
    heading?: number | null;
  };
  mocked?: boolean;
}

export interface Classified {
  activity: string;
  confidence: number;
  intensity: string;
}

/**
 * Only 'interval' samples face the storing rules, and only 'shutdown' is taken while the run is
 * stopping.
 */
export type SampleReason = 'interval' | 'gap_watchdog' | 'warmup' | 'background' | 'shutdown';

export interface ActivitySample extends Partial<RawRetentionEnvelope> {
  /** The fix's own time: samples that use one fix carry one time. */
  timestamp: number;
  workerId: string;
  projectId: string;
  /** NaN without a valid position. */
  latitude: number;
  longitude: number;
  accuracy: number;
  altitude?: number;
  /**
   * New steps since the preceding sample, never negative; `cumulativeSteps` is the run's total
   * including them.
   */
  stepsSinceLast: number;
  cumulativeSteps: number;
  distanceMeters: number;
  speedMps: number;
  isStationary: boolean;
  activityType: string;
  floorsClimbed: number;
  pressureHpa?: number;
  barometer?: { available: true; pressureHpa: number; capturedAt: number };
  /**
   * 'unknown' marks a sample that was built without a fix.
   */
  provider: 'native' | 'unknown';
  classificationSource: 'sensor_fusion' | 'gps_fallback' | 'sensor_fusion_unknown_fallback';
  sourceLane?: ActivitySourceLane;
  decisionMode?: ActivityDecisionMode;
  /**
   * Age of the last classification in whole milliseconds, set only while that is fresh.
   */
  sensorFreshMs?: number;
  isMocked: boolean;
}
