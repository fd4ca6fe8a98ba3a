/*
 * Judges how well automatic check-in works from latencies, loss counts and success rates, and
 * decides whether one profile may take the place of another. Field runs enter through the dataset
 * builder, which lets compareFieldRuns group them by profile and sums each group into a benchmark
 * input. Evaluating an input turns it into unrounded values, then into one yes or no per gate, and
 * finally into failure codes and rounded metrics. The comparison evaluates both profiles under the
 * same thresholds and works on those rounded metrics. Nothing is kept between calls, and what was
 * not measured stays null or fails its gate instead of passing as a good figure.
 */
import { isFiniteNumber, toCount } from '@/utils/plainData';
import { compareFieldRuns, type FieldBenchmarkInput, type FieldDataset, type ProfileNames } from './fieldDatasets';
import { amountOrNull, type Measure, mean, rounded, roundTo, toAmount, toShare } from './numbers';

/**
 * Only the two latency lists are required. A missing success rate is judged as 0 and a missing
 * loss count fails its gate, while the gap, classification and battery measures are only reported,
 * so their absence shows as null and fails nothing.
 */
export interface AutoCheckinBenchmarkInput {
  checkInLatenciesMs: number[];
  checkOutLatenciesMs: number[];
  duplicateCriticalCount?: number;
  totalCriticalOperations?: number;
  missedTransitions?: number;
  totalTransitions?: number;
  offlineReplaySuccessRate?: number;
  rebootRecoverySuccessRate?: number;
  /** Absent where nobody looked for losses, which is not the same as none. */
  silentDataLossCount?: number;
  sampleGapP95Ms?: Measure;
  sampleGapMaxMs?: Measure;
  unknownClassificationRate?: Measure;
  falseTransitionRate?: Measure;
  batteryDrainPer8hPercent?: Measure;
}

/**
 * Latency limits are milliseconds and rates are fractions of 1, so 0.001 allows one duplicate in a
 * thousand critical operations. Limits are inclusive: a value equal to its maximum or minimum
 * still passes.
 */
export const DEFAULT_AUTO_CHECKIN_BENCHMARK_THRESHOLDS = {
  checkInP50MaxMs: 45_000,
  checkInP95MaxMs: 90_000,
  checkOutP50MaxMs: 120_000,
  checkOutP95MaxMs: 180_000,
  duplicateCriticalRateMax: 0.001,
  offlineReplaySuccessRateMin: 0.999,
  rebootRecoverySuccessRateMin: 0.995,
};

export type AutoCheckinBenchmarkThresholds = typeof DEFAULT_AUTO_CHECKIN_BENCHMARK_THRESHOLDS;

/**
 * The order of these keys is the order in which failures are reported, and the tests compare that
 * order exactly. The Gate type comes from the keys, so a key added here does not compile until the
 * evaluation gives it a verdict.
 */
const FAILURE_OF_GATE = {
  hasCheckInSamples: 'missing_checkin_samples',
  hasCheckOutSamples: 'missing_checkout_samples',
  checkInP50: 'checkin_latency_p50_exceeded',
  checkInP95: 'checkin_latency_p95_exceeded',
  checkOutP50: 'checkout_latency_p50_exceeded',
  checkOutP95: 'checkout_latency_p95_exceeded',
  zeroSilentDataLoss: 'silent_data_loss_detected',
  duplicateCriticalRate: 'duplicate_critical_rate_exceeded',
  offlineReplaySuccessRate: 'offline_replay_success_rate_below_gate',
  rebootRecoverySuccessRate: 'reboot_recovery_success_rate_below_gate',
} as const;

type Gate = keyof typeof FAILURE_OF_GATE;

export interface AutoCheckinBenchmarkProfile {
  profileId: string;
  input: AutoCheckinBenchmarkInput;
}

