/*
 * Turns whatever a collector hands over into a complete sample that can be bound to the insert.
 * Blank ids, unusable numbers and missing times are replaced, the two ways of stating a mock are
 * reconciled, and a sample without a key gets one derived from its content. That derived key is
 * what lets a repeated delivery merge into the row already stored.
 */
import { fnv1a32 } from '@/utils/fnv1a';
import { copyRawRetention } from '@/utils/rawRetention';
import type { StoreContext } from '../context';
import { toBinaryFlag, toNumberOrNull, trimmedText } from '../values';
import { type LocationActivitySampleRow, type SampleMockState, toMockState } from './sampleRow';

type ArchiveField = Extract<keyof LocationActivitySampleRow, `archive${string}`>;

/**
 * Archive fields are not a collector's to set, and the time of the raw location is worked out when
 * the row is written.
 */
type WrittenSample = Omit<LocationActivitySampleRow, ArchiveField | 'rawLocationCapturedAtUtc'>;

/** A sample as its collector hands it over: all but the company may be missing. */
export type LocationActivitySampleInput = Partial<WrittenSample> & { companyId: string };

/**
 * Throws when the company is blank. The key is derived from the record as it was given, before the
 * trimming done here, so " w1 " and "w1" as worker give different keys.
 */
export function sanitizeSampleRecord(context: StoreContext, record: LocationActivitySampleInput): WrittenSample {
  const now = context.now();
  // `updatedAt` is never earlier than this, even if the record claims so: created at 200 and
  // updated at 150 is stored as 200 for both.
  const createdAt = toNumberOrNull(record.createdAt) ?? now;
  return {
    sampleId: trimmedText(record.sampleId) || context.createId('sample'),
    sampleKey: trimmedText(record.sampleKey) || buildDeterministicSampleKey(record),
    companyId: context.requireCompanyId(record.companyId, 'offline_v2_location_sample'),
    workerId: String(record.workerId ?? '').trim(),
    projectId: record.projectId ?? null,
    timeEntryId: record.timeEntryId ?? null,
    sessionId: record.sessionId ?? null,
    operationId: trimmedText(record.operationId) || null,
    timestamp: Number.isFinite(record.timestamp) ? (record.timestamp as number) : now,
    latitude: toNumberOrNull(record.latitude),
    longitude: toNumberOrNull(record.longitude),
    accuracy: toNumberOrNull(record.accuracy),
    altitude: toNumberOrNull(record.altitude),
    speed: toNumberOrNull(record.speed),
    heading: toNumberOrNull(record.heading),
    activityType: record.activityType ?? null,
    activityConfidence: toNumberOrNull(record.activityConfidence),
    activityIntensity: record.activityIntensity ?? null,
    stepsSinceLast: toNumberOrNull(record.stepsSinceLast),
    cumulativeSteps: toNumberOrNull(record.cumulativeSteps),
    floorsClimbed: toNumberOrNull(record.floorsClimbed),
    pressureHpa: toNumberOrNull(record.pressureHpa),
    provider: record.provider ?? null,
    classificationSource: record.classificationSource ?? null,
    sensorFreshMs: toNumberOrNull(record.sensorFreshMs),
    isMocked: toBinaryFlag(record.isMocked),
    mockState: givenMockState(record),
    motionMetrics: record.motionMetrics ?? null,
    origin: record.origin || 'runtime',
    syncedLocation: toBinaryFlag(record.syncedLocation),
    syncedActivity: toBinaryFlag(record.syncedActivity),
    pendingSqliteBackfill: toBinaryFlag(record.pendingSqliteBackfill),
    createdAt,
    updatedAt: Math.max(createdAt, toNumberOrNull(record.updatedAt) ?? now),
    ...copyRawRetention(record),
  };
}

/** The older flag speaks only where the state does not. */
function givenMockState({ mockState, isMocked }: LocationActivitySampleInput): SampleMockState {
  // Evidence of a mock wins over a contradicting field: "not_mocked" together with a flag of 1
  // gives "mocked".
  if (mockState === 'mocked' || isMocked === 1) return 'mocked';
  return mockState === 'not_mocked' || isMocked === 0 ? 'not_mocked' : toMockState(mockState);
}

/** The same fix handed over twice is one sample. */
export function buildDeterministicSampleKey(record: LocationActivitySampleInput): string {
  // Used in the hash and again as the readable suffix. A missing time gives 0 here, although the
  // stored row gets the current time, so the key does not depend on when it is built.
  const timestamp = integerText(record.timestamp);
  // Order, separator and rounding all feed the hash, so a change to any of them gives known
  // samples new keys.
  const parts = [
    record.companyId || '',
    record.workerId || '',
    record.projectId || '',
    record.timeEntryId || '',
    timestamp,
    coordinateText(record.latitude),
    coordinateText(record.longitude),
    integerText(record.accuracy),
    record.activityType || '',
    record.provider || '',
  ];
  return `sample_${fnv1a32(parts.join('|')).toString(16)}_${timestamp}`;
}

/**
 * Rounds to a whole number; 12.4 gives "12", and anything that is not a finite number gives "0".
 */
export function integerText(value: unknown): string {
  return typeof value === 'number' && Number.isFinite(value) ? String(Math.round(value)) : '0';
}

/**
 * A missing coordinate gives "null", which keeps it apart from a real 0, written "0.000000".
 */
export function coordinateText(value: unknown): string {
  return typeof value === 'number' && Number.isFinite(value) ? value.toFixed(6) : 'null';
}
