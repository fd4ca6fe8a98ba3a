/*
 * Turns raw accelerometer, gyroscope and barometer buffers into the figures the activity rules
 * judge by, and into the flat number window a model takes. calculateFusedData runs one independent
 * measurement for each sensor and one of data quality; nothing is kept between calls. The
 * measurements rely on buffer order: time spans, the pressure reference and the latest window are
 * all picked by position, with the newest reading last.
 */
import type { Vector } from '#platform/motion';
import { WINDOW_CHANNELS, WINDOW_STEPS } from '../mlActivityClassifier';
import {
  centred,
  detectRepetition,
  horizontalLengthOf,
  lengthOf,
  mean,
  pairsOf,
  populationVariance,
  sum,
} from '../signal';

export type TimedVector = Vector & { timestamp: number };
export type ActiveSensors = Record<'accelerometer' | 'gyroscope' | 'barometer', boolean>;
export type RotationType = 'none' | 'wrist' | 'body' | 'arm';

/** Oldest first. */
export interface Readings {
  /** In g, gravity included. */
  accelReadings: TimedVector[];
  gyroReadings: TimedVector[];
  /** In hPa. */
  baroReadings: { pressure: number; timestamp: number }[];
  activeSensors: ActiveSensors;
}

export type AccelMetrics = ReturnType<typeof measureAcceleration>;
export type GyroMetrics = ReturnType<typeof measureRotation>;
export type BaroMetrics = ReturnType<typeof measurePressure>;
export type FusionMetrics = ReturnType<typeof measureQuality>;

export interface FusedSensorData {
  accel: AccelMetrics;
  gyro: GyroMetrics;
  baro: BaroMetrics;
  fusion: FusionMetrics;
}

export const MIN_ACCEL_READINGS = 20;
const MIN_GYRO_READINGS = 10;
const MIN_BARO_READINGS = 2;
const BARO_REFERENCE_READINGS = 10;
const METERS_PER_HPA = 8.3;
const FLOOR_HEIGHT_M = 3;
const ASCENT_M = 0.5;
const ROTATING_ABOVE = 0.2;
const ROTATION_VARIANCE = { noneMax: 0.05, axisMin: 0.1, mixedMin: 0.2 };
const WEIGHTS = [
  ['accelerometer', 0.5],
  ['gyroscope', 0.3],
  ['barometer', 0.2],
] as const;
const BOOST = { aboveQuality: 0.8, points: 10 };

/**
 * A function rather than a constant, so each caller gets arrays of its own and filling one buffer
 * cannot leak into another.
 */
export const noReadings = (): Readings => ({
  accelReadings: [],
  gyroReadings: [],
  baroReadings: [],
  activeSensors: { accelerometer: false, gyroscope: false, barometer: false },
});

/** The sensors that run and have said enough to be believed. */
export function presentSensors({ accelReadings, gyroReadings, baroReadings, activeSensors }: Readings): ActiveSensors {
  return {
    accelerometer: activeSensors.accelerometer && accelReadings.length >= MIN_ACCEL_READINGS,
    gyroscope: activeSensors.gyroscope && gyroReadings.length >= MIN_GYRO_READINGS,
    barometer: activeSensors.barometer && baroReadings.length >= MIN_BARO_READINGS,
  };
}

function measureAcceleration(readings: readonly TimedVector[]) {
  // Too short a buffer gives the figures of a phone at rest: 1 g and no movement. That looks like
  // real stillness, so callers must check the reading count themselves before they believe it.
  if (readings.length < MIN_ACCEL_READINGS) {
    return { magnitude: 1, variance: 0, frequency: 0, isRepetitive: false, verticalMovement: 0, horizontalMovement: 0 };
  }
  const magnitudes = readings.map(lengthOf);
  // A sign change between neighbours is one crossing of the mean, with zero counted as positive. A
  // full swing crosses twice, hence the halving below: 40 crossings in 10 s make 40 / (2 * 10) = 2
  // Hz.
  const crossings = pairsOf(centred(magnitudes)).filter(([one, next]) => one >= 0 !== next >= 0).length;
  // Timestamps are in milliseconds. The lower bound keeps readings that share one timestamp from
  // causing a division by zero.
  const seconds = Math.max(0.001, (readings.at(-1)!.timestamp - readings[0]!.timestamp) / 1000);
  return {
    magnitude: mean(magnitudes),
    variance: populationVariance(magnitudes),
    frequency: crossings / (2 * seconds),
    isRepetitive: detectRepetition(magnitudes),
    verticalMovement: populationVariance(readings.map(({ z }) => z)),
    horizontalMovement: populationVariance(readings.map(horizontalLengthOf)),
  };
}

