/*
 * Judges a benchmark run of the activity classifier against fixed gates, and compares a candidate
 * run with a baseline. Confusion counts are first scored per label for two tiers; measure then
 * gathers these scores and the reported figures into one flat set of metrics. The gate table says
 * which metric is held against which threshold and in which direction, and the same table decides
 * what counts as a regression. A metric that could not be measured is null and fails its gate. The
 * comparison evaluates both runs under the same thresholds and recommends promotion only when no
 * reason against it is left.
 */
import { TIER_A_ACTIVITY_CLAIMS, TIER_B_ACTIVITY_CLAIMS } from '@/utils/activityVocabulary';
import { isFiniteNumber, type PlainRecord } from '@/utils/plainData';
import {
  type ConfusionEntry,
  type ConfusionRow,
  macroF1,
  mergeConfusion,
  type Score,
  scoreOf,
  weightedF1,
} from './confusion';
import { amountOrNull, type Measure, rounded, roundTo, toShare } from './numbers';

export interface EventClaimMetrics {
  precision?: Measure;
  recall?: Measure;
  falseAlarmsPerWorkerDay?: Measure;
  medianDetectionLatencySeconds?: Measure;
}

/**
 * The names are also the source of the reported defect codes, so renaming a flag changes what
 * reports contain. The order here is the order of the defects.
 */
export const CRITICAL_FLAGS = [
  'backgroundTrackingInactiveCritical',
  'syncFailureLoopCritical',
  'restartRecoveryCritical',
  'localTruthCorruptionCritical',
  'sessionScopingCritical',
  'tenantScopingCritical',
] as const;

/**
 * Each flag may be left out; only an explicit true raises a defect.
 */
export interface OperationalSloMeasures extends Partial<Record<(typeof CRITICAL_FLAGS)[number], boolean>> {
  syncSuccessRate?: Measure;
  restartRecoverySuccessRate?: Measure;
  evidenceCompletenessRate?: Measure;
}

/**
 * Counts of windows, from which coverage and abstain rate are derived as shares of the eligible
 * ones. Without a positive eligible count neither share exists, and both gates fail.
 */
export interface TierACoverage {
  eligibleWindowCount?: number;
  authoritativeWindowCount?: number;
  abstainedWindowCount?: number;
  exclusionsAuditable?: boolean;
}

export interface ActivitySliceMetrics {
  sliceKind: string;
  sliceValue: string;
  sampleCount: number;
  tierAMacroF1: Measure;
  advisoryWeightedF1: Measure;
  placementSupport: string | null;
  barometerAvailable: boolean | null;
}

export interface ActivityEventClaims {
  onSite?: EventClaimMetrics;
  phoneAbandoned?: EventClaimMetrics;
}

/**
 * Everything is optional so that a partial run can still be evaluated, but a missing operational
 * figure does not pass: it becomes null and its gate reports a failure.
 */
export interface ActivityClassificationBenchmarkInput {
  tierAConfusion?: ConfusionEntry[];
  advisoryConfusion?: ConfusionEntry[];
  evidenceStages?: string[];
  supportedPlacementBarometerStairsMacroF1?: Measure;
  latencyP95Ms?: Measure;
  ramMb?: Measure;
  batteryDeltaPercent8h?: Measure;
  slices?: ActivitySliceMetrics[];
  artifactFingerprints?: string[];
  artifactLabels?: string[];
  manifestPaths?: string[];
  eventClaims?: ActivityEventClaims;
  operationalSLOs?: OperationalSloMeasures;
  tierACoverage?: TierACoverage;
  metadata?: PlainRecord;
}

/**
 * Min values are floors and Max values ceilings, and both are inclusive. Rates and scores are
 * shares, so 0.98 means 98 percent, while batteryDeltaPercent8hMax is in percent and the latencies
 * carry their unit in the name.
 */
