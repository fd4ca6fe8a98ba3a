/*
 * Turns recorded activity events into one scored run, and condenses a list of such runs into the
 * input of a benchmark. The confusion tables, the stairs score and the slice scores of a run all
 * start from countEvents, each with its own choice of labels and events. For the benchmark, sumUp
 * adds up the confusion counts and window counts, averages the measures run by run, and gathers
 * stages and artifact texts without duplicates. It is handed to compareFieldRuns as a callback, so
 * it keeps no state between calls.
 */
import {
  normalizeActivityPlacementSupport,
  TIER_A_ACTIVITY_CLAIMS,
  TIER_B_ACTIVITY_CLAIMS,
} from '@/utils/activityVocabulary';
import { groupBy } from '@/utils/groupBy';
import { isFiniteNumber, type PlainRecord, toCount } from '@/utils/plainData';
import {
  type ActivityClassificationBenchmarkInput,
  type ActivityEventClaims,
  type ActivitySliceMetrics,
  CRITICAL_FLAGS,
  type EventClaimMetrics,
  type OperationalSloMeasures,
  type TierACoverage,
} from './activityBenchmark';
import {
  addConfusion,
  type ConfusionEntry,
  type ConfusionRow,
  createConfusionRows,
  macroF1,
  scored,
  weightedF1,
} from './confusion';
import { compareFieldRuns, type FieldBenchmarkInput, type FieldDataset, type ProfileNames } from './fieldDatasets';
import { type Measure, mean, toAmount } from './numbers';

/** One moment of a recorded run: what the worker truly did, and what the classifier said. */
export interface ActivityReplayEvent {
  groundTruthLabel: string;
  predictedLabel: string;
  declaredPlacement?: string;
  supportedPlacements?: string[];
  placementSupport?: string;
  barometerAvailable?: boolean;
  deviceFamily?: string;
  siteId?: string;
  sensorBundle?: string;
  powerMode?: string;
  backgroundState?: string;
  isLowBatteryMode?: boolean;
  /**
   * This field and the three after it feed the derived coverage. An event that leaves all four
   * undefined is not judged there.
   */
  authoritative?: boolean;
  authoritativeEligible?: boolean;
  abstained?: boolean;
  abstainReason?: string;
}

export interface ActivityFieldRunOptions {
  runId?: string;
  profile?: string;
  stage?: string;
  latencyP95Ms?: number;
  ramMb?: number;
  batteryDeltaPercent8h?: number;
  artifactFingerprint?: string;
  artifactLabel?: string;
  manifestPath?: string;
  eventClaims?: ActivityEventClaims;
  operationalSLOs?: OperationalSloMeasures;
  /**
   * A coverage given here replaces the one that would be derived from the events.
   */
  tierACoverage?: TierACoverage;
  metadata?: PlainRecord;
}

export interface ActivityClassificationFieldRun {
  runId?: string;
  profile?: string;
  stage?: string;
  tierAConfusion: ConfusionEntry[];
  advisoryConfusion: ConfusionEntry[];
  /**
   * Null when no event qualifies, which keeps "not measured" apart from a score of zero.
   */
  supportedPlacementBarometerStairsMacroF1: Measure;
  latencyP95Ms: Measure;
  ramMb: Measure;
  batteryDeltaPercent8h: Measure;
  slices: ActivitySliceMetrics[];
  artifactFingerprint: string | null;
  artifactLabel: string | null;
  manifestPath: string | null;
  eventClaims?: ActivityEventClaims;
  operationalSLOs?: OperationalSloMeasures;
  tierACoverage?: TierACoverage;
  metadata: PlainRecord;
}

export type ActivityClassificationFieldDataset = FieldDataset<ActivityClassificationFieldRun>;
export type ActivityClassificationFieldBenchmarkInput = FieldBenchmarkInput<ActivityClassificationBenchmarkInput>;

const STAIRS = ['stairs_up', 'stairs_down'];

/**
 * Counts one against the rest for each label. With the stairs labels, a true stairs_up predicted
 * as stairs_down adds support and a false negative to stairs_up, and a false positive to
 * stairs_down. A label outside the list matches no row, so an event whose truth is outside can
 * still add a false positive. Support equals true positives plus false negatives in each row,
 * provided that new rows start at zero.
 */
function countEvents(labels: readonly string[], events: readonly ActivityReplayEvent[]): ConfusionRow[] {
  const rows = createConfusionRows(labels);
  for (const { groundTruthLabel, predictedLabel } of events) {
    // Every row is visited because one wrong prediction can touch two of them, the true label's
    // and the predicted label's.
    for (const row of rows) {
      const isTrue = row.label === groundTruthLabel;
      const isPredicted = row.label === predictedLabel;
      if (isTrue) row.support += 1;
      if (isTrue && isPredicted) row.tp += 1;
      else if (isPredicted) row.fp += 1;
      else if (isTrue) row.fn += 1;
    }
  }
  return rows;
}

