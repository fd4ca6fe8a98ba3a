/*
 * Merges incoming location samples into the in-memory list on `db` and writes that list back as a
 * table, so that near-identical neighbours become one row and uploaded rows make room at the size
 * cap. An incoming sample is completed with its key and flags first, because the later comparisons
 * read them. It is then looked up by key among expired rows, compared with the latest rows, and
 * finally merged or appended. The answered id belongs to the row that took the sample in, which
 * can be an older one. Rows are appended at the end, and both the duplicate search and the
 * eviction rely on that order.
 */
import { finiteOrNull } from '@/utils/plainData';
import { MAX_LOCATION_SAMPLES } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import { isRawEvidenceExpired } from '../../offlineV2/rawEvidenceRetention';
import type { OfflineDatabase } from '../index';
import { saveTable } from '../storedTables';
import { putRow, removeRows } from '../tables';
import type { LocationSample } from '../types';
import { activityFlag, buildLocationActivitySampleKey, locationFlag, toFlag } from './records';

const SEARCHED_ROWS = 80;
const SAME_MOMENT_MS = 1000;
/** About three metres. */
const SAME_PLACE_DEGREES = 0.00003;
const BOUNDARY_WORDS = ['geofence', 'boundary', 'transition', 'decision'];

/** Such a sample proves a check-in or a check-out, and never gives way to a neighbour. */
export function isGeofenceBoundaryCriticalSample(sample: LocationSample): boolean {
  // Either id is enough by itself, whatever the descriptive fields say.
  if (sample.operation_id || sample.session_id) return true;
  const words = [sample.activity_type, sample.classification_source, sample.provider, sample.origin];
  // The bar keeps the fields apart, so that a word cannot arise from the end of one and the start
  // of the next.
  const text = words
    .map((word) => word ?? '')
    .join('|')
    .toLowerCase();
  return BOUNDARY_WORDS.some((word) => text.includes(word));
}

/**
 * Compares places by a tolerance on each axis: latitudes 52.00000 and 52.00002 match, 52.00000 and
 * 52.00004 do not. If either sample is boundary critical, the tolerance gives way to exact
 * equality.
 */
export function isSameLocationBucket(one: LocationSample, other: LocationSample): boolean {
  const coordinates = [one.latitude, one.longitude, other.latitude, other.longitude];
  const missing = coordinates.filter((value) => value === null || value === undefined).length;
  // Two samples without any coordinates count as the same place; a gap in only some of the four
  // values means different places.
  if (missing > 0) return missing === coordinates.length;
  const [latitude, longitude, otherLatitude, otherLongitude] = coordinates as number[];
  if (isGeofenceBoundaryCriticalSample(one) || isGeofenceBoundaryCriticalSample(other)) {
    // Two different keys keep critical samples apart even at identical coordinates. When one key
    // is missing, the coordinates alone decide.
    if (one.sample_key && other.sample_key && one.sample_key !== other.sample_key) return false;
    return latitude === otherLatitude && longitude === otherLongitude;
  }
  return (
    Math.abs(latitude - otherLatitude) <= SAME_PLACE_DEGREES &&
    Math.abs(longitude - otherLongitude) <= SAME_PLACE_DEGREES
  );
}

/**
 * The incoming value replaces the old one unless it is null or undefined, so an incoming speed of
 * 0 still wins.
 */
const NEWER_WINS = [
  'altitude',
  'speed',
  'heading',
  'project_id',
  'activity_type',
  'activity_confidence',
  'activity_intensity',
  'pressure_hpa',
] as const;
/**
 * Handled like the list above, but ends in null instead of undefined when neither sample has a
 * value.
 */
const NEWER_WINS_OR_NULL = ['provider', 'classification_source', 'sensor_fresh_ms', 'motion_metrics'] as const;
/**
 * Taken as a maximum, not a sum: 12 and 20 steps give 20, so a repeated sample does not count its
 * steps twice.
 */
const LARGER_WINS = ['steps_since_last', 'cumulative_steps', 'floors_climbed'] as const;

/**
 * A smaller accuracy value is the better one: 8 replaces 20, while equal values keep the existing
 * position. An incoming sample without accuracy wins only by filling in a missing coordinate.
 */
function hasBetterPosition(existing: LocationSample, incoming: LocationSample): boolean {
  const accuracy = finiteOrNull(incoming.accuracy);
  const existingAccuracy = finiteOrNull(existing.accuracy);
  if (accuracy !== null && (existingAccuracy === null || existingAccuracy > accuracy)) return true;
  return (['latitude', 'longitude'] as const).some((field) => existing[field] == null && incoming[field] != null);
}

