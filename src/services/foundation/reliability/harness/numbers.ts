import { isFiniteNumber } from '@/utils/plainData';

/** Null where nothing was measured, which is not the same as none. */
export type Measure = number | null;

/** To the nearest multiple, halves upwards. */
export function roundTo(value: number, decimals: number): number {
  const factor = 10 ** Math.max(0, decimals);
  return Math.round(value * factor) / factor;
}

/** What cannot be a count or an amount counts as none. */
export const toAmount = (value: unknown): number => (isFiniteNumber(value) ? Math.max(0, value) : 0);

export const toShare = (value: number): number => Math.min(1, toAmount(value));

export const amountOrNull = (value: unknown): Measure => (isFiniteNumber(value) ? toAmount(value) : null);

export const rounded = (value: Measure, decimals = 6): Measure => (value === null ? null : roundTo(value, decimals));

export function mean(values: readonly number[]): Measure {
  return values.length === 0 ? null : values.reduce((sum, value) => sum + value, 0) / values.length;
}
