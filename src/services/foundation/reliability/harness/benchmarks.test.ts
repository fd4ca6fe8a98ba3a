/*
 * Checks both benchmarks, automatic check-in and activity classification, through what the harness
 * index exports. Each half starts from an input that passes every gate and changes a few fields,
 * so the failures or reasons listed in a test come from that change alone. Lists of failures and
 * reasons are compared exactly, including their order. The later tests of each half build inputs
 * from field runs and check what is summed, averaged or left unknown. The fixtures are shared
 * between tests and are spread into new objects, never altered.
 */
import {
  buildActivityClassificationBenchmarkInputFromFieldDataset,
  buildActivityClassificationFieldRunFromReplayEvents,
  buildAutoCheckinBenchmarkInputFromFieldDataset,
  compareActivityClassificationBenchmarkProfiles,
  compareAutoCheckinBenchmarkProfiles,
  evaluateActivityClassificationBenchmark,
  evaluateAutoCheckinBenchmark,
} from '.';
import type { ActivityClassificationBenchmarkInput } from './activityBenchmark';
import type { ActivityReplayEvent } from './activityFieldRuns';
import type { AutoCheckinBenchmarkInput } from './autoCheckinBenchmark';

/**
 * The duplicate rate of 1 / 1,000 and the replay rate of 0.999 sit exactly on their limits, so
 * this profile passes only as long as those limits are inclusive.
 */
const good: AutoCheckinBenchmarkInput = {
  checkInLatenciesMs: [10_000, 20_000, 30_000, 40_000],
  checkOutLatenciesMs: [60_000],
  duplicateCriticalCount: 1,
  totalCriticalOperations: 1000,
  offlineReplaySuccessRate: 0.999,
  rebootRecoverySuccessRate: 1,
  silentDataLossCount: 0,
};

describe('automatic check-in', () => {
  test('a profile that meets every goal passes, with its percentiles between the samples', () => {
    const result = evaluateAutoCheckinBenchmark(good);
    expect(result).toMatchObject({ passed: true, failures: [] });
    // The median of four samples lies at position 1.5, halfway between 20,000 and 30,000.
    expect(result.metrics).toMatchObject({ checkInLatencyP50Ms: 25_000, checkInLatencyP95Ms: 38_500 });
  });

  // Each row gives the change to the passing input and the full list of failures it must cause. A
  // field set to undefined overwrites the good value when spread, which is how a measure is taken
  // away.
  test.each<[string, Partial<AutoCheckinBenchmarkInput>, string[]]>([
    [
      'nobody measured a check-in',
      { checkInLatenciesMs: [Number.NaN] },
      ['missing_checkin_samples', 'checkin_latency_p50_exceeded', 'checkin_latency_p95_exceeded'],
    ],
    ['nobody looked for losses', { silentDataLossCount: undefined }, ['silent_data_loss_detected']],
    ['duplicates have no total', { totalCriticalOperations: undefined }, ['duplicate_critical_rate_exceeded']],
    [
      'a latency is over by less than is shown',
      { checkInLatenciesMs: [90_000.04] },
      ['checkin_latency_p50_exceeded', 'checkin_latency_p95_exceeded'],
    ],
    ['no replay was tried', { offlineReplaySuccessRate: undefined }, ['offline_replay_success_rate_below_gate']],
  ])('it fails where %s', (_, change, failures) => {
    expect(evaluateAutoCheckinBenchmark({ ...good, ...change }).failures).toEqual(failures);
  });

  test('a candidate that is slower than the baseline is held, though it passes', () => {
    // A tenth of a millisecond is the smallest step that survives the rounding of the latency
    // metrics. It is far below every limit, so only the comparison with the baseline can hold this
    // candidate.
    const slower = { ...good, checkOutLatenciesMs: [60_000.1] };
    const compare = (input: AutoCheckinBenchmarkInput) =>
      compareAutoCheckinBenchmarkProfiles({ profileId: 'old', input: good }, { profileId: 'new', input });
    expect(compare(good)).toMatchObject({ recommendation: 'promote', reasons: [] });
    expect(compare(slower)).toMatchObject({ recommendation: 'hold', reasons: ['candidate_checkout_p95_regressed'] });
  });

  test('field runs are summed by profile, and what nobody measured stays unknown', () => {
    // The padded name must join the other baseline run. The run with an empty name belongs to no
    // profile, yet it is part of the total of 4.
    const { benchmarkInput, perProfileRunCount, runCount } = buildAutoCheckinBenchmarkInputFromFieldDataset({
      runs: [
        { profile: ' baseline ', offlineReplayAttempts: 10, offlineReplaySuccesses: 12, sampleGapMaxMs: 10 },
        { profile: 'baseline', duplicateCriticalCount: 3, totalCriticalOperations: 2, sampleGapMaxMs: 90 },
        { profile: 'candidate', silentDataLossCount: 0, checkInLatenciesMs: [5, -3, Number.POSITIVE_INFINITY] },
        { profile: '' },
      ],
    });
    expect([perProfileRunCount, runCount]).toEqual([{ baseline: 2, candidate: 1 }, 4]);
    // Ten attempts cap the 12 successes, so the rate is 10 / 10. Three duplicates raise the stated
    // total of 2 operations to 3, and the longest gap is 90, not the mean of 50.
    expect(benchmarkInput.baseline).toMatchObject({
      offlineReplaySuccessRate: 1,
      totalCriticalOperations: 3,
      sampleGapMaxMs: 90,
    });
    // The key itself must be absent from the baseline, while the candidate, where somebody looked
    // and found nothing, keeps its 0.
    expect(benchmarkInput.baseline).not.toHaveProperty('silentDataLossCount');
    expect(benchmarkInput.candidate).toMatchObject({ silentDataLossCount: 0, checkInLatenciesMs: [5, 0] });
  });

  // Each dataset gets one check further than the one before: no list, no baseline run, no
  // candidate run.
  test.each([
    [{}, 'Invalid dataset: expected `runs` array.'],
    [{ runs: [] }, 'Missing baseline runs for profile "baseline".'],
    [{ runs: [{ profile: 'baseline' }] }, 'Missing candidate runs for profile "candidate".'],
  ])('a dataset %j is refused', (dataset, message) => {
    // The cast lets malformed data past the type checker, and the arrow function lets the matcher
    // catch the error instead of the test ending with it.
    expect(() => buildAutoCheckinBenchmarkInputFromFieldDataset(dataset as never)).toThrow(message);
  });
});