/**
 * The scores for stairs and for slices both read placement through this helper, so they agree on
 * what counts as supported.
 */
const placementSupportOf = ({ declaredPlacement, supportedPlacements, placementSupport }: ActivityReplayEvent) =>
  normalizeActivityPlacementSupport({ declaredPlacement, supportedPlacements, placementSupport });

/** Only where the phone could have known: carried as it should be, and with a barometer. */
function scoreStairs(events: readonly ActivityReplayEvent[]): Measure {
  // An event qualifies when either its truth or its prediction is a stairs label. Filtering on the
  // truth alone would hide false alarms, such as walking taken for stairs. A barometer that was
  // not reported is treated like an absent one.
  const onStairs = events.filter(
    (event) =>
      (STAIRS.includes(event.groundTruthLabel) || STAIRS.includes(event.predictedLabel)) &&
      event.barometerAvailable === true &&
      placementSupportOf(event) === 'supported',
  );
  return onStairs.length === 0 ? null : macroF1(scored(countEvents(STAIRS, onStairs)));
}

/**
 * Derives coverage from events whose true label is in Tier A and that say something about
 * authority or abstaining. Take four judged events: two authoritative, one abstained, and one
 * marked ineligible with a reason. That gives three eligible windows, two authoritative, one
 * abstained, and exclusions that are auditable.
 */
function deriveCoverage(events: readonly ActivityReplayEvent[]): TierACoverage | undefined {
  const judged = events.filter(
    (event) =>
      (TIER_A_ACTIVITY_CLAIMS as readonly string[]).includes(event.groundTruthLabel) &&
      [event.authoritative, event.authoritativeEligible, event.abstained, event.abstainReason].some(
        (said) => said !== undefined,
      ),
  );
  // Undefined rather than zero counts, so that the run leaves its coverage out altogether when the
  // recording said nothing about it.
  if (judged.length === 0) return undefined;
  // Only an explicit false excludes an event. One that does not state its eligibility counts as
  // eligible.
  const eligible = judged.filter(({ authoritativeEligible }) => authoritativeEligible !== false);
  return {
    eligibleWindowCount: eligible.length,
    authoritativeWindowCount: judged.filter(({ authoritative }) => authoritative === true).length,
    abstainedWindowCount: eligible.filter(({ abstained }) => abstained === true).length,
    exclusionsAuditable: judged.every(
      ({ authoritativeEligible, abstainReason }) =>
        authoritativeEligible !== false || typeof abstainReason === 'string',
    ),
  };
}

/**
 * Uses || rather than ?? so that blank text, which trims to an empty string, also becomes
 * 'unknown'.
 */
const nameOf = (text: string | undefined) => text?.trim() || 'unknown';

/**
 * Each event is read once through every entry here, so it lands in one slice per kind. Sample
 * counts therefore add up to the number of events only within a single kind. A new entry adds a
 * further set of slices to each run.
 */
const SLICE_KINDS: readonly (readonly [kind: string, nameOf: (event: ActivityReplayEvent) => string])[] = [
  ['placement', ({ declaredPlacement }) => nameOf(declaredPlacement)],
  ['device_family', ({ deviceFamily }) => nameOf(deviceFamily)],
  ['site', ({ siteId }) => nameOf(siteId)],
  ['sensor_bundle', ({ sensorBundle }) => nameOf(sensorBundle)],
  ['power_mode', ({ powerMode }) => nameOf(powerMode)],
  ['background_state', ({ backgroundState }) => nameOf(backgroundState)],
  ['low_battery', ({ isLowBatteryMode }) => (isLowBatteryMode === true ? 'low_battery' : 'normal_power')],
];

function buildSliceMetrics(events: readonly ActivityReplayEvent[]): ActivitySliceMetrics[] {
  const placed = events.flatMap((event) => {
    const placementSupport = placementSupportOf(event);
    // A missing reading becomes null, which forms a group of its own beside true and false.
    const barometerAvailable = event.barometerAvailable ?? null;
    return SLICE_KINDS.map(([sliceKind, read]) => ({
      event,
      slice: { sliceKind, sliceValue: read(event), placementSupport, barometerAvailable },
    }));
  });
  // The key joins the kind, the value, the placement support and the barometer reading. Two events
  // from the same site are thus split when only one of them had a barometer.
  const groups = groupBy(placed, ({ slice }) => Object.values(slice).map(String).join('|'));
  return [...groups.values()].map((group) => {
    // The members of a group share all four key parts, so the first one can speak for the rest.
    const { sliceKind, sliceValue, placementSupport, barometerAvailable } = group[0]!.slice;
    const own = group.map(({ event }) => event);
    return {
      sliceKind,
      sliceValue,
      sampleCount: own.length,
      tierAMacroF1: macroF1(scored(countEvents(TIER_A_ACTIVITY_CLAIMS, own))),
      advisoryWeightedF1: weightedF1(scored(countEvents(TIER_B_ACTIVITY_CLAIMS, own))),
      placementSupport,
      barometerAvailable,
    };
  });
}

