/*
 * Gathers classified readings into one growing segment, closes it, and empties it once its
 * retention has run out. The constructor of OpenSegment counts the first reading through extend,
 * which updates totals and averages in place from private sums. finishSegment makes a closed copy
 * with a thinned path and leaves the open one as it was. retireIfExpired works the other way: it
 * changes the segment it is given, so whoever holds the list sees the emptied row.
 */
import { crypto } from '#platform/crypto';
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import {
  captureRawRetention,
  type RawRetentionClock,
  type RawRetentionEnvelope,
  RETIRED_BY_AGE,
  rawRetentionState,
  retireRawEnvelope,
} from '@/utils/rawRetention';
import { compressGpsPath } from './compressGpsPath';

export interface LatLng {
  lat: number;
  lng: number;
}

export type GpsPathPoint = LatLng & { ts: number };

export interface SegmentOwner {
  companyId?: string;
  workerId: string;
  projectId: string;
  timeEntryId: string | null;
}

/** A stretch of one activity. Once retired it has lost the activity and its figures. */
export interface ActivitySegment extends Partial<RawRetentionEnvelope>, SegmentOwner {
  id: string;
  activityType?: string;
  startTime: number;
  endTime: number;
  avgConfidence?: number;
  totalSteps?: number;
  totalDistance?: number;
  avgAccelMagnitude?: number;
  avgRotationRate?: number;
  avgPressure?: number | null;
  floorsClimbed?: number;
  startLocation: LatLng | null;
  endLocation: LatLng | null;
  gpsPath: GpsPathPoint[];
  sampleCount: number;
  synced: 0 | 1;
  syncState?: string;
  syncErrorCode?: string;
  syncAttempts?: number;
  nextRetryAt?: number;
}

/** One classification, with what happened since the one before. */
export interface Reading {
  activity: string;
  confidence: number;
  accelMagnitude: number;
  rotationRate: number;
  location: LatLng | null;
  steps: number;
  distance: number;
  pressure: number | null;
  floors: number;
}

/**
 * Exactly 10 s is long enough; the limit does not apply to 'stationary'.
 */
const SHORTEST_MS = 10_000;
/**
 * An activity not named here looks up as undefined, so compressGpsPath then gets no tolerance from
 * this table.
 */
const PATH_EPSILON_M: Record<string, number> = { stationary: 20, vehicle: 3 };
/**
 * Each of these is optional in ActivitySegment, since retireIfExpired deletes them. A new figure
 * that gives away the activity belongs here too, or it outlives the retention.
 */
const RAW_FIGURES = [
  'activityType',
  'avgConfidence',
  'totalSteps',
  'totalDistance',
  'avgAccelMagnitude',
  'avgRotationRate',
  'avgPressure',
  'floorsClimbed',
] as const;

/** The segment that is being recorded, with the sums behind its averages. */
export class OpenSegment {
  readonly segment: ActivitySegment;
  /**
   * pressures counts only readings that had a pressure, so avgPressure has a divisor of its own
   * instead of sampleCount.
   */
  private readonly sums = { confidence: 0, accel: 0, rotation: 0, pressure: 0, pressures: 0 };

  constructor(owner: SegmentOwner, first: Reading, now: number) {
    this.segment = {
      ...captureRawRetention(getRawRetentionClock(), now),
      id: `seg_${now}_${crypto.random().toString(36).slice(2, 9).padEnd(7, '0')}`,
      ...owner,
      activityType: first.activity,
      startTime: now,
      endTime: now,
      avgConfidence: 0,
      totalSteps: 0,
      totalDistance: 0,
      avgAccelMagnitude: 0,
      avgRotationRate: 0,
      avgPressure: first.pressure,
      floorsClimbed: 0,
      startLocation: first.location,
      endLocation: null,
      gpsPath: [],
      sampleCount: 0,
      synced: 0,
    };
    // Raises sampleCount from 0 to 1 and adds the first steps, distance and floors, which is why
    // the literal above starts at zero.
    this.extend(first, now);
    // extend has just rounded this; a single reading keeps its exact confidence until the next one
    // arrives.
    this.segment.avgConfidence = first.confidence;
  }

  extend(reading: Reading, now: number): void {
    const { segment, sums } = this;
    // Raised before the divisions below, so the divisor is at least 1.
    const count = ++segment.sampleCount;
    sums.confidence += reading.confidence;
    sums.accel += reading.accelMagnitude;
    sums.rotation += reading.rotationRate;
    segment.endTime = now;
    segment.totalSteps! += reading.steps;
    segment.totalDistance! += reading.distance;
    segment.floorsClimbed! += reading.floors;
    segment.avgConfidence = Math.round(sums.confidence / count);
    segment.avgAccelMagnitude = sums.accel / count;
    segment.avgRotationRate = sums.rotation / count;
    // Null and 0 are both skipped: 1000, null, 1002 gives 2002 / 2 = 1001.
    if (reading.pressure) {
      sums.pressure += reading.pressure;
      segment.avgPressure = sums.pressure / ++sums.pressures;
    }
    if (reading.location) this.passThrough(reading.location, now);
  }

  /** Of equal positions in a row only the first and the last say anything, and the store has to stay small. */
  private passThrough(location: LatLng, ts: number): void {
    const { gpsPath } = this.segment;
    const isHere = (point: LatLng | undefined) => point?.lat === location.lat && point.lng === location.lng;
    // Equal positions at 0, 1 and 2 s leave the points of 0 and 2 s: the third takes the place of
    // the second, so the length of the stay is kept.
    if (isHere(gpsPath.at(-1)) && isHere(gpsPath.at(-2))) gpsPath.pop();
    gpsPath.push({ ...location, ts });
    this.segment.endLocation = location;
  }
}

/** Null for a movement too short to be one. */
export function finishSegment(segment: ActivitySegment, endTime: number): ActivitySegment | null {
  const { activityType = '', startTime, gpsPath } = segment;
  // Walking from 12 s to 20 s lasts 8 s and is dropped; standing still for 8 s is kept.
  if (endTime - startTime < SHORTEST_MS && activityType !== 'stationary') return null;
  return {
    ...segment,
    endTime: Math.max(startTime, endTime),
    gpsPath: compressGpsPath(gpsPath, PATH_EPSILON_M[activityType]),
  };
}

export const isRetired = (segment: ActivitySegment) => segment.syncState === 'retention_expired';

/** Leaves of an expired segment only that it existed. Answers whether it did so now. */
export function retireIfExpired(segment: ActivitySegment, clock: RawRetentionClock): boolean {
  // A segment retired before answers false, so callers count only fresh retirements.
  if (isRetired(segment) || rawRetentionState(segment, clock) !== 'expired') return false;
  const emptied = { gpsPath: [], startLocation: null, endLocation: null };
  const state = { syncState: 'retention_expired', syncErrorCode: RETIRED_BY_AGE };
  Object.assign(segment, retireRawEnvelope(segment, clock), emptied, state);
  // Deleted and not blanked, so the stored text no longer names the activity.
  for (const figure of RAW_FIGURES) delete segment[figure];
  return true;
}