export const DEFAULT_ACTIVITY_CLASSIFICATION_BENCHMARK_THRESHOLDS = {
  tierAMacroF1Min: 0.85,
  onSitePrecisionMin: 0.98,
  onSiteRecallMin: 0.95,
  onSiteFalseExitAlarmsPerWorkerDayMax: 0.1,
  vehiclePrecisionMin: 0.97,
  phoneAbandonedPrecisionMin: 0.98,
  phoneAbandonedFalseAlarmsPerWorkerDayMax: 0.1,
  phoneAbandonedMedianDetectionLatencySecondsMax: 30,
  stairsSupportedMacroF1Min: 0.85,
  latencyP95MaxMs: 30,
  batteryDeltaPercent8hMax: 8,
  syncSuccessRateMin: 0.99,
  restartRecoverySuccessRateMin: 0.99,
  evidenceCompletenessRateMin: 0.99,
  tierAAuthoritativeCoverageMin: 0.85,
  tierAAbstainRateMax: 0.15,
};

/**
 * Taken from the defaults, so a new threshold there becomes part of the type. Callers who pass
 * their own set must give all of them, since nothing is merged with the defaults.
 */
export type ActivityClassificationBenchmarkThresholds = typeof DEFAULT_ACTIVITY_CLASSIFICATION_BENCHMARK_THRESHOLDS;

export type LabelMetrics = ConfusionRow & Score;

/**
 * Derived from what measure returns, so that a metric added there can at once be named by a gate
 * or a comparison, and a mistyped name does not compile.
 */
type Measured = ReturnType<typeof measure>;

/**
 * Adds to the flat numbers what cannot be compared as a number: the audit flag, the defect codes
 * and the scores per label.
 */
export interface ActivityClassificationBenchmarkMetrics extends Measured {
  tierAExclusionsAuditable: boolean | null;
  criticalOperationalDefects: string[];
  tierAPerLabel: Record<string, LabelMetrics>;
  advisoryPerLabel: Record<string, LabelMetrics>;
}

/**
 * Ties one metric to one threshold. The table is used twice, for passing the gate and for finding
 * regressions, so both agree on the direction.
 */
interface Gate {
  name: string;
  failure: string;
  metric: keyof Measured;
  limit: keyof ActivityClassificationBenchmarkThresholds;
  /**
   * Set for ceilings such as latency or alarm rates, where lower is better. If it is absent, the
   * limit is a floor and higher is better.
   */
  isAtMost?: true;
  /** How the candidate is told that it became worse than the baseline. */
  regression: string;
}

