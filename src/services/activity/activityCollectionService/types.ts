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
  stepsSinceLast: number;
  cumulativeSteps: number;
  distanceMeters: number;
  speedMps: number;
  isStationary: boolean;
  activityType: string;
  floorsClimbed: number;
  pressureHpa?: number;
  barometer?: { available: true; pressureHpa: number; capturedAt: number };
  provider: 'native' | 'unknown';
  classificationSource: 'sensor_fusion' | 'gps_fallback' | 'sensor_fusion_unknown_fallback';
  sourceLane?: ActivitySourceLane;
  decisionMode?: ActivityDecisionMode;
  sensorFreshMs?: number;
  isMocked: boolean;
}

export interface ActivityRealTimeUpdate extends Classified {
  workerId: string;
  projectId: string;
  timestamp: number;
  location: { latitude: number; longitude: number; accuracy: number } | null;
  activityEmoji: string;
  activityLabel: string;
  stepsSinceCheckin: number;
  isOnSite: boolean;
}

export interface GpsHealth {
  /** Readers also know "permission_denied" and "failed", which only the native core could find out. */
  status: string;
  lastLocationTimestamp: number | null;
  samplesCollected: number;
  samplesSkipped: number;
  consecutiveSkips: number;
  accuracy: number | null;
  lastLatitude: number | null;
  lastLongitude: number | null;
  backgroundPermissionMissing: boolean;
  staleLocation: boolean;
}

export interface ActivityCollectionState {
  isCollecting: boolean;
  sampleCount: number;
  currentSteps: number;
  floorsClimbed: number;
  totalDistanceMeters: number;
  currentActivity: string;
  currentConfidence: number;
  currentIntensity: string;
  workerId: string | null;
  projectId: string | null;
  timeEntryId: string | null;
  /** The id with which the run was started; the other turns into the server's. */
  localEntryId: string | null;
  sessionStartTime: number | null;
  gpsStatus: string;
}

export interface SegmentDeltaSnapshot {
  location: { latitude: number; longitude: number } | null;
  stepsDelta: number;
  distanceDelta: number;
  pressureHpa: number | null;
  floorsDelta: number;
  gpsSpeedMps: number;
}
