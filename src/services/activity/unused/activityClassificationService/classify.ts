import type { Vector } from '#platform/motion';
import { ACTIVITY_LABELS, type ActivityType, intensityOf } from '../../activityTypes';
import {
  centred,
  detectRepetition,
  horizontalLengthOf,
  isWithin,
  laggedProduct,
  lengthOf,
  mean,
  pairsOf,
  sampleVariance,
  sum,
} from '../../signal';
import { ACCELEROMETER_ACTIVITY_PATTERNS, type AccelerometerPattern } from './patterns';

export type AccelerometerMetrics = typeof NEUTRAL_METRICS;
export type AccelerometerClassification = ReturnType<typeof buildClassification>;

export const SAMPLE_RATE_MS = 100;
const LEAST_READINGS = 20;
const LEAST_SCORE = 30;
const FREQUENCY = { leastValues: 10, leastPeak: 0.3, mostHertz: 3 };
const NEUTRAL_METRICS = {
  magnitude: 1,
  variance: 0,
  frequency: 0,
  isRepetitive: false,
  repetitionsPerMinute: 0,
  verticalMovement: 0,
  horizontalMovement: 0,
};
const LEAST_SPEEDS_MPS = [
  [5, 'vehicle'],
  [3, 'running'],
  [0.5, 'walking'],
  [0.1, 'unknown'],
] as const;

/** From the first peak of the autocorrelation; without one, from the zero crossings. */
export function estimateFundamentalFrequency(values: readonly number[], seconds: number): number {
  if (values.length < FREQUENCY.leastValues || seconds <= 0) return 0;
  const swings = centred(values);
  const energy = laggedProduct(swings, 0);
  if (energy === 0) return 0;
  const correlations = Array.from(
    { length: (values.length >> 1) + 1 },
    (_, lag) => laggedProduct(swings, lag) / energy,
  );
  const peak = correlations.findIndex(
    (here, lag) =>
      lag >= 3 &&
      here >= correlations[lag - 1]! &&
      here > (correlations[lag + 1] ?? Infinity) &&
      here >= FREQUENCY.leastPeak,
  );
  const crossings = pairsOf(swings).filter(([one, next]) => Math.sign(one) * Math.sign(next) < 0).length;
  return Math.min(FREQUENCY.mostHertz, peak > 0 ? 1000 / SAMPLE_RATE_MS / peak : crossings / (2 * seconds));
}

export function calculateMetrics(readings: readonly Vector[]): AccelerometerMetrics {
  const magnitudes = readings.map(lengthOf);
  const frequency = estimateFundamentalFrequency(magnitudes, (readings.length * SAMPLE_RATE_MS) / 1000);
  const isRepetitive = detectRepetition(magnitudes);
  return {
    magnitude: mean(magnitudes),
    variance: sampleVariance(magnitudes),
    frequency,
    isRepetitive,
    repetitionsPerMinute: isRepetitive ? frequency * 60 : 0,
    verticalMovement: sampleVariance(readings.map(({ z }) => z)),
    horizontalMovement: sampleVariance(readings.map(horizontalLengthOf)),
  };
}

/** Percent of the points that this pattern can give. */
export function scorePattern(metrics: AccelerometerMetrics, pattern: AccelerometerPattern): number {
  const { repeats, vertical } = pattern;
  const tests = [
    { worth: 25, passes: isWithin(metrics.magnitude, pattern.magnitude) },
    { worth: 25, passes: isWithin(metrics.variance, pattern.variance) },
    { worth: 25, passes: isWithin(metrics.frequency, pattern.frequency) },
    { worth: repeats === undefined ? 0 : 15, passes: repeats === metrics.isRepetitive },
    {
      worth: vertical === undefined ? 0 : 10,
      passes: vertical === metrics.verticalMovement > metrics.horizontalMovement,
    },
  ];
  return (sum(tests.map(({ worth, passes }) => (passes ? worth : 0))) / sum(tests.map(({ worth }) => worth))) * 100;
}

export function buildClassification(activity: ActivityType, score: number, metrics = { ...NEUTRAL_METRICS }) {
  return {
    activity,
    confidence: Math.round(score),
    intensity: intensityOf(metrics),
    metrics,
    ...ACTIVITY_LABELS[activity],
  };
}

export function classifyReadings(readings: readonly Vector[]): AccelerometerClassification {
  if (readings.length < LEAST_READINGS) return buildClassification('unknown', 0);
  const metrics = calculateMetrics(readings);
  const { activity, score } = Object.entries(ACCELEROMETER_ACTIVITY_PATTERNS)
    .filter(([name]) => name !== 'unknown')
    .map(([name, pattern]) => ({ activity: name as ActivityType, score: scorePattern(metrics, pattern) }))
    .reduce((best, next) => (next.score > best.score ? next : best));
  return score < LEAST_SCORE ? buildClassification('unknown', score) : buildClassification(activity, score, metrics);
}

export function classifyFromSpeed(speedMps: number): ActivityType {
  return LEAST_SPEEDS_MPS.find(([least]) => speedMps >= least)?.[1] ?? 'stationary';
}