/** In the order in which failures are reported. */
const GATES: readonly Gate[] = [
  {
    name: 'tierAMacroF1',
    failure: 'tier_a_macro_f1_below_gate',
    metric: 'tierAMacroF1',
    limit: 'tierAMacroF1Min',
    regression: 'tier_a_macro_f1',
  },
  {
    name: 'onSitePrecision',
    failure: 'on_site_precision_below_gate',
    metric: 'onSitePrecision',
    limit: 'onSitePrecisionMin',
    regression: 'on_site_precision',
  },
  {
    name: 'onSiteRecall',
    failure: 'on_site_recall_below_gate',
    metric: 'onSiteRecall',
    limit: 'onSiteRecallMin',
    regression: 'on_site_recall',
  },
  {
    name: 'onSiteFalseExitAlarms',
    failure: 'on_site_false_exit_alarm_rate_exceeded',
    metric: 'onSiteFalseExitAlarmsPerWorkerDay',
    limit: 'onSiteFalseExitAlarmsPerWorkerDayMax',
    isAtMost: true,
    regression: 'on_site_false_exit_alarm_rate',
  },
  {
    name: 'vehiclePrecision',
    failure: 'vehicle_precision_below_gate',
    metric: 'vehiclePrecision',
    limit: 'vehiclePrecisionMin',
    regression: 'vehicle_precision',
  },
  {
    name: 'phoneAbandonedPrecision',
    failure: 'phone_abandoned_precision_below_gate',
    metric: 'phoneAbandonedPrecision',
    limit: 'phoneAbandonedPrecisionMin',
    regression: 'phone_abandoned_precision',
  },
  {
    name: 'phoneAbandonedFalseAlarms',
    failure: 'phone_abandoned_false_alarm_rate_exceeded',
    metric: 'phoneAbandonedFalseAlarmsPerWorkerDay',
    limit: 'phoneAbandonedFalseAlarmsPerWorkerDayMax',
    isAtMost: true,
    regression: 'phone_abandoned_false_alarm_rate',
  },
  {
    name: 'phoneAbandonedDetectionLatency',
    failure: 'phone_abandoned_detection_latency_exceeded',
    metric: 'phoneAbandonedMedianDetectionLatencySeconds',
    limit: 'phoneAbandonedMedianDetectionLatencySecondsMax',
    isAtMost: true,
    regression: 'phone_abandoned_detection_latency',
  },
  {
    name: 'stairsSupportedMacroF1',
    failure: 'stairs_supported_macro_f1_below_gate',
    metric: 'supportedPlacementBarometerStairsMacroF1',
    limit: 'stairsSupportedMacroF1Min',
    regression: 'stairs_supported_macro_f1',
  },
  {
    name: 'latencyP95',
    failure: 'latency_p95_exceeded',
    metric: 'latencyP95Ms',
    limit: 'latencyP95MaxMs',
    isAtMost: true,
    regression: 'latency_p95',
  },
  {
    name: 'batteryDeltaPercent8h',
    failure: 'battery_delta_percent_8h_exceeded',
    metric: 'batteryDeltaPercent8h',
    limit: 'batteryDeltaPercent8hMax',
    isAtMost: true,
    regression: 'battery_delta',
  },
  {
    name: 'syncSuccessRate',
    failure: 'sync_success_rate_below_gate',
    metric: 'syncSuccessRate',
    limit: 'syncSuccessRateMin',
    regression: 'sync_success_rate',
  },
  {
    name: 'restartRecoverySuccessRate',
    failure: 'restart_recovery_success_rate_below_gate',
    metric: 'restartRecoverySuccessRate',
    limit: 'restartRecoverySuccessRateMin',
    regression: 'restart_recovery_success_rate',
  },
  {
    name: 'evidenceCompletenessRate',
    failure: 'evidence_completeness_rate_below_gate',
    metric: 'evidenceCompletenessRate',
    limit: 'evidenceCompletenessRateMin',
    regression: 'evidence_completeness_rate',
  },
  {
    name: 'tierAAuthoritativeCoverage',
    failure: 'tier_a_authoritative_coverage_below_gate',
    metric: 'tierAAuthoritativeCoverage',
    limit: 'tierAAuthoritativeCoverageMin',
    regression: 'tier_a_authoritative_coverage',
  },
  {
    name: 'tierAAbstainRate',
    failure: 'tier_a_abstain_rate_exceeded',
    metric: 'tierAAbstainRate',
    limit: 'tierAAbstainRateMax',
    isAtMost: true,
    regression: 'tier_a_abstain_rate',
  },
];

/**
 * The failures follow the order of the checks, and passed is true exactly when there are none. The
 * gates map holds the outcome of each check under its name, passed ones included.
 */
export interface ActivityClassificationBenchmarkResult {
  passed: boolean;
  failures: string[];
  metrics: ActivityClassificationBenchmarkMetrics;
  gates: Record<string, boolean>;
}

/**
 * The id only labels the comparison; it plays no part in the judgement.
 */
export interface ActivityClassificationBenchmarkProfile {
  profileId: string;
  input: ActivityClassificationBenchmarkInput;
}

/**
 * The metrics whose deltas are reported. advisoryWeightedF1 is listed although no gate uses it, so
 * its change is shown but cannot hold a candidate back. The const assertion keeps the exact names
 * for the type of the deltas.
 */
const COMPARED = [
  'tierAMacroF1',
  'advisoryWeightedF1',
  'supportedPlacementBarometerStairsMacroF1',
  'latencyP95Ms',
  'batteryDeltaPercent8h',
  'onSitePrecision',
  'onSiteRecall',
  'onSiteFalseExitAlarmsPerWorkerDay',
  'vehiclePrecision',
  'phoneAbandonedPrecision',
  'phoneAbandonedFalseAlarmsPerWorkerDay',
  'phoneAbandonedMedianDetectionLatencySeconds',
  'syncSuccessRate',
  'restartRecoverySuccessRate',
  'evidenceCompletenessRate',
  'tierAAuthoritativeCoverage',
  'tierAAbstainRate',
] as const satisfies readonly (keyof Measured)[];