/**
 * Builds one run from its events. Measures that were not supplied become null, while claims,
 * objectives and coverage are left out as keys when there are none. The event count is written
 * after the caller's metadata, so it wins over an eventCount supplied there.
 */
export function buildActivityClassificationFieldRunFromReplayEvents(
  events: readonly ActivityReplayEvent[],
  options: ActivityFieldRunOptions = {},
): ActivityClassificationFieldRun {
  const { runId, profile, stage, eventClaims, operationalSLOs } = options;
  const tierACoverage = options.tierACoverage ?? deriveCoverage(events);
  return {
    runId,
    profile,
    stage,
    tierAConfusion: countEvents(TIER_A_ACTIVITY_CLAIMS, events),
    advisoryConfusion: countEvents(TIER_B_ACTIVITY_CLAIMS, events),
    supportedPlacementBarometerStairsMacroF1: scoreStairs(events),
    latencyP95Ms: options.latencyP95Ms ?? null,
    ramMb: options.ramMb ?? null,
    batteryDeltaPercent8h: options.batteryDeltaPercent8h ?? null,
    slices: buildSliceMetrics(events),
    artifactFingerprint: options.artifactFingerprint ?? null,
    artifactLabel: options.artifactLabel ?? null,
    manifestPath: options.manifestPath ?? null,
    ...(eventClaims && { eventClaims }),
    ...(operationalSLOs && { operationalSLOs }),
    ...(tierACoverage && { tierACoverage }),
    metadata: { ...options.metadata, eventCount: events.length },
  };
}

type Run = ActivityClassificationFieldRun;

/**
 * Gives each run equal weight, however many events it holds. Values that are not finite numbers
 * are dropped before averaging instead of counting as zero: latencies of 120, null and 180 pass
 * only 120 and 180 on to mean.
 */
const averageOf = (runs: readonly Run[], read: (run: Run) => unknown): Measure =>
  mean(runs.map(read).filter(isFiniteNumber).map(toAmount));

/** Each text once, in plain character order. */
function gather(runs: readonly Run[], read: (run: Run) => string | null | undefined): string[] {
  // Null, missing and empty texts are dropped before the set removes duplicates, so 'b', null,
  // 'a', 'b' becomes 'a', 'b'.
  return [...new Set(runs.map(read).filter((text): text is string => !!text))].sort();
}

/**
 * Pools the counts per label instead of averaging scores, so a run with more events weighs more
 * here than in the averaged measures. A run without the table adds nothing.
 */
function mergeRows(runs: readonly Run[], tier: 'tierAConfusion' | 'advisoryConfusion'): ConfusionRow[] {
  const rows = new Map<string, ConfusionRow>();
  for (const entry of runs.flatMap((run) => run[tier] ?? [])) {
    const label = String(entry.label);
    // The first entry for a label creates its row, and later entries find the same row in the map.
    // The result of addConfusion is not used, so the counts have to be added to that row in place.
    const row = rows.get(label) ?? createConfusionRows([label])[0]!;
    rows.set(label, row);
    addConfusion(row, entry);
  }
  return [...rows.values()].sort((one, other) => one.label.localeCompare(other.label));
}

/**
 * Joins slices from different runs that agree in kind, value, placement support and barometer.
 * Sample counts are added, but scores are averaged per slice without regard to size: slices of 10
 * and 90 samples scoring 0.9 and 0.5 give 100 samples, with both scores weighing the same.
 */