export interface AutoCheckinBenchmarkComparison {
  baselineProfileId: string;
  candidateProfileId: string;
  baseline: AutoCheckinBenchmarkResult;
  candidate: AutoCheckinBenchmarkResult;
  /**
   * Candidate minus baseline. The measures in the first group may be unknown on either side and
   * are then null; the three rates in the second group always have a number, because their metrics
   * do.
   */
  deltas: Record<
    | 'checkInP95Ms'
    | 'checkOutP95Ms'
    | 'missedTransitionRate'
    | 'sampleGapP95Ms'
    | 'sampleGapMaxMs'
    | 'unknownClassificationRate'
    | 'falseTransitionRate',
    Measure
  > &
    Record<'duplicateCriticalRate' | 'offlineReplaySuccessRate' | 'rebootRecoverySuccessRate', number>;
  recommendation: 'promote' | 'hold';
  reasons: string[];
}

/** Between two samples it lies on the line that joins them. */
function percentile(samples: readonly number[], percent: number): Measure {
  // Filtering first makes a new array, so sorting leaves the caller's samples in their order. The
  // comparator is needed because a plain sort would compare numbers as text and put 100 before 20.
  const sorted = samples
    .filter(Number.isFinite)
    .map(toAmount)
    .sort((one, other) => one - other);
  if (sorted.length === 0) return null;
  // With samples 10,000, 20,000, 30,000 and 40,000 the 95th percentile lies at 0.95 × 3 = 2.85,
  // which gives 30,000 × 0.15 + 40,000 × 0.85 = 38,500. A single sample has position 0 and is its
  // own percentile.
  const position = (Math.min(100, Math.max(0, percent)) / 100) * (sorted.length - 1);
  const lower = Math.floor(position);
  const fraction = position - lower;
  // At a whole position floor and ceil name the same sample and the fraction is 0, so the 100th
  // percentile reads the last sample and not one past the end.
  return sorted[lower]! * (1 - fraction) + sorted[Math.ceil(position)]! * fraction;
}

/**
 * An empty total gives 0 instead of a division by zero. Where that 0 would look like a good
 * result, the caller has to test the total first, as is done for missed transitions.
 */
function toRate(count: unknown, total: unknown): number {
  return toAmount(total) === 0 ? 0 : toAmount(count) / toAmount(total);
}

/**
 * Keeps an unmeasured share apart from a share of 0; the metrics carry the null on to the deltas.
 */
const shareOrNull = (value: unknown): Measure => (isFiniteNumber(value) ? toShare(value) : null);
const deltaNullable = (candidate: Measure, baseline: Measure): Measure =>
  candidate === null || baseline === null ? null : candidate - baseline;

/**
 * Taken from what the function returns, so a new metric or gate reaches the comparison's type
 * without a second declaration.
 */
export type AutoCheckinBenchmarkResult = ReturnType<typeof evaluateAutoCheckinBenchmark>;