/**
 * Deltas are candidate minus baseline: a latency falling from 25 to 20 gives -5, which is an
 * improvement, while the same sign on a precision is a loss. Null means that one side was not
 * measured.
 */
export interface ActivityClassificationBenchmarkComparison {
  baselineProfileId: string;
  candidateProfileId: string;
  baseline: ActivityClassificationBenchmarkResult;
  candidate: ActivityClassificationBenchmarkResult;
  deltas: Record<(typeof COMPARED)[number], Measure>;
  recommendation: 'promote' | 'hold';
  reasons: string[];
}

/**
 * Keeps null for anything that is not a finite number, so an absent rate is not mistaken for 0.
 */
const nullableRate = (value: unknown): Measure => (isFiniteNumber(value) ? roundTo(toShare(value), 6) : null);
const nullablePositive = (value: unknown): Measure => rounded(amountOrNull(value));
/**
 * Rounds to a whole count and lifts negatives to 0: 2.6 becomes 3 and -4 becomes 0, while NaN and
 * missing values stay null.
 */
const countOrNull = (value: unknown): Measure => (isFiniteNumber(value) ? Math.max(0, Math.round(value)) : null);

/**
 * Scores each merged row and keys it by its label. The scores are rounded here, so the averages
 * and the gates built on them work with the rounded values. Missing entries count as an empty
 * list.
 */
function scoreTier(labels: readonly string[], entries: readonly ConfusionEntry[] = []): Record<string, LabelMetrics> {
  return Object.fromEntries(
    mergeConfusion(labels, entries).map((row) => {
      const { precision, recall, f1 } = scoreOf(row);
      return [
        row.label,
        { ...row, precision: rounded(precision), recall: rounded(recall), f1: rounded(f1) } satisfies LabelMetrics,
      ];
    }),
  );
}

/**
 * Null for a missing or zero eligible count, which avoids dividing by zero and lets the gate fail.
 * With 100 eligible windows, 85 authoritative ones give 0.85 and just pass, while 16 abstained
 * ones give 0.16 and exceed the limit of 0.15.
 */
const shareOfEligible = (count: Measure, eligible: Measure): Measure =>
  count === null || !eligible ? null : nullableRate(count / eligible);