function mergeSlices(runs: readonly Run[]): ActivitySliceMetrics[] {
  // Null and undefined both read as 'unknown' here, so a slice that lacks a field joins one that
  // holds null. A barometer reading of false stays separate, because ?? replaces only null and
  // undefined.
  const keyOf = ({ sliceKind, sliceValue, placementSupport, barometerAvailable }: ActivitySliceMetrics) =>
    [sliceKind, sliceValue, placementSupport ?? 'unknown', barometerAvailable ?? 'unknown'].join('|');
  const slices = runs.flatMap((run) => run.slices ?? []);
  return [...groupBy(slices, keyOf).values()]
    .map((group) => {
      const { sliceKind, sliceValue, placementSupport, barometerAvailable } = group[0]!;
      const average = (metric: 'tierAMacroF1' | 'advisoryWeightedF1') =>
        mean(
          group
            .map((slice) => slice[metric])
            .filter(isFiniteNumber)
            .map(toAmount),
        );
      return {
        sliceKind,
        sliceValue,
        sampleCount: group.reduce((sum, slice) => sum + toCount(slice.sampleCount), 0),
        tierAMacroF1: average('tierAMacroF1'),
        advisoryWeightedF1: average('advisoryWeightedF1'),
        placementSupport: placementSupport ?? null,
        barometerAvailable: barometerAvailable ?? null,
      };
    })
    .sort((one, other) => other.sampleCount - one.sampleCount);
}

/**
 * Runs without this claim or metric yield undefined, which averageOf drops, so they do not pull
 * the average down.
 */
function averageClaims(runs: readonly Run[], claim: keyof ActivityEventClaims): Required<EventClaimMetrics> {
  const average = (metric: keyof EventClaimMetrics) => averageOf(runs, (run) => run.eventClaims?.[claim]?.[metric]);
  return {
    precision: average('precision'),
    recall: average('recall'),
    falseAlarmsPerWorkerDay: average('falseAlarmsPerWorkerDay'),
    medianDetectionLatencySeconds: average('medianDetectionLatencySeconds'),
  };
}

/**
 * Accepts an empty list as well: tables and text lists come out empty, critical flags false, and
 * exclusions auditable. Rates are averaged, but a critical flag raised in a single run is raised
 * for the whole. Likewise, one run with exclusions that are not auditable settles that answer,
 * while a run without coverage does not. Run ids keep one entry per run, with null for a missing
 * id.
 */
function sumUp(runs: readonly Run[]): ActivityClassificationBenchmarkInput {
  // Each run is rounded before it is added: amounts of 2.4 and 2.4 give 4, where rounding their
  // sum would give 5.
  const windows = (name: 'eligibleWindowCount' | 'authoritativeWindowCount' | 'abstainedWindowCount') =>
    runs.reduce((sum, run) => sum + Math.round(toAmount(run.tierACoverage?.[name])), 0);
  return {
    tierAConfusion: mergeRows(runs, 'tierAConfusion'),
    advisoryConfusion: mergeRows(runs, 'advisoryConfusion'),
    evidenceStages: gather(runs, ({ stage }) => stage),
    supportedPlacementBarometerStairsMacroF1: averageOf(runs, (run) => run.supportedPlacementBarometerStairsMacroF1),
    latencyP95Ms: averageOf(runs, ({ latencyP95Ms }) => latencyP95Ms),
    ramMb: averageOf(runs, ({ ramMb }) => ramMb),
    batteryDeltaPercent8h: averageOf(runs, ({ batteryDeltaPercent8h }) => batteryDeltaPercent8h),
    slices: mergeSlices(runs),
    artifactFingerprints: gather(runs, ({ artifactFingerprint }) => artifactFingerprint),
    artifactLabels: gather(runs, ({ artifactLabel }) => artifactLabel),
    manifestPaths: gather(runs, ({ manifestPath }) => manifestPath),
    eventClaims: {
      onSite: averageClaims(runs, 'onSite'),
      phoneAbandoned: averageClaims(runs, 'phoneAbandoned'),
    },
    operationalSLOs: {
      syncSuccessRate: averageOf(runs, ({ operationalSLOs }) => operationalSLOs?.syncSuccessRate),
      restartRecoverySuccessRate: averageOf(runs, ({ operationalSLOs }) => operationalSLOs?.restartRecoverySuccessRate),
      evidenceCompletenessRate: averageOf(runs, ({ operationalSLOs }) => operationalSLOs?.evidenceCompletenessRate),
      ...Object.fromEntries(
        CRITICAL_FLAGS.map((flag) => [flag, runs.some(({ operationalSLOs }) => operationalSLOs?.[flag] === true)]),
      ),
    },
    tierACoverage: {
      eligibleWindowCount: windows('eligibleWindowCount'),
      authoritativeWindowCount: windows('authoritativeWindowCount'),
      abstainedWindowCount: windows('abstainedWindowCount'),
      exclusionsAuditable: runs.every(({ tierACoverage }) => tierACoverage?.exclusionsAuditable !== false),
    },
    metadata: { runIds: runs.map(({ runId }) => runId ?? null) },
  };
}

export function buildActivityClassificationBenchmarkInputFromFieldDataset(
  dataset: ActivityClassificationFieldDataset,
  options: ProfileNames = {},
): ActivityClassificationFieldBenchmarkInput {
  return compareFieldRuns(dataset, options, sumUp);
}