describe('activity', () => {
  // Without false positives or misses, precision and recall are both 1.
  const perfect = (label: string) => ({ label, tp: 100, fp: 0, fn: 0 });
  const labels = ['on_site', 'vehicle', 'phone_abandoned', 'stairs_up', 'stairs_down'];
  const claims = { falseAlarmsPerWorkerDay: 0, medianDetectionLatencySeconds: 10 };
  // Passes every gate of the activity benchmark under its default thresholds; the first
  // expectation below confirms this before anything is changed.
  const able: ActivityClassificationBenchmarkInput = {
    tierAConfusion: labels.map(perfect),
    evidenceStages: ['lab'],
    latencyP95Ms: 20,
    batteryDeltaPercent8h: 5,
    eventClaims: { onSite: claims, phoneAbandoned: claims },
    operationalSLOs: { syncSuccessRate: 1, restartRecoverySuccessRate: 1, evidenceCompletenessRate: 1 },
    tierACoverage: {
      eligibleWindowCount: 10,
      authoritativeWindowCount: 9,
      abstainedWindowCount: 1,
      exclusionsAuditable: true,
    },
  };

  test('each goal that is missed is named, and what was not measured misses its goal', () => {
    expect(evaluateActivityClassificationBenchmark(able).failures).toEqual([]);
    // The confusion list is replaced as a whole, so phone_abandoned and stairs_down are now
    // unmeasured, and both absences show up as failures. The latency of 30.004 fails although it
    // is shown as 30.
    const { failures, metrics } = evaluateActivityClassificationBenchmark({
      ...able,
      tierAConfusion: [{ label: 'on_site', tp: 98, fp: 2, fn: 3 }, perfect('vehicle'), perfect('stairs_up')],
      latencyP95Ms: 30.004,
      operationalSLOs: { ...able.operationalSLOs, tenantScopingCritical: true },
    });
    expect(failures).toEqual([
      'phone_abandoned_precision_below_gate',
      'stairs_supported_macro_f1_below_gate',
      'latency_p95_exceeded',
      'critical_operational_defect_present',
    ]);
    // Precision is 98 / 100, recall 98 / 101 and F1 196 / 201, each shown to six decimals. These
    // still meet the goals, as on_site is not among the failures.
    expect(metrics.tierAPerLabel.on_site).toMatchObject({ precision: 0.98, recall: 0.970297, f1: 0.975124 });
    expect(metrics).toMatchObject({ latencyP95Ms: 30, criticalOperationalDefects: ['tenant_scoping'] });
  });

  test('a candidate without a required stage, or worse in one measure, is held', () => {
    // The undefined in third place leaves the thresholds unset so that the required stages can
    // follow it.
    const compare = (input: ActivityClassificationBenchmarkInput) =>
      compareActivityClassificationBenchmarkProfiles(
        { profileId: 'old', input: able },
        { profileId: 'new', input },
        undefined,
        { requiredEvidenceStages: ['lab'] },
      ).reasons;
    expect(compare(able)).toEqual([]);
    // A latency of 21 passes its gate, so the only complaint about it is that the baseline had 20.
    // Missing stages are named before regressions.
    expect(compare({ ...able, evidenceStages: [], latencyP95Ms: 21 })).toEqual([
      'candidate_missing_evidence_stage_lab',
      'candidate_latency_p95_regressed',
    ]);
  });

  const event = (groundTruthLabel: string, predictedLabel: string, more: Partial<ActivityReplayEvent> = {}) => ({
    groundTruthLabel,
    predictedLabel,
    ...more,
  });

  test('a run counts each event in the tiers of both its labels', () => {
    // Walking taken for carrying is a miss for walking in tier A and a false alarm for carrying in
    // the advisory tier. Welding taken for walking is the false alarm for walking. Support counts
    // true labels only, hence 1 for walking and 0 for carrying.
    const run = buildActivityClassificationFieldRunFromReplayEvents([
      event('walking', 'carrying', { authoritative: true }),
      event('stationary', 'stationary', { authoritativeEligible: false }),
      event('welding', 'walking'),
    ]);
    const rowOf = (rows: { label: string }[], wanted: string) => rows.find(({ label }) => label === wanted);
    expect(rowOf(run.tierAConfusion, 'walking')).toMatchObject({ tp: 0, fp: 1, fn: 1, support: 1 });
    expect(rowOf(run.advisoryConfusion, 'carrying')).toMatchObject({ fp: 1, support: 0 });
    expect(run.tierACoverage).toEqual({
      eligibleWindowCount: 1,
      authoritativeWindowCount: 1,
      abstainedWindowCount: 0,
      exclusionsAuditable: false,
    });
    // Events that say nothing about placement are not dropped: all three land in one slice with
    // the value unknown.
    expect(run.slices).toHaveLength(7);
    expect(run.slices[0]).toMatchObject({ sliceKind: 'placement', sliceValue: 'unknown', sampleCount: 3 });
  });

  test('stairs count only where the phone could have known', () => {
    const seen = { placementSupport: 'supported', barometerAvailable: true };
    const scoreOf = (more: Partial<ActivityReplayEvent>) =>
      buildActivityClassificationFieldRunFromReplayEvents([event('stairs_up', 'stairs_down', more)])
        .supportedPlacementBarometerStairsMacroF1;
    // Stairs up taken for stairs down scores 0 when the phone had a barometer and a supported
    // placement. Without a known barometer the event is left out, and the score is null rather
    // than a bad mark.
    expect([scoreOf(seen), scoreOf({ ...seen, barometerAvailable: undefined })]).toEqual([0, null]);
  });

  test('the runs of one profile become one input', () => {
    const runOf = (profile: string, latencyP95Ms: number, exclusionsAuditable = true) =>
      buildActivityClassificationFieldRunFromReplayEvents([event('on_site', 'on_site')], {
        profile,
        latencyP95Ms,
        tierACoverage: { eligibleWindowCount: 1, exclusionsAuditable },
      });
    // The two baseline runs give a mean latency of (20 + 40) / 2 = 30, while hits and eligible
    // windows are added up. One run whose exclusions cannot be audited makes the whole profile
    // unauditable.
    const { baseline } = buildActivityClassificationBenchmarkInputFromFieldDataset({
      runs: [runOf('baseline', 20), runOf('baseline', 40, false), runOf('candidate ', 1)],
    }).benchmarkInput;
    expect(baseline.tierAConfusion).toContainEqual({ label: 'on_site', tp: 2, fp: 0, fn: 0, support: 2 });
    expect(baseline).toMatchObject({
      latencyP95Ms: 30,
      tierACoverage: { eligibleWindowCount: 2, exclusionsAuditable: false },
    });
    expect(baseline.slices![0]!.sampleCount).toBe(2);
  });
});
