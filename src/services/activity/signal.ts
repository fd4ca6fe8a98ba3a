import type { Vector } from '#platform/motion';

/** Both ends belong to it. */
export type Range = readonly [least: number, most: number];

const LEAST_VALUES_FOR_REPETITION = 30;
const SHORTEST_LAG = 5;
const REPEATING_CORRELATION = 0.5;

export const isWithin = (value: number, [least, most]: Range) => value >= least && value <= most;
export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
export const mean = (values: readonly number[]) => (values.length > 0 ? sum(values) / values.length : 0);
export const lengthOf = ({ x, y, z }: Vector) => Math.sqrt(x * x + y * y + z * z);
export const horizontalLengthOf = ({ x, y }: Vector) => Math.sqrt(x * x + y * y);

export function centred(values: readonly number[]): number[] {
  const centre = mean(values);
  return values.map((value) => value - centre);
}

/** The sum of each value times the one that comes so many places later. */
export function laggedProduct(values: readonly number[], lag: number): number {
  let total = 0;
  for (let index = lag; index < values.length; index += 1) total += values[index - lag]! * values[index]!;
  return total;
}

export function populationVariance(values: readonly number[]): number {
  return values.length > 0 ? laggedProduct(centred(values), 0) / values.length : 0;
}

export function sampleVariance(values: readonly number[]): number {
  return values.length > 1 ? laggedProduct(centred(values), 0) / (values.length - 1) : 0;
}

/** Each value with the one before it. */
export function pairsOf<T>(values: readonly T[]): [earlier: T, later: T][] {
  return values.slice(1).map((later, index) => [values[index]!, later]);
}

export function detectRepetition(values: readonly number[]): boolean {
  const count = values.length;
  if (count < LEAST_VALUES_FOR_REPETITION) return false;
  const swings = centred(values);
  const variance = laggedProduct(swings, 0) / count;
  for (let lag = SHORTEST_LAG; variance > 0 && lag < count / 3; lag += 1) {
    if (laggedProduct(swings, lag) / (count - lag) / variance > REPEATING_CORRELATION) return true;
  }
  return false;
}

/** Appends, and drops the oldest of a list that is full. */
export function pushBounded<T>(list: T[], value: T, capacity: number): void {
  list.push(value);
  if (list.length > capacity) list.splice(0, list.length - capacity);
}
