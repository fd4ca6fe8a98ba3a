/*
 * Reads loosely shaped records without throwing, settles the sampling cadence a phone is held to,
 * and finds queue entries that occur twice. The readers replace a missing or wrongly typed field
 * with an empty value or a fallback, so callers can chain them without checks. The duplicate
 * search relies on that: an unreadable field becomes empty text, and the item is skipped.
 */
import { isFiniteNumber, isRecord, type PlainRecord } from '@/utils/plainData';

/** Reads exported files, whose parts may be missing or of any kind: what is not as expected takes its fallback. */
export const recordIn = (record: PlainRecord, name: string): PlainRecord => {
  const value = record[name];
  return isRecord(value) ? value : {};
};
export const listIn = (record: PlainRecord, name: string): unknown[] => {
  const value = record[name];
  return Array.isArray(value) ? value : [];
};
export const textIn = (record: PlainRecord, name: string): string => {
  const value = record[name];
  return typeof value === 'string' ? value : '';
};
export const numberIn = (record: PlainRecord, name: string, fallback = 0): number => {
  const value = record[name];
  return isFiniteNumber(value) ? value : fallback;
};

/** How often which rule expects a phone to take samples. */
export interface CadenceThresholds {
  expectedStationaryDownsampleNth: number;
  movingTargetIntervalSec: number;
  movingMaxGapSec: number;
}

export type CadenceOptions = Partial<CadenceThresholds>;

/**
 * Rounds down before applying the floor, so 0.9 with a lowest value of 1 becomes 1 and 12.7
 * becomes 12.
 */
const wholeAtLeast = (lowest: number, value: number) => Math.max(lowest, Math.floor(value));

export function resolveThresholds(options: CadenceOptions): CadenceThresholds {
  return {
    expectedStationaryDownsampleNth: wholeAtLeast(1, options.expectedStationaryDownsampleNth ?? 3),
    movingTargetIntervalSec: wholeAtLeast(3, options.movingTargetIntervalSec ?? 10),
    movingMaxGapSec: wholeAtLeast(10, options.movingMaxGapSec ?? 45),
  };
}

/**
 * With the defaults this is 10 × 3 × 2.5 = 75 seconds.
 */
export const stationaryLimitSec = (thresholds: CadenceThresholds) =>
  thresholds.movingTargetIntervalSec * thresholds.expectedStationaryDownsampleNth * 2.5;

/** The keys that occur more than once among what still waits to be sent. */
export function findDuplicateQueueKeys(items: readonly unknown[], tidy: (text: string) => string): string[] {
  const counts = new Map<string, number>();
  for (const item of items.filter(isRecord)) {
    // Either spelling of the field is accepted, the first one winning unless it is empty. Table
    // and operation ignore case; the record id keeps its case, so ids that differ only in case
    // stay apart.
    const table = tidy(textIn(item, 'table_name') || textIn(item, 'table')).toLowerCase();
    const operation = tidy(textIn(item, 'operation')).toLowerCase();
    const recordId = tidy(textIn(item, 'record_id') || textIn(item, 'recordId'));
    // An incomplete item has no usable key, and a failed one no longer counts as waiting.
    if (!table || !operation || !recordId || tidy(textIn(item, 'status')).toLowerCase() === 'failed') continue;
    const key = `${table}:${recordId}:${operation}`;
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return [...counts].filter(([, count]) => count > 1).map(([key]) => key);
}