/** What gates and comparisons look at. Latency and battery are exact here, and rounded only where they are shown. */
function measure(
  input: ActivityClassificationBenchmarkInput,
  tierA: Readonly<Record<string, LabelMetrics>>,
  advisory: Readonly<Record<string, LabelMetrics>>,
) {
  // The defaults let a run without event claims pass through; the figures that depend on them come
  // out as null.
  const { onSite, phoneAbandoned } = input.eventClaims ?? {};
  const { operationalSLOs, tierACoverage } = input;
  // Precision is taken from the confusion counts, and a label without a row has none, which fails
  // its gate.
  const precisionOf = (label: string) => tierA[label]?.precision ?? null;
  // Here a missing label counts as 0 instead of null. It feeds the mean of the two stairs labels,
  // so 0.9 for one and no row for the other gives 0.45. That mean is used only when the input
  // brings no stairs figure of its own.
  const f1Of = (label: string) => tierA[label]?.f1 ?? 0;
  const eligible = countOrNull(tierACoverage?.eligibleWindowCount);
  const authoritative = countOrNull(tierACoverage?.authoritativeWindowCount);
  const abstained = countOrNull(tierACoverage?.abstainedWindowCount);
  // The fallbacks test for null and not for falsiness, so a reported 0 is kept: an on-site recall
  // of 0 is not replaced by the one from the confusion counts.
  return {
    tierAMacroF1: macroF1(Object.values(tierA)),
    advisoryWeightedF1: weightedF1(Object.values(advisory)),
    supportedPlacementBarometerStairsMacroF1:
      nullableRate(input.supportedPlacementBarometerStairsMacroF1) ??
      roundTo((f1Of('stairs_up') + f1Of('stairs_down')) / 2, 6),
    latencyP95Ms: amountOrNull(input.latencyP95Ms),
    ramMb: amountOrNull(input.ramMb),
    batteryDeltaPercent8h: amountOrNull(input.batteryDeltaPercent8h),
    onSitePrecision: precisionOf('on_site'),
    onSiteRecall: nullableRate(onSite?.recall) ?? tierA.on_site?.recall ?? null,
    onSiteFalseExitAlarmsPerWorkerDay: nullablePositive(onSite?.falseAlarmsPerWorkerDay),
    vehiclePrecision: precisionOf('vehicle'),
    phoneAbandonedPrecision: precisionOf('phone_abandoned'),
    phoneAbandonedFalseAlarmsPerWorkerDay: nullablePositive(phoneAbandoned?.falseAlarmsPerWorkerDay),
    phoneAbandonedMedianDetectionLatencySeconds: nullablePositive(phoneAbandoned?.medianDetectionLatencySeconds),
    syncSuccessRate: nullableRate(operationalSLOs?.syncSuccessRate),
    restartRecoverySuccessRate: nullableRate(operationalSLOs?.restartRecoverySuccessRate),
    evidenceCompletenessRate: nullableRate(operationalSLOs?.evidenceCompletenessRate),
    tierAEligibleWindowCount: eligible,
    tierAAuthoritativeWindowCount: authoritative,
    tierAAbstainedWindowCount: abstained,
    tierAAuthoritativeCoverage: shareOfEligible(authoritative, eligible),
    tierAAbstainRate: shareOfEligible(abstained, eligible),
  };
}

/**
 * Builds the code from the flag name: 'syncFailureLoopCritical' loses its ending and becomes
 * 'sync_failure_loop'. Flag names must start in lower case, or the code would begin with an
 * underscore.
 */
function defectsOf(measures: OperationalSloMeasures | undefined): string[] {
  const codeOf = (flag: string) =>
    flag.replace(/Critical$/, '').replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
  return CRITICAL_FLAGS.filter((flag) => measures?.[flag] === true).map(codeOf);
}

/**
 * Runs in a fixed order, scoring the labels, measuring, checking and then reporting. The checks
 * use the unrounded latency and battery figures and the returned metrics the rounded ones, so a
 * latency of 30.004 ms fails its gate although it is shown as 30.
 */
export function evaluateActivityClassificationBenchmark(
  input: ActivityClassificationBenchmarkInput,
  thresholds: Readonly<ActivityClassificationBenchmarkThresholds> = DEFAULT_ACTIVITY_CLASSIFICATION_BENCHMARK_THRESHOLDS,
): ActivityClassificationBenchmarkResult {
  const tierAPerLabel = scoreTier(TIER_A_ACTIVITY_CLAIMS, input.tierAConfusion);
  const advisoryPerLabel = scoreTier(TIER_B_ACTIVITY_CLAIMS, input.advisoryConfusion);
  const measured = measure(input, tierAPerLabel, advisoryPerLabel);
  // Only an explicit true passes the audit check. In the metrics a false stays false and a missing
  // answer is shown as null, so the two can be told apart although both fail.
  const auditable = input.tierACoverage?.exclusionsAuditable;
  const criticalOperationalDefects = defectsOf(input.operationalSLOs);

  // Each entry carries the gate's name, its failure code and the outcome. The two checks that
  // compare no number come after the table, and their failures are therefore listed last.
  const checks: [name: string, failure: string, isPassed: boolean][] = [
    ...GATES.map(({ name, failure, metric, limit, isAtMost }): [string, string, boolean] => {
      const value = measured[metric];
      // Null fails before any comparison; without that test a null would be compared as 0 and pass
      // every ceiling. A value equal to its limit passes in both directions.
      const isPassed = value !== null && (isAtMost ? value <= thresholds[limit] : value >= thresholds[limit]);
      return [name, failure, isPassed];
    }),
    ['tierAExclusionsAuditable', 'tier_a_exclusions_not_auditable', auditable === true],
    ['noCriticalOperationalDefects', 'critical_operational_defect_present', criticalOperationalDefects.length === 0],
  ];
  // Keeps the order of the checks, so the failure codes of equal runs can be compared as lists.
  const failures = checks.filter(([, , isPassed]) => !isPassed).map(([, failure]) => failure);
  return {
    passed: failures.length === 0,
    failures,
    metrics: {
      ...measured,
      latencyP95Ms: rounded(measured.latencyP95Ms, 2),
      ramMb: rounded(measured.ramMb, 2),
      batteryDeltaPercent8h: rounded(measured.batteryDeltaPercent8h, 2),
      tierAExclusionsAuditable: typeof auditable === 'boolean' ? auditable : null,
      criticalOperationalDefects,
      tierAPerLabel,
      advisoryPerLabel,
    },
    gates: Object.fromEntries(checks.map(([name, , isPassed]) => [name, isPassed])),
  };
}

