/*
 * Translates samples between the snake_case shape of the shadow and the record shape of the
 * ledger, and derives the key by which a repeated fix is recognised. The two converters share the
 * lists `TEXTS` and `NUMBERS`, so a field added there travels in both directions. Sync state is
 * reduced to 0 or 1 on the way, with `locationFlag` settling which of two location fields counts.
 */
import { fnv1a32 } from '@/utils/fnv1a';
import { finiteOrNull, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { copyRawRetention } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import type { LocationActivitySampleInput, LocationActivitySampleRow } from '../../offlineV2';
import { fieldOf } from '../../offlineV2/columns';
import { coordinateText, integerText } from '../../offlineV2/store/samples/sanitizeSample';
import { trimmedText } from '../../offlineV2/store/values';
import type { Flag, LocationSample, NewLocationSample } from '../types';

export type SampleInput = LocationActivitySampleInput & { rawLocationCapturedAtUtc: number | null };

/** The same fix stored twice is one sample. */
export function buildLocationActivitySampleKey(sample: Partial<NewLocationSample>): string {
  const timestamp = integerText(sample.timestamp);
  // The order of these parts and the empty text for missing ones are part of the key. Changing
  // either gives a stored fix a new key, and it would no longer be matched with its earlier copy.
  const fingerprint = [
    sample.worker_id || '',
    sample.project_id || '',
    sample.time_entry_id || '',
    timestamp,
    coordinateText(sample.latitude),
    coordinateText(sample.longitude),
    integerText(sample.accuracy),
    sample.activity_type || '',
    sample.provider || '',
  ];
  // The hash has only 32 bits; with the timestamp spelled out beside it, two samples can collide
  // only if they carry the same time.
  return `sample_${fnv1a32(fingerprint.join('|')).toString(16)}_${timestamp}`;
}

/**
 * Accepts numbers, booleans and numeric text: `true`, '1' and 2 give 1, while null, 0.5 and
 * unreadable text give 0, since NaN fails the comparison.
 */
export function toFlag(value: unknown): Flag {
  return Number(value) >= 1 ? 1 : 0;
}

/**
 * `synced_location` wins whenever it is set, even to 0: with `synced` at 1 the result is still 0.
 * The `synced` field counts only if the other is null or undefined.
 */
export function locationFlag(sample: Partial<LocationSample>): Flag {
  return sample.synced_location ?? sample.synced ?? 0;
}

/**
 * There is no fallback to `synced`, so a row that has only `synced: 1` still counts as unsent
 * activity.
 */
export function activityFlag(sample: Partial<LocationSample>): Flag {
  return sample.synced_activity ?? 0;
}

/** What both stores hold under the same name, in either notation. */
const TEXTS = [
  'project_id',
  'time_entry_id',
  'session_id',
  'operation_id',
  'activity_type',
  'activity_intensity',
  'provider',
  'classification_source',
  'motion_metrics',
] as const;
/**
 * These pass through `finiteOrNull` in both directions, so NaN or infinity ends as null, whereas
 * texts are only defaulted to null.
 */
const NUMBERS = [
  'latitude',
  'longitude',
  'accuracy',
  'altitude',
  'speed',
  'heading',
  'activity_confidence',
  'steps_since_last',
  'cumulative_steps',
  'floors_climbed',
  'pressure_hpa',
  'sensor_fresh_ms',
] as const;

export function toLocationActivitySampleRecord(sample: LocationSample): SampleInput {
  // Read once, so that all times missing from a sample are filled with the same moment. The
  // fallback does not enter a computed key, which uses the sample's own timestamp.
  const now = phoneTime.now();
  return {
    ...copyRawRetention(sample),
    rawLocationCapturedAtUtc: sample.rawLocationCapturedAtUtc ?? null,
    sampleId: sample.id,
    sampleKey: trimmedOrNull(sample.sample_key) ?? buildLocationActivitySampleKey(sample),
    companyId: trimmedText(sample.company_id),
    workerId: sample.worker_id,
    timestamp: sample.timestamp || now,
    ...Object.fromEntries(TEXTS.map((field) => [fieldOf(field), sample[field] ?? null])),
    ...Object.fromEntries(NUMBERS.map((field) => [fieldOf(field), finiteOrNull(sample[field])])),
    isMocked: toFlag(sample.is_mocked),
    origin: sample.origin ?? 'runtime',
    syncedLocation: toFlag(locationFlag(sample)),
    syncedActivity: toFlag(sample.synced_activity),
    pendingSqliteBackfill: toFlag(sample.pending_sqlite_backfill),
    createdAt: sample.created_at || now,
    updatedAt: sample.updated_at ?? sample.created_at ?? now,
  };
}

/**
 * Not an exact inverse: a missing `origin` stays null here but is written as 'runtime'.
 */
export function fromLocationActivitySampleRecord(row: LocationActivitySampleRow): LocationSample {
  const now = phoneTime.now();
  const fields = row as unknown as PlainRecord;
  // One value feeds both `synced` and `synced_location`, so they agree on every sample read from
  // the ledger.
  const syncedLocation = toFlag(row.syncedLocation);
  return {
    ...copyRawRetention(row),
    rawLocationCapturedAtUtc: row.rawLocationCapturedAtUtc,
    id: row.sampleId,
    sample_key: row.sampleKey,
    company_id: row.companyId,
    worker_id: row.workerId,
    timestamp: row.timestamp || now,
    ...Object.fromEntries(TEXTS.map((field) => [field, fields[fieldOf(field)] ?? null])),
    ...Object.fromEntries(NUMBERS.map((field) => [field, finiteOrNull(fields[fieldOf(field)])])),
    is_mocked: toFlag(row.isMocked),
    origin: row.origin ?? null,
    synced: syncedLocation,
    synced_location: syncedLocation,
    synced_activity: toFlag(row.syncedActivity),
    pending_sqlite_backfill: toFlag(row.pendingSqliteBackfill),
    created_at: row.createdAt || now,
    updated_at: row.updatedAt || row.createdAt || now,
  };
}
