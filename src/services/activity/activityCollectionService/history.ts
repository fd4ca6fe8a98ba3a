/*
 * Keeps the samples of a run in a bounded list and works out the day's figures from them on
 * demand. Time and distance come from neighbouring samples, so samples must be appended in time
 * order. When the list is full, its oldest stretch is folded into running totals before it is cut
 * out, and a summary adds those totals to the pairs still held. Asking for a summary changes
 * nothing here, so it can be repeated during a run.
 */
import type { CollectionGeofence } from '@/services/timeTracking/timeTrackingService/partners';
import { haversineDistance } from '@/utils/geoUtils';
import { getRomaniaDateString } from '@/utils/romaniaDay';
import { boundsOf, distanceBetween, hasPosition, type Place } from '../geometry';
import { pairsOf } from '../signal';
import { checkGeofence } from './rules';
import type { ActivitySample, CollectionContext, DailyActivitySummary } from './types';

/** Seconds, and metres. */
type Totals = Record<'active' | 'stationary' | 'break' | 'distance', number>;

const MOST_SAMPLES = 2000;
const TRIMMED_AT_ONCE = 200;
const LONGEST_GAP_S = 300;
const ZONE_DEGREES = 0.0005;
const FULL_SCORE = { steps: 10_000, distanceM: 5000 };

const secondsBetween = (from: number, to: number) => (to - from) / 1000;

function classOf({ activityType, isStationary }: ActivitySample) {
  // Tested first because the stationary rule in rules.ts also holds for a break, which would
  // otherwise count as standing still.
  if (activityType === 'break') return 'break';
  return isStationary ? 'stationary' : 'active';
}

/** The time between two samples counts as what the later one found. */
function addUp(totals: Totals, samples: readonly ActivitySample[]): Totals {
  // Works on a copy, since the totals passed in may be the evicted ones, which every later call
  // starts from again.
  const sums = { ...totals };
  for (const [earlier, later] of pairsOf(samples)) {
    // A gap counts for 300 s at the most: after 20 minutes without a sample, the later one adds
    // 300 s, not 1200.
    sums[classOf(later)] += Math.min(LONGEST_GAP_S, secondsBetween(earlier.timestamp, later.timestamp));
    sums.distance += distanceBetween(earlier, later);
  }
  return sums;
}

/**
 * Area of the box around the places, in square metres, with its width measured along the southern
 * edge. A single place gives 0.
 */
function areaOf(places: readonly Place[]): number {
  const bounds = boundsOf(places);
  if (!bounds) return 0;
  const { south, north, west, east } = bounds;
  return haversineDistance(south, west, north, west) * haversineDistance(south, west, south, east);
}

function zonesOf(places: readonly Place[], geofence: CollectionGeofence | null): string[] {
  // Rounds down to a grid of 0.0005 degrees: latitude 44.4271 falls in cell 88854. Negative
  // degrees round down too, so the cells on both sides of zero stay apart.
  const cell = (degrees: number) => Math.floor(degrees / ZONE_DEGREES);
  const cells = places.map(({ latitude, longitude }) => `zone_${cell(latitude)}_${cell(longitude)}`);
  const sides = geofence ? places.map((place) => (checkGeofence(geofence, place) ? 'site' : 'off-site')) : [];
  return [...new Set([...cells, ...sides])];
}

/** The samples of one run. Those that it cannot hold live on in its totals; the first one always stays. */
export class SampleHistory {
  samples: ActivitySample[] = [];
  private evicted: Totals | null = null;

  append(sample: ActivitySample): void {
    if (this.samples.length >= MOST_SAMPLES) {
      // Must run before the splice. It counts the pairs up to index 200, the sample that becomes
      // the first one's new neighbour.
      this.evicted = this.totalsUpTo(TRIMMED_AT_ONCE + 1);
      // Removes indexes 1 to 199, so 2000 samples shrink to 1801 before the new one is added.
      this.samples.splice(1, TRIMMED_AT_ONCE - 1);
    }
    this.samples.push(sample);
  }

  generateDailySummary(
    { workerId, projectId, geofence }: CollectionContext,
    { startedAt, floorsClimbed, now }: { startedAt: number; floorsClimbed: number; now: number },
  ): DailyActivitySummary | null {
    const { samples } = this;
    const [first, second, last] = [samples[0], samples[1], samples.at(-1)];
    if (!first || !last) return null;
    const totals = this.totalsUpTo(samples.length);
    const untilFirst = secondsBetween(startedAt, first.timestamp);
    if (second && !this.evicted && untilFirst > LONGEST_GAP_S) {
      // Credits a late first sample with the wait before it, less the gap to the second: first
      // sample after 900 s, second 60 s later, adds 840 s.
      totals[classOf(first)] += Math.max(0, untilFirst - secondsBetween(first.timestamp, second.timestamp));
    }
    const elapsed = Math.max(0, secondsBetween(startedAt, last.timestamp));
    const measured = totals.active + totals.stationary + totals.break;
    // Half for the active share of measured time, a quarter each for steps and distance, both
    // capped. With 60% active, 5000 steps and 6000 m it is 30 + 12.5 + 25 = 67.5.
    const score =
      (measured > 0 ? totals.active / measured : 0) * 50 +
      Math.min(1, last.cumulativeSteps / FULL_SCORE.steps) * 25 +
      Math.min(1, totals.distance / FULL_SCORE.distanceM) * 25;
    // A sample at exactly 0, 0 is left out, as it would stretch the area box all the way to that
    // point.
    const places = samples.filter((sample) => hasPosition(sample) && (sample.latitude !== 0 || sample.longitude !== 0));
    return {
      date: getRomaniaDateString(now),
      workerId,
      projectId,
      hoursWorked: elapsed / 3600,
      activeMinutes: totals.active / 60,
      stationaryMinutes: totals.stationary / 60,
      breakMinutes: totals.break / 60,
      totalSteps: last.cumulativeSteps,
      totalDistanceMeters: totals.distance,
      floorsClimbed,
      averageSpeedMps: elapsed > 0 ? totals.distance / elapsed : 0,
      areaCoveredSqm: areaOf(places),
      zonesVisited: zonesOf(places, geofence),
      activityScore: Math.round(score * 100) / 100,
      anomalyFlags: [],
    };
  }

  /** After a trim the first sample has no neighbour: what lay between it and the next is counted already. */
  private totalsUpTo(end: number): Totals {
    const { evicted, samples } = this;
    return addUp(evicted ?? { active: 0, stationary: 0, break: 0, distance: 0 }, samples.slice(evicted ? 1 : 0, end));
  }
}