export function evaluateAutoCheckinBenchmark(
  input: AutoCheckinBenchmarkInput,
  thresholds: Readonly<AutoCheckinBenchmarkThresholds> = DEFAULT_AUTO_CHECKIN_BENCHMARK_THRESHOLDS,
) {
  const checkInP50 = percentile(input.checkInLatenciesMs, 50);
  const checkInP95 = percentile(input.checkInLatenciesMs, 95);
  const checkOutP50 = percentile(input.checkOutLatenciesMs, 50);
  const checkOutP95 = percentile(input.checkOutLatenciesMs, 95);
  // Duplicates are critical operations too: without a total they are all that were counted.
  const criticalOperations = Math.max(toAmount(input.totalCriticalOperations), toAmount(input.duplicateCriticalCount));
  // One duplicate in 1,000 operations gives 0.001, just within the default limit. One duplicate
  // without a total gives 1 / 1 = 1 and fails.
  const duplicateRate = toRate(input.duplicateCriticalCount, criticalOperations);
  // Null rather than 0 when no transition was counted, since a rate of 0 would claim that none was
  // missed. No gate reads this rate.
  const missedRate =
    toAmount(input.totalTransitions) > 0 ? toRate(input.missedTransitions, input.totalTransitions) : null;
  // A replay or reboot that nobody tried has no rate; counting it as 0 makes its gate fail instead
  // of letting the gap go unnoticed.
  const offlineReplayRate = toShare(input.offlineReplaySuccessRate ?? 0);
  const rebootRecoveryRate = toShare(input.rebootRecoverySuccessRate ?? 0);
  // The gate asks for exactly 0, so null fails it just as a real loss does. The metric still tells
  // the two apart.
  const silentDataLoss = isFiniteNumber(input.silentDataLossCount) ? toCount(input.silentDataLossCount) : null;

  // A null percentile is never within a limit, so an empty latency list fails three gates at once:
  // the missing samples, the median and the 95th percentile.
  const isWithin = (value: Measure, limit: number) => value !== null && value <= limit;
  // Gates see the values before rounding. A check-in latency of 90,000.04 ms fails the limit of
  // 90,000 although the metric below shows 90,000.
  const gates: Record<Gate, boolean> = {
    hasCheckInSamples: checkInP50 !== null,
    hasCheckOutSamples: checkOutP50 !== null,
    checkInP50: isWithin(checkInP50, thresholds.checkInP50MaxMs),
    checkInP95: isWithin(checkInP95, thresholds.checkInP95MaxMs),
    checkOutP50: isWithin(checkOutP50, thresholds.checkOutP50MaxMs),
    checkOutP95: isWithin(checkOutP95, thresholds.checkOutP95MaxMs),
    zeroSilentDataLoss: silentDataLoss === 0,
    duplicateCriticalRate: duplicateRate <= thresholds.duplicateCriticalRateMax,
    offlineReplaySuccessRate: offlineReplayRate >= thresholds.offlineReplaySuccessRateMin,
    rebootRecoverySuccessRate: rebootRecoveryRate >= thresholds.rebootRecoverySuccessRateMin,
  };
  const failures = (Object.keys(FAILURE_OF_GATE) as Gate[])
    .filter((gate) => !gates[gate])
    .map((gate) => FAILURE_OF_GATE[gate]);

  return {
    passed: failures.length === 0,
    failures,
    metrics: {
      checkInLatencyP50Ms: rounded(checkInP50, 1),
      checkInLatencyP95Ms: rounded(checkInP95, 1),
      checkOutLatencyP50Ms: rounded(checkOutP50, 1),
      checkOutLatencyP95Ms: rounded(checkOutP95, 1),
      silentDataLossCount: silentDataLoss,
      duplicateCriticalRate: roundTo(duplicateRate, 6),
      offlineReplaySuccessRate: roundTo(offlineReplayRate, 6),
      rebootRecoverySuccessRate: roundTo(rebootRecoveryRate, 6),
      missedTransitionRate: rounded(missedRate, 6),
      sampleGapP95Ms: rounded(amountOrNull(input.sampleGapP95Ms), 1),
      sampleGapMaxMs: rounded(amountOrNull(input.sampleGapMaxMs), 1),
      unknownClassificationRate: rounded(shareOrNull(input.unknownClassificationRate), 6),
      falseTransitionRate: rounded(shareOrNull(input.falseTransitionRate), 6),
      batteryDrainPer8hPercent: input.batteryDrainPer8hPercent ?? null,
    },
    gates,
  };
}

