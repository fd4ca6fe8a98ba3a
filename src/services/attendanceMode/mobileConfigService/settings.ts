/*
 * Holds the default settings and lays server or stored values over them, field by field. Both
 * exported functions accept unknown input and return a complete, newly built object, so callers
 * need not handle gaps. The types are derived from the defaults, which therefore also decide which
 * names and value types are accepted.
 */
import { isRecord, type PlainRecord } from '@/utils/plainData';

const DEFAULT_OPERATIONAL_CONFIG = {
  geofenceRadiusMeters: 300,
  syncIntervalMs: 30_000,
  sensorSampleRateHz: 10,
  maxSyncQueueSize: 1000,
  maxActivitySamples: 2000,
  checkInCooldownMs: 5000,
  maxShiftDurationMs: 16 * 3_600_000,
  offlineDataRetentionMs: 7 * 86_400_000,
  maxAltitudeToleranceMeters: 50,
  activityMlEnabled: false,
  activityMlShadowMode: false,
  activityMlConfidenceThreshold: 40,
};

const DEFAULT_THRESHOLDS = {
  geofence: { bufferPercentage: 0.2, warningThreshold: 0.8, maxDistanceNoApproval: 500 },
  accident: { impactThreshold: 3, stillnessThreshold: 0.5, responseTimeoutSec: 30 },
  lunchBreak: { stationarySpeedThreshold: 0.3, minBreakDurationMin: 5, proximityMeters: 50 },
  gps: { timeoutMs: 15_000, lowAccuracyThreshold: 20, maxAccuracyThreshold: 50, maxCacheAgeMs: 600_000 },
  anomaly: {
    defaultStepsPerHour: 3000,
    defaultActivePercentage: 0.6,
    defaultStationaryPercentage: 0.4,
    defaultFloorsPerDay: 5,
    defaultDistancePerHour: 800,
    stdStepsPerHour: 1200,
    stdActivePercentage: 0.15,
  },
};

export type MobileOperationalConfig = typeof DEFAULT_OPERATIONAL_CONFIG;
export type MobileDetectionThresholds = typeof DEFAULT_THRESHOLDS;

/**
 * A group may be absent, null or partly filled; the gaps are closed from the defaults.
 */
export type ServerThresholds = {
  [Group in keyof MobileDetectionThresholds]?: Partial<MobileDetectionThresholds[Group]> | null;
};

/** A value of another type than the default's is passed over. */
function overDefaults<T extends object>(defaults: T, given: unknown): T {
  const received: PlainRecord = isRecord(given) ? given : {};
  // Walks the names of the defaults, so unknown names in the input are dropped. The text "9000"
  // for a number is refused, as is NaN, but zero and negative numbers pass.
  const fields = Object.entries(defaults).map(([name, value]) => {
    const isUsable = typeof received[name] === typeof value && !Number.isNaN(received[name]);
    return [name, isUsable ? received[name] : value];
  });
  return Object.fromEntries(fields) as T;
}

export function operationalOverDefaults(given?: unknown): MobileOperationalConfig {
  const config = overDefaults(DEFAULT_OPERATIONAL_CONFIG, given);
  // With no length at all, every visit would count as forgotten.
  const { maxShiftDurationMs } = config.maxShiftDurationMs > 0 ? config : DEFAULT_OPERATIONAL_CONFIG;
  return { ...config, maxShiftDurationMs };
}

export function thresholdsOverDefaults(given?: unknown): MobileDetectionThresholds {
  const received: PlainRecord = isRecord(given) ? given : {};
  // Groups are merged one by one, so a bad one costs only itself: with `gps: { timeoutMs: 9000 }`
  // and `lunchBreak: null`, the timeout becomes 9000 and the lunch break keeps its defaults.
  const groups = Object.entries(DEFAULT_THRESHOLDS).map(([name, group]) => [name, overDefaults(group, received[name])]);
  return Object.fromEntries(groups) as MobileDetectionThresholds;
}
