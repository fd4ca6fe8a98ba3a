import { isFiniteNumber } from '@/utils/plainData';
import { mean, roundTo, toAmount } from './numbers';

/** How often a label was given rightly, given wrongly, and missed. */
export interface ConfusionEntry {
  label: string;
  tp: number;
  fp: number;
  fn: number;
  /** How many samples truly had this label: tp and fn when absent. */
  support?: number;
}

export type ConfusionRow = Required<ConfusionEntry>;

export function createConfusionRows(labels: readonly string[]): ConfusionRow[] {
  return labels.map((label) => ({ label, tp: 0, fp: 0, fn: 0, support: 0 }));
}

export function addConfusion(row: ConfusionRow, { tp, fp, fn, support }: ConfusionEntry): void {
  row.tp += toAmount(tp);
  row.fp += toAmount(fp);
  row.fn += toAmount(fn);
  row.support += toAmount(support ?? tp + fn);
}

/** One row for each label, in their order; entries of other labels are dropped. */
export function mergeConfusion(labels: readonly string[], entries: readonly ConfusionEntry[]): ConfusionRow[] {
  const rows = createConfusionRows(labels);
  for (const entry of entries) {
    const row = rows.find(({ label }) => label === entry.label);
    if (row) addConfusion(row, entry);
  }
  return rows;
}

export interface Score {
  precision: number | null;
  recall: number | null;
  f1: number | null;
}

/** None of a label that neither occurred nor was guessed: it says nothing about the classifier. */
export function scoreOf({ tp, fp, fn }: ConfusionEntry): Score {
  const [predicted, actual] = [tp + fp, tp + fn];
  if (predicted + actual === 0) return { precision: null, recall: null, f1: null };
  const precision = predicted > 0 ? tp / predicted : 0;
  const recall = actual > 0 ? tp / actual : 0;
  return { precision, recall, f1: precision + recall > 0 ? (2 * precision * recall) / (precision + recall) : 0 };
}

type Scored = { f1: number | null; support: number };

export function macroF1(scored: readonly Scored[]): number | null {
  const average = mean(scored.map(({ f1 }) => f1).filter(isFiniteNumber));
  return average === null ? null : roundTo(average, 6);
}

export function weightedF1(scored: readonly Scored[]): number | null {
  const counted = scored.filter(
    (label): label is { f1: number; support: number } => label.f1 !== null && label.support > 0,
  );
  const support = counted.reduce((sum, label) => sum + label.support, 0);
  if (support === 0) return null;
  return roundTo(counted.reduce((sum, label) => sum + label.f1 * label.support, 0) / support, 6);
}

/** The exact score of each row, for the means over them. */
export const scored = (rows: readonly ConfusionRow[]): Scored[] =>
  rows.map((row) => ({ f1: scoreOf(row).f1, support: row.support }));
