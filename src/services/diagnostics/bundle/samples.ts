/*
 * Collects the movement samples that a bundle shows of one worker, along with the health of the
 * whole sample store. Rows from the store are reduced to entries that tell whether a position was
 * recorded but not which, and unsynced rows to a shorter form still. Without a worker the health
 * alone is answered, with empty lists.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import type { LocationSample } from '@/database/asyncStorageDb/types';
import { finiteOrNull, textOrNull } from '@/utils/plainData';
import type { DiagnosticsOwner } from '../truth/owner';

export const SAMPLE_LIMIT = 180;
const UNSYNCED_LIMIT = 120;

export type SampleEntry = ReturnType<typeof toSampleEntry>;
export type ShortSampleEntry = Omit<SampleEntry, 'floorsClimbed' | 'pressureHpa' | 'provider' | 'classificationSource'>;

/**
 * Null and what is not a number count as 0: Number of a stray text gives NaN, and NaN >= 1 is
 * false.
 */
const toFlag = (value: unknown): 0 | 1 => (Number(value ?? 0) >= 1 ? 1 : 0);

/** A stored sample, without where it was taken. Rows of earlier versions lack some members. */
export function toSampleEntry(row: Partial<Record<keyof LocationSample, unknown>>) {
  // The synced member stands in when synced_location is null or missing; a stored 0 is kept.
  // hasGps needs both coordinates as numbers, and a coordinate stored as text does not count.
  return {
    id: String(row.id ?? ''),
    timestamp: finiteOrNull(Number(row.timestamp ?? 0)) ?? 0,
    activityType: textOrNull(row.activity_type),
    stepsSinceLast: finiteOrNull(row.steps_since_last),
    speed: finiteOrNull(row.speed),
    floorsClimbed: finiteOrNull(row.floors_climbed),
    pressureHpa: finiteOrNull(row.pressure_hpa),
    provider: textOrNull(row.provider),
    classificationSource: textOrNull(row.classification_source),
    syncedLocation: toFlag(row.synced_location ?? row.synced),
    syncedActivity: toFlag(row.synced_activity),
    hasGps: Number.isFinite(row.latitude) && Number.isFinite(row.longitude),
  };
}

function toShortEntry(row: LocationSample): ShortSampleEntry {
  // Picks members by name, so one added to the full entry does not slip into the short one.
  const { id, timestamp, activityType, stepsSinceLast, speed, ...more } = toSampleEntry(row);
  const { syncedLocation, syncedActivity, hasGps } = more;
  return { id, timestamp, activityType, stepsSinceLast, speed, syncedLocation, syncedActivity, hasGps };
}

export interface SampleSection {
  sampleStoreHealth: Awaited<ReturnType<typeof offlineDb.getSampleStoreHealth>> | null;
  recentWorkerSamples: SampleEntry[];
  unsyncedLocation: ShortSampleEntry[];
  unsyncedActivity: ShortSampleEntry[];
}

export const NO_SAMPLES: SampleSection = {
  sampleStoreHealth: null,
  recentWorkerSamples: [],
  unsyncedLocation: [],
  unsyncedActivity: [],
};

export async function collectSamples({ workerId, companyId }: DiagnosticsOwner): Promise<SampleSection> {
  const health = await offlineDb.getSampleStoreHealth();
  // The store is everybody's: its first and last sample would tell when a colleague came.
  const sqlite = health.sqlite && { ...health.sqlite, oldestTimestamp: null, newestTimestamp: null };
  const sampleStoreHealth = { ...health, sqlite };
  // The queries below go by worker; without an id they are not asked.
  if (!workerId) return { ...NO_SAMPLES, sampleStoreHealth };
  const own = { workerId };
  const recent = await offlineDb.getLocationSamplesByWorker(workerId, SAMPLE_LIMIT);
  const unsyncedLocation = await offlineDb.getUnsyncedLocationSamples(UNSYNCED_LIMIT, companyId, own);
  const unsyncedActivity = await offlineDb.getUnsyncedActivitySamples(UNSYNCED_LIMIT, companyId, own);
  return {
    sampleStoreHealth,
    recentWorkerSamples: recent.map(toSampleEntry),
    unsyncedLocation: unsyncedLocation.map(toShortEntry),
    unsyncedActivity: unsyncedActivity.map(toShortEntry),
  };
}
