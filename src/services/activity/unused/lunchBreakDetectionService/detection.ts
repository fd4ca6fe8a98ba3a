/*
 * Judges from timestamped positions whether workers are resting. Both break checks keep the
 * samples of the last ten minutes and pick out the slow ones. The check for one worker adds up the
 * time between stationary samples, while the one for many measures each worker's rest, clusters
 * resting workers by distance and describes the biggest cluster. Nothing is remembered between
 * calls: thresholds and the current time come from the caller.
 */
import { haversineDistance } from '@/utils/geoUtils';
import type { Place } from '../../geometry';
import { mean, pairsOf, sum } from '../../signal';

export interface BreakSample extends Place {
  timestamp: number;
  /** Metres a second; estimated from the positions where it is missing. */
  speed?: number | null;
}

export interface BreakThresholds {
  stationarySpeedThreshold: number;
  minBreakDurationMin: number;
  proximityMeters: number;
}

export interface LunchBreakSuggestion {
  suggested: true;
  confidence: number;
  startTime: Date;
  workersOnBreak: string[];
  location: { lat: number; lng: number };
  durationMinutes: number;
}

interface Resting extends Place {
  workerId: string;
  durationMs: number;
}

const MINUTE_MS = 60_000;
const RECENT_MS = 10 * MINUTE_MS;

const recentOf = (samples: readonly BreakSample[], now: number) =>
  samples.filter(({ timestamp }) => now - timestamp < RECENT_MS);
const centreOf = (places: readonly Place[]): Place => ({
  latitude: mean(places.map(({ latitude }) => latitude)),
  longitude: mean(places.map(({ longitude }) => longitude)),
});

/**
 * Needs the samples in time order, because the last earlier one in the array is taken as the
 * neighbour. The strict comparison keeps the divisor above zero; 30 m in 20 s gives 1.5. A sample
 * with nothing before it yields 0 and so counts as stationary under a positive threshold.
 */
export function estimateSpeed(samples: readonly BreakSample[], sample: BreakSample): number {
  const earlier = samples.filter(({ timestamp }) => timestamp < sample.timestamp).at(-1);
  return earlier ? haversineDistance(earlier, sample) / ((sample.timestamp - earlier.timestamp) / 1000) : 0;
}

function stationaryAmong(
  samples: readonly BreakSample[],
  { stationarySpeedThreshold }: BreakThresholds,
): BreakSample[] {
  return samples.filter((sample) => (sample.speed ?? estimateSpeed(samples, sample)) < stationarySpeedThreshold);
}

export function isOnBreak(samples: readonly BreakSample[], thresholds: BreakThresholds, now: number): boolean {
  // The filter has already made a new array, so sorting in place leaves the caller's samples in
  // their order.
  const recent = recentOf(samples, now).sort((one, other) => one.timestamp - other.timestamp);
  // Membership goes by object identity, which works because the filter hands on the same sample
  // objects.
  const stationary = new Set(stationaryAmong(recent, thresholds));
  const rests = pairsOf(recent).filter((pair) => pair.every((sample) => stationary.has(sample)));
  const restedMs = sum(rests.map(([earlier, later]) => later.timestamp - earlier.timestamp));
  return recent.length >= 2 && restedMs >= thresholds.minBreakDurationMin * MINUTE_MS;
}

function findResting(
  workerId: string,
  samples: readonly BreakSample[],
  thresholds: BreakThresholds,
  now: number,
): Resting[] {
  const stationary = stationaryAmong(recentOf(samples, now), thresholds);
  // Runs from the oldest stationary sample to now and does not subtract movement in between.
  // Having now in the minimum gives 0 when nothing is stationary.
  const durationMs = now - Math.min(now, ...stationary.map(({ timestamp }) => timestamp));
  const isResting = stationary.length >= 2 && durationMs >= thresholds.minBreakDurationMin * MINUTE_MS;
  return isResting ? [{ workerId, durationMs, ...centreOf(stationary) }] : [];
}

function confidenceOf(durations: readonly number[]): number {
  const average = mean(durations);
  // A lone rest of 9 minutes gives 50 + 5.25, rounded to 55; the cap of 85 is reached at an hour.
  if (durations.length === 1) return Math.min(85, Math.round(50 + (35 * average) / (60 * MINUTE_MS)));
  const consistency = average === 0 ? 1 : 1 - mean(durations.map((duration) => Math.abs(duration - average))) / average;
  // Rests of 6 and 10 minutes average 8 and deviate by 2, so consistency is 0.75 and the result 60
  // + 20 + 11.25 = 91.25.
  return Math.min(95, 60 + 10 * durations.length + 15 * consistency);
}

/** The largest group of workers who stand still close to one another. */
export function suggestBreak(
  samplesByWorker: ReadonlyMap<string, readonly BreakSample[]>,
  thresholds: BreakThresholds,
  now: number,
): LunchBreakSuggestion | null {
  const groups: Resting[][] = [];
  for (const resting of [...samplesByWorker].flatMap(([id, samples]) => findResting(id, samples, thresholds, now))) {
    // One near member is enough to join, so the ends of a group may lie further apart than the
    // limit. A worker near two groups joins the earlier one, and the groups stay separate.
    const near = groups.find((group) =>
      group.some((other) => haversineDistance(other, resting) < thresholds.proximityMeters),
    );
    if (near) near.push(resting);
    else groups.push([resting]);
  }
  // The sort is stable, so of two equally large groups the one formed first wins.
  const [group] = groups.sort((one, other) => other.length - one.length);
  if (!group) return null;
  const durations = group.map(({ durationMs }) => durationMs);
  const { latitude: lat, longitude: lng } = centreOf(group);
  return {
    suggested: true,
    confidence: confidenceOf(durations),
    startTime: new Date(now - mean(durations)),
    workersOnBreak: group.map(({ workerId }) => workerId),
    location: { lat, lng },
    durationMinutes: Math.round(mean(durations) / MINUTE_MS),
  };
}