/** Whether a profile of the classifier may replace another: it passes every gate, and is worse in nothing. */
export function compareActivityClassificationBenchmarkProfiles(
  baseline: ActivityClassificationBenchmarkProfile,
  candidate: ActivityClassificationBenchmarkProfile,
  thresholds: Readonly<ActivityClassificationBenchmarkThresholds> = DEFAULT_ACTIVITY_CLASSIFICATION_BENCHMARK_THRESHOLDS,
  { requiredEvidenceStages = [] }: { requiredEvidenceStages?: readonly string[] } = {},
): ActivityClassificationBenchmarkComparison {
  // The baseline is evaluated for its metrics only: its own failed gates are reported in the
  // result but do not count for or against the candidate.
  const before = evaluateActivityClassificationBenchmark(baseline.input, thresholds);
  const after = evaluateActivityClassificationBenchmark(candidate.input, thresholds);
  // Works on the returned metrics, where latency and battery are already rounded to two places, so
  // 20.001 against 20.004 is no change. Rounding the difference to six places keeps floating-point
  // noise from looking like a regression.
  const deltaOf = (metric: keyof Measured): Measure => {
    const [was, is] = [before.metrics[metric], after.metrics[metric]];
    return was === null || is === null ? null : roundTo(is - was, 6);
  };
  // Any step in the wrong direction counts, with no tolerance and even if the gate still passes: a
  // precision going from 0.995 to 0.99 is a regression above a floor of 0.98.
  const isWorse = ({ metric, isAtMost }: Gate) => {
    // A delta that cannot be formed counts as no change. A candidate that lacks the metric is held
    // back all the same, by its failed gate.
    const delta = deltaOf(metric) ?? 0;
    return isAtMost ? delta > 0 : delta < 0;
  };
  // Missing stages give an empty set, so each required stage is then reported as missing. By
  // default nothing is required.
  const stages = new Set(candidate.input.evidenceStages);
  // Collects all the reasons instead of stopping at the first. One metric can appear twice, once
  // for failing its gate and once for being worse than the baseline.
  const reasons = [
    ...after.failures.map((failure) => `candidate_${failure}`),
    ...requiredEvidenceStages
      .filter((stage) => !stages.has(stage))
      .map((stage) => `candidate_missing_evidence_stage_${stage}`),
    ...GATES.filter(isWorse).map(({ regression }) => `candidate_${regression}_regressed`),
    ...(after.metrics.criticalOperationalDefects.length > 0 ? ['candidate_critical_operational_defect_present'] : []),
  ];
  // A single reason is enough for 'hold'. The deltas need the cast because Object.fromEntries
  // forgets the exact key names; it holds as long as they are built from COMPARED.
  return {
    baselineProfileId: baseline.profileId,
    candidateProfileId: candidate.profileId,
    baseline: before,
    candidate: after,
    deltas: Object.fromEntries(
      COMPARED.map((metric) => [metric, deltaOf(metric)]),
    ) as ActivityClassificationBenchmarkComparison['deltas'],
    recommendation: reasons.length === 0 ? 'promote' : 'hold',
    reasons,
  };
}