/** Whether a profile of automatic attendance may replace another: it passes every gate, and is worse in nothing. */
export function compareAutoCheckinBenchmarkProfiles(
  baseline: AutoCheckinBenchmarkProfile,
  candidate: AutoCheckinBenchmarkProfile,
  thresholds: Readonly<AutoCheckinBenchmarkThresholds> = DEFAULT_AUTO_CHECKIN_BENCHMARK_THRESHOLDS,
): AutoCheckinBenchmarkComparison {
  // Both sides are evaluated in full, but only the candidate's failures count against it. A
  // baseline that fails its own gates does not block a promotion.
  const before = evaluateAutoCheckinBenchmark(baseline.input, thresholds);
  const after = evaluateAutoCheckinBenchmark(candidate.input, thresholds);
  // Deltas come from the rounded metrics, so a latency that differs by less than the one decimal
  // shown is no regression: 60,000.1 against 60,000 counts as slower, 60,000.04 does not.
  const [was, is] = [before.metrics, after.metrics];
  // Rounded again because subtraction brings back floating point noise: 1 - 0.999 is slightly more
  // than 0.001.
  const rateDelta = (metric: 'duplicateCriticalRate' | 'offlineReplaySuccessRate' | 'rebootRecoverySuccessRate') =>
    roundTo(is[metric] - was[metric], 6);
  const deltas = {
    checkInP95Ms: deltaNullable(is.checkInLatencyP95Ms, was.checkInLatencyP95Ms),
    checkOutP95Ms: deltaNullable(is.checkOutLatencyP95Ms, was.checkOutLatencyP95Ms),
    duplicateCriticalRate: rateDelta('duplicateCriticalRate'),
    offlineReplaySuccessRate: rateDelta('offlineReplaySuccessRate'),
    rebootRecoverySuccessRate: rateDelta('rebootRecoverySuccessRate'),
    missedTransitionRate: deltaNullable(is.missedTransitionRate, was.missedTransitionRate),
    sampleGapP95Ms: deltaNullable(is.sampleGapP95Ms, was.sampleGapP95Ms),
    sampleGapMaxMs: deltaNullable(is.sampleGapMaxMs, was.sampleGapMaxMs),
    unknownClassificationRate: deltaNullable(is.unknownClassificationRate, was.unknownClassificationRate),
    falseTransitionRate: deltaNullable(is.falseTransitionRate, was.falseTransitionRate),
  };
  // For latencies and duplicates a rise is worse, for success rates a fall. An unknown latency
  // delta counts as no change; when the candidate's own latency is missing, its gates have already
  // failed. The other five deltas are reported but do not influence the recommendation.
  const regressions: readonly (readonly [boolean, string])[] = [
    [(deltas.checkInP95Ms ?? 0) > 0, 'candidate_checkin_p95_regressed'],
    [(deltas.checkOutP95Ms ?? 0) > 0, 'candidate_checkout_p95_regressed'],
    [deltas.duplicateCriticalRate > 0, 'candidate_duplicate_rate_regressed'],
    [deltas.offlineReplaySuccessRate < 0, 'candidate_offline_replay_regressed'],
    [deltas.rebootRecoverySuccessRate < 0, 'candidate_reboot_recovery_regressed'],
  ];
  // Failed gates come first, then regressions. One measure can appear in both, for instance a
  // latency that is over its limit and also slower than the baseline.
  const reasons = [
    ...after.failures.map((failure) => `candidate_${failure}`),
    ...regressions.filter(([isWorse]) => isWorse).map(([, reason]) => reason),
  ];
  return {
    baselineProfileId: baseline.profileId,
    candidateProfileId: candidate.profileId,
    baseline: before,
    candidate: after,
    deltas,
    recommendation: reasons.length === 0 ? 'promote' : 'hold',
    reasons,
  };
}

/** What one phone measured. Everything may be missing but the profile that ran. */
export interface AutoCheckinFieldRun {
  profile: string;
  checkInLatenciesMs?: number[];
  checkOutLatenciesMs?: number[];
  silentDataLossCount?: number;
  duplicateCriticalCount?: number;
  totalCriticalOperations?: number;
  offlineReplayAttempts?: number;
  offlineReplaySuccesses?: number;
  rebootRecoveryAttempts?: number;
  rebootRecoverySuccesses?: number;
  missedTransitions?: number;
  totalTransitions?: number;
  sampleGapP95Ms?: number;
  sampleGapMaxMs?: number;
  unknownClassificationRate?: number;
  falseTransitionRate?: number;
  batteryDrainPer8hPercent?: number;
}

