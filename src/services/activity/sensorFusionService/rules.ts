/*
 * Decides by fixed rules which activity a set of measurements shows. classifyWithFusion drops the
 * activities whose hard gate fails, scores the rest against their patterns, takes the highest
 * total and turns a climb into stairs where the barometer supports it. findStationary is a
 * separate shortcut that compares no patterns. The functions keep no state and read everything
 * from one Situation, whose fused figures must come from the same readings, because sensor
 * presence is judged again from the raw buffers.
 */
import { ACTIVITY_TYPES, type ActivityType } from '../activityTypes';
import { isWithin } from '../signal';
import type { Verdict } from './classification';
import { type BaroMetrics, type FusedSensorData, MIN_ACCEL_READINGS, presentSensors, type Readings } from './metrics';
import type { ActivityPattern } from './patterns';
import type { Travel } from './travel';

/** All that one decision may look at. */
export interface Situation {
  readings: Readings;
  fused: FusedSensorData;
  travel: Travel;
}

const STATIONARY = { mostDeviation: 0.5, mostSpreadM: 50, mostStepRate: 0.3, withTrack: 85, withoutTrack: 70 };
/**
 * One shared object is returned for every empty verdict, so callers must not change it.
 */
const NOTHING: Verdict = { activity: 'unknown', score: 0 };

const points = (isEarned: boolean, worth: number) => (isEarned ? worth : 0);
/**
 * A tie is not vertical, so the zeros of a short accelerometer buffer never count as vertical
 * movement.
 */
const isVertical = ({ accel }: FusedSensorData) => accel.verticalMovement > accel.horizontalMovement;

/** Who stays in one place and takes no steps is stationary, whatever his arms do. */
export function findStationary({ readings, fused, travel }: Situation): Verdict | null {
  // The reading count has to be checked because a short buffer is measured as exactly 1 g, which
  // would pass for stillness. Without any GPS fix the spread is 0 and passes too; that is why a
  // verdict without a track scores 70 and not 85.
  const isStill =
    readings.accelReadings.length >= MIN_ACCEL_READINGS &&
    Math.abs(fused.accel.magnitude - 1) < STATIONARY.mostDeviation &&
    travel.spread < STATIONARY.mostSpreadM &&
    travel.stepRate < STATIONARY.mostStepRate;
  if (!isStill) return null;
  return { activity: 'stationary', score: travel.hasTrack ? STATIONARY.withTrack : STATIONARY.withoutTrack };
}

export function scoreFusedPattern(pattern: ActivityPattern, { readings, fused, travel }: Situation) {
  const { accel, gyro, baro } = fused;
  const present = presentSensors(readings);
  // A weight of zero or less adds nothing, so an override can switch a part off but cannot make it
  // subtract.
  const weighted = (earned: number, { weight }: { weight: number }) => (weight > 0 ? earned * weight : 0);
  const accelerometer =
    points(isWithin(accel.magnitude, pattern.magnitudeRange), 20) +
    points(isWithin(accel.variance, pattern.varianceRange), 15) +
    points(isWithin(accel.frequency, pattern.frequencyRange), 15) +
    points(pattern.isRepetitive === accel.isRepetitive, 5) +
    points(pattern.verticalEmphasis === isVertical(fused), 5);
  const turning =
    points(isWithin(gyro.rotationRate, pattern.gyro.rotationRange), 15) +
    points(pattern.gyro.rotationType.includes(gyro.rotationType), 10);
  const rising =
    points(isWithin(baro.altitudeChange, pattern.baro.altitudeChangeRange), 10) +
    points(pattern.baro.expectAscent === baro.isAscending, 5);
  // Absent sensors must be shut out here: their altitude change or rotation may be 0, which lies
  // inside many expected ranges and would earn points for no data.
  const gyroscope = points(present.gyroscope, weighted(turning, pattern.gyro));
  const barometer = points(present.barometer, weighted(rising, pattern.baro));
  const gps = weighted(points(isWithin(travel.speed, pattern.gps.speedRange), 15), pattern.gps);
  const steps = weighted(points(isWithin(travel.stepRate, pattern.steps.rateRange), 10), pattern.steps);
  return { accelerometer, gyroscope, barometer, total: accelerometer + gyroscope + barometer + gps + steps };
}