export function classifyRotationType(roll: number, pitch: number, yaw: number): RotationType {
  const { noneMax, axisMin, mixedMin } = ROTATION_VARIANCE;
  const total = roll + pitch + yaw;
  if (total <= noneMax) return 'none';
  // An axis must strictly exceed both others and 0.1 to decide the type, so ties fall through to
  // the last line. Variances of 0.3, 0.1, 0.1 give "wrist"; three of 0.1 total 0.3, above 0.2, and
  // give "arm"; three of 0.05 total 0.15 and give "body".
  if (roll > Math.max(pitch, yaw, axisMin)) return 'wrist';
  if (pitch > Math.max(roll, yaw, axisMin)) return 'body';
  return yaw > Math.max(roll, pitch, axisMin) || total > mixedMin ? 'arm' : 'body';
}

function measureRotation(all: readonly TimedVector[]) {
  // Below the minimum the whole buffer is dropped, so a handful of samples never passes for a
  // rotation.
  const readings = all.length < MIN_GYRO_READINGS ? [] : all;
  const varianceOf = (axis: keyof Vector) => populationVariance(readings.map((reading) => reading[axis]));
  const [rollVariance, pitchVariance, yawVariance] = [varianceOf('x'), varianceOf('y'), varianceOf('z')];
  const rotationRate = mean(readings.map(lengthOf));
  return {
    rotationRate,
    rollVariance,
    pitchVariance,
    yawVariance,
    isRotating: rotationRate > ROTATING_ABOVE,
    rotationType: classifyRotationType(rollVariance, pitchVariance, yawVariance),
  };
}

function measurePressure(readings: Readings['baroReadings']) {
  const pressure = readings.at(-1)?.pressure ?? 0;
  // The reference is the oldest of the last ten readings, or the first one when there are fewer. A
  // single reading is its own reference and shows no change.
  const reference = readings.slice(-BARO_REFERENCE_READINGS)[0]?.pressure ?? 0;
  // Pressure falls with height, so the newest is subtracted from the reference to make a climb
  // positive. From 1013.0 to 1012.6 hPa is 0.4 * 8.3 = 3.32 m, which counts as ascending and
  // rounds to one floor. The "|| 0" further down turns the -0 of a slight descent into plain 0.
  const altitudeChange = (reference - pressure) * METERS_PER_HPA;
  return {
    pressure,
    altitudeChange,
    isAscending: altitudeChange > ASCENT_M,
    isDescending: altitudeChange < -ASCENT_M,
    floorChange: Math.round(altitudeChange / FLOOR_HEIGHT_M) || 0,
  };
}

function measureQuality(readings: Readings) {
  const weigh = (sensors: ActiveSensors) => sum(WEIGHTS.map(([sensor, weight]) => (sensors[sensor] ? weight : 0)));
  const available = weigh(readings.activeSensors);
  // Quality is measured against the sensors that run, so a phone with an accelerometer alone can
  // still reach 1. If the gyroscope runs too but has said too little, it is 0.5 / 0.8 = 0.625 and
  // the boost is lost.
  const dataQuality = available > 0 ? weigh(presentSensors(readings)) / available : 0;
  return { sensorAgreement: 1, dataQuality, confidenceBoost: dataQuality > BOOST.aboveQuality ? BOOST.points : 0 };
}

export function calculateFusedData(readings: Readings): FusedSensorData {
  return {
    accel: measureAcceleration(readings.accelReadings),
    gyro: measureRotation(readings.gyroReadings),
    baro: measurePressure(readings.baroReadings),
    fusion: measureQuality(readings),
  };
}

/** The two sensors are paired by their place in the buffers, not by time. */
export function buildMLSensorWindow({ accelReadings, gyroReadings }: Readings): Float32Array | null {
  if (accelReadings.length < WINDOW_STEPS) return null;
  // All or nothing: a gyroscope buffer that is too short is left out entirely and its channels
  // become zeros, while a short accelerometer buffer gives no window at all.
  const turns = gyroReadings.length < WINDOW_STEPS ? [] : gyroReadings.slice(-WINDOW_STEPS);
  const window = new Float32Array(WINDOW_STEPS * WINDOW_CHANNELS);
  accelReadings.slice(-WINDOW_STEPS).forEach(({ x, y, z }, step) => {
    const turn = turns[step] ?? { x: 0, y: 0, z: 0 };
    // Each step takes six neighbouring places, acceleration first and rotation after it. The step
    // offset is counted in WINDOW_CHANNELS, so that constant and this list must change together.
    window.set([x, y, z, turn.x, turn.y, turn.z], step * WINDOW_CHANNELS);
  });
  return window;
}