export function collapseDuplicateLocationSample(existing: LocationSample, incoming: LocationSample): LocationSample {
  // All three position fields come from one sample, so that an accuracy is not paired with the
  // other sample's coordinates.
  const position = hasBetterPosition(existing, incoming) ? incoming : existing;
  const { latitude, longitude, accuracy } = position;
  // The existing row is spread first, so its id and the fields not named below survive. Sync flags
  // take the minimum: 1 merged with 0 gives 0, and the merged row counts as unsent again because
  // it may hold new values. The mocked flag takes the maximum, so one mocked sample marks the
  // result.
  return {
    ...existing,
    timestamp: Math.min(existing.timestamp, incoming.timestamp),
    created_at: Math.min(existing.created_at ?? Number.POSITIVE_INFINITY, incoming.created_at ?? phoneTime.now()),
    latitude,
    longitude,
    accuracy,
    ...Object.fromEntries(NEWER_WINS.map((field) => [field, incoming[field] ?? existing[field]])),
    ...Object.fromEntries(NEWER_WINS_OR_NULL.map((field) => [field, incoming[field] ?? existing[field] ?? null])),
    ...Object.fromEntries(LARGER_WINS.map((field) => [field, Math.max(existing[field] ?? 0, incoming[field] ?? 0)])),
    is_mocked: toFlag(Math.max(existing.is_mocked ?? 0, incoming.is_mocked ?? 0)),
    synced: toFlag(Math.min(locationFlag(existing), locationFlag(incoming))),
    synced_activity: toFlag(Math.min(activityFlag(existing), activityFlag(incoming))),
  };
}

/**
 * Timestamps 10000 and 11000 are close enough, 11001 is not. Since a merge keeps the earlier
 * timestamp, a run of later samples cannot push this window forward. Rows with retention version 1
 * must also share the key.
 */
function isSameSample(row: LocationSample, sample: LocationSample): boolean {
  const version = sample.rawRetentionVersion ?? null;
  return (
    row.company_id === sample.company_id &&
    (row.rawRetentionVersion ?? null) === version &&
    (version !== 1 || row.sample_key === sample.sample_key) &&
    row.worker_id === sample.worker_id &&
    (row.project_id ?? null) === (sample.project_id ?? null) &&
    Math.abs(row.timestamp - sample.timestamp) <= SAME_MOMENT_MS &&
    isSameLocationBucket(row, sample)
  );
}

/** Only what was uploaded makes room. */
function holdToCap(rows: LocationSample[], newest: LocationSample): void {
  const overflow = rows.length - MAX_LOCATION_SAMPLES;
  if (overflow <= 0) return;
  // Rows are taken from the front, oldest insertion first. With 3 rows too many and 1 that
  // qualifies, 1 goes and the warning reports 2, so the list may stay above the cap.
  const evicted = new Set(
    rows
      .filter((row) => row !== newest && row.rawRetentionVersion == null && locationFlag(row) === 1)
      .slice(0, overflow),
  );
  removeRows(rows, (row) => evicted.has(row));
  if (evicted.size < overflow) {
    const shortfall = overflow - evicted.size;
    console.warn(`[OfflineDB] FIFO: ${shortfall} samples over limit but unsynced — keeping until synced`);
  }
}

export async function insertLocationSampleIntoShadow(db: OfflineDatabase, sample: LocationSample): Promise<string> {
  // The id is answered here although nothing was stored.
  if (!db.isSampleShadowPersistenceEnabled()) return sample.id;
  const given = db.retireRawSample(sample);
  const row: LocationSample = {
    ...given,
    sample_key: given.sample_key || buildLocationActivitySampleKey(given),
    synced_location: locationFlag(given),
    synced: given.synced ?? locationFlag(given),
    synced_activity: activityFlag(given),
    pending_sqlite_backfill: given.pending_sqlite_backfill ?? 0,
    updated_at: given.updated_at ?? phoneTime.now(),
    origin: given.origin ?? 'async_shadow',
  };
  const rows = db.locationSamplesCache;

  // Looks through the whole list, unlike the duplicate search further down, which sees the last 80
  // rows.
  const sameKey = rows.find(
    (other) =>
      other.company_id === row.company_id && other.worker_id === row.worker_id && other.sample_key === row.sample_key,
  );
  // An expired row with this key absorbs the repeat: none of the incoming values are merged in,
  // and the old id is answered.
  if (sameKey && isRawEvidenceExpired(sameKey)) {
    const retired = db.retireRawSample(sameKey);
    // Compares object identity, so the table is saved only when retiring gave a different object.
    if (retired !== sameKey) {
      putRow(rows, sameKey, retired);
      await saveTable(db, 'location_samples');
    }
    return sameKey.id;
  }

  // `slice` makes a copy, so `reverse` leaves the cache order alone. The most recent match wins.
  const duplicate = rows
    .slice(-SEARCHED_ROWS)
    .reverse()
    .find((other) => isSameSample(other, row));
  if (duplicate) {
    const collapsed = collapseDuplicateLocationSample(duplicate, row);
    // The merged row keeps the older id but takes the key of the incoming sample. Both location
    // flags are set to the same merged value.
    putRow(rows, duplicate, {
      ...collapsed,
      sample_key: row.sample_key,
      synced_location: collapsed.synced,
      pending_sqlite_backfill: row.pending_sqlite_backfill,
      updated_at: phoneTime.now(),
      origin: row.origin,
    });
  } else {
    rows.push(row);
    holdToCap(rows, row);
  }
  await saveTable(db, 'location_samples');
  return duplicate?.id ?? row.id;
}