export type AutoCheckinFieldDataset = FieldDataset<AutoCheckinFieldRun>;
export type AutoCheckinFieldBenchmarkInput = FieldBenchmarkInput<AutoCheckinBenchmarkInput>;

/**
 * Leaves the fields that hold one number per run, so that the helpers in sumUp cannot be asked to
 * add up names or lists.
 */
type MeasureOfRun = Exclude<keyof AutoCheckinFieldRun, 'profile' | 'checkInLatenciesMs' | 'checkOutLatenciesMs'>;

/**
 * Makes one input of all runs of a profile: latencies are pooled, counts added, and shares
 * averaged with equal weight for each run that has them.
 */
function sumUp(runs: readonly AutoCheckinFieldRun[]): AutoCheckinBenchmarkInput {
  // Pooling the raw samples lets the percentiles be taken over all phones together. Anything that
  // is not a list adds nothing, and unusable samples are dropped or raised to 0: 5, -3 and
  // infinity become 5 and 0.
  const latencies = (name: 'checkInLatenciesMs' | 'checkOutLatenciesMs') =>
    runs.flatMap((run) => (Array.isArray(run[name]) ? run[name].filter(Number.isFinite).map(toAmount) : []));
  const total = (name: MeasureOfRun) => runs.reduce((sum, run) => sum + toCount(run[name]), 0);
  const measured = (name: MeasureOfRun) => runs.map((run) => run[name]).filter(isFiniteNumber);
  const successRate = (attempts: MeasureOfRun, successes: MeasureOfRun) => {
    // Successes are capped at the attempts within each run, before summing. Otherwise 12 successes
    // reported for 10 attempts on one phone would cover up two failed replays on another. Without
    // attempts the rate is 0, which fails the gate.
    const succeeded = runs.reduce((sum, run) => sum + Math.min(toCount(run[successes]), toCount(run[attempts])), 0);
    return toRate(succeeded, total(attempts));
  };
  const gaps = measured('sampleGapMaxMs').map(toAmount);
  const totalTransitions = total('totalTransitions');
  // Losses and transitions are spread in only when there is something to report. Spreading false
  // adds no key, so a field nobody measured is absent and the evaluation treats it as unknown, not
  // as 0.
  return {
    checkInLatenciesMs: latencies('checkInLatenciesMs'),
    checkOutLatenciesMs: latencies('checkOutLatenciesMs'),
    duplicateCriticalCount: total('duplicateCriticalCount'),
    totalCriticalOperations: Math.max(total('totalCriticalOperations'), total('duplicateCriticalCount')),
    offlineReplaySuccessRate: successRate('offlineReplayAttempts', 'offlineReplaySuccesses'),
    rebootRecoverySuccessRate: successRate('rebootRecoveryAttempts', 'rebootRecoverySuccesses'),
    ...(measured('silentDataLossCount').length > 0 && { silentDataLossCount: total('silentDataLossCount') }),
    ...(totalTransitions > 0 && { missedTransitions: total('missedTransitions'), totalTransitions }),
    sampleGapP95Ms: mean(measured('sampleGapP95Ms').map(toAmount)),
    // The mean of several longest gaps would hide the one that matters.
    sampleGapMaxMs: gaps.length === 0 ? null : gaps.reduce((longest, gap) => Math.max(longest, gap)),
    unknownClassificationRate: mean(measured('unknownClassificationRate').map(toShare)),
    falseTransitionRate: mean(measured('falseTransitionRate').map(toShare)),
    batteryDrainPer8hPercent: mean(measured('batteryDrainPer8hPercent').map(toAmount)),
  };
}

/**
 * Passes sumUp on as the step that reduces one profile's runs to an input. A dataset without a
 * list of runs, or without runs for the baseline or the candidate, throws.
 */
export function buildAutoCheckinBenchmarkInputFromFieldDataset(
  dataset: AutoCheckinFieldDataset,
  options: ProfileNames = {},
): AutoCheckinFieldBenchmarkInput {
  return compareFieldRuns(dataset, options, sumUp);
}
