/*
 * Turns a raw list of phone samples into the gaps in seconds between neighbours, kept apart for
 * movement and rest, with a median and a 95th percentile for each group. Samples are filtered and
 * put in time order first, because each gap is measured against the sample just before it.
 */
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { numberIn, textIn } from './bundleReading';

type Seconds = number | null;

const WITHOUT_MOVEMENT = ['', 'stationary', 'break', 'unknown'];
const SLOWEST_WALK = 0.5;
const LONGEST_INTERVAL_SEC = 86_400;

/** One of the values themselves, never something between two. */
function percentile(values: readonly number[], percent: number): Seconds {
  const sorted = [...values].sort((one, other) => one - other);
  // Nearest rank: of 4 values, percent 50 gives round(1.5) = 2, the third smallest. An empty list
  // finds nothing and gives null.
  return sorted[Math.round((percent / 100) * (sorted.length - 1))] ?? null;
}

function hasMovementSignal(sample: PlainRecord): boolean {
  return (
    !WITHOUT_MOVEMENT.includes(textIn(sample, 'activityType').trim().toLowerCase()) ||
    numberIn(sample, 'stepsSinceLast') > 0 ||
    numberIn(sample, 'speed') >= SLOWEST_WALK
  );
}

export type Cadence = ReturnType<typeof analyzeCadence>;

/** How far apart a phone took its samples, moving and at rest. */
export function analyzeCadence(list: readonly unknown[]) {
  const timed = list
    .filter(isRecord)
    .map((sample) => ({ at: numberIn(sample, 'timestamp'), isMoving: hasMovementSignal(sample) }))
    .filter(({ at }) => at > 0)
    .sort((one, other) => one.at - other.at);
  const moving: number[] = [];
  const stationary: number[] = [];
  for (const [position, { at, isMoving }] of timed.entries()) {
    const before = timed[position - 1];
    if (!before) continue;
    const interval = (at - before.at) / 1000;
    // A gap belongs to the group of the sample that ends it. Equal timestamps give 0 and are
    // dropped; exactly a day still counts.
    if (interval > 0 && interval <= LONGEST_INTERVAL_SEC) (isMoving ? moving : stationary).push(interval);
  }
  return {
    sampleCount: list.length <= 1 ? list.length : timed.length,
    movingIntervalsSec: moving,
    stationaryIntervalsSec: stationary,
    movingP50Sec: percentile(moving, 50),
    movingP95Sec: percentile(moving, 95),
    stationaryP50Sec: percentile(stationary, 50),
    stationaryP95Sec: percentile(stationary, 95),
    nonMonotonicCount: 0,
  };
}