/** What must be true of an activity, however well its pattern fits. */
export function hardGatePass(activity: ActivityType, { readings, fused, travel }: Situation): boolean {
  const { speed, stepRate, distance } = travel;
  const { accel } = fused;
  // Without a running barometer the rise is 0, so climbing and stairs can then pass by step rate
  // alone. With a rise of 0.4 m and 0.2 steps a second, vertical movement passes the gate for
  // climbing but not the one for stairs_up.
  const rise = readings.activeSensors.barometer ? fused.baro.altitudeChange : 0;
  const gates: Partial<Record<ActivityType, boolean>> = {
    vehicle: speed > 3 && distance > 10,
    climbing: (rise > 0.3 || stepRate > 0.5) && isVertical(fused),
    stairs_up: (rise > 0.6 || stepRate > 0.6) && isVertical(fused),
    stairs_down: (rise < -0.6 || stepRate > 0.6) && isVertical(fused),
    walking: stepRate > 0.3 || speed > 0.5,
    running: stepRate > 1 && (speed > 2 || accel.magnitude > 1.5),
    cycling: speed > 2.5 && stepRate < 0.5 && distance > 20,
    standing_work: speed < 0.8 && stepRate < 0.4 && accel.variance > 0.02,
    operating_machine: accel.frequency > 5,
  };
  // Activities without a gate pass. The operator replaces a missing entry and keeps a false one.
  return gates[activity] ?? true;
}

/** The stairs that the barometer has seen, if any. */
export function stairsTaken({ isAscending, isDescending, floorChange }: BaroMetrics): ActivityType | null {
  // The floor count is the stricter half: ascending begins above 0.5 m, but a change rounds to one
  // floor only from 1.5 m.
  if (isAscending && floorChange >= 1) return 'stairs_up';
  return isDescending && floorChange <= -1 ? 'stairs_down' : null;
}

export function refineVerticalDirection(activity: ActivityType, baro: BaroMetrics): ActivityType {
  return activity === 'climbing' ? (stairsTaken(baro) ?? activity) : activity;
}

export function classifyWithFusion(
  situation: Situation,
  patternOf: (activity: ActivityType) => ActivityPattern,
  leastScore: number,
): Verdict {
  if (situation.readings.accelReadings.length < MIN_ACCEL_READINGS) return NOTHING;
  // Gates come before scores, so a well-fitting but impossible activity cannot win. The sort is
  // stable, so equal totals go to the activity listed first in ACTIVITY_TYPES.
  const [winner] = ACTIVITY_TYPES.filter((activity) => activity !== 'unknown' && hardGatePass(activity, situation))
    .map((activity) => ({ activity, ...scoreFusedPattern(patternOf(activity), situation) }))
    .sort((one, other) => other.total - one.total);
  if (!winner) return NOTHING;
  const { activity, total, accelerometer, gyroscope, barometer } = winner;
  // The score is kept although the activity is not, so the caller can see how close it came. A
  // total equal to leastScore is accepted.
  if (total < leastScore) return { activity: 'unknown', score: total };
  // Shares are of the whole total, GPS and steps included, so the three need not add up to 100. Of
  // a total of 73, parts of 60, 5 and 1 give 82, 7 and 1. A total of 0 gives NaN, which becomes 0.
  const share = (part: number) => Math.round((part / total) * 100) || 0;
  return {
    activity: refineVerticalDirection(activity, situation.fused.baro),
    score: total,
    contributions: { accelerometer: share(accelerometer), gyroscope: share(gyroscope), barometer: share(barometer) },
  };
}
